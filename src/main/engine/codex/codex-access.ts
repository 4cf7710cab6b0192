/**
 * What Codex may do below full access, as its own sandbox enforces it. It works in its folders, and changes
 * no start-up files at their top. Further down it may change them, just as it may write a script that the
 * user runs. From a project it takes words, never programs.
 */
import { existsSync } from "node:fs";
import { dirname, isAbsolute, join } from "node:path";
import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { HELD_FOLDERS, startsOthersEverywhere } from "../../../common/rules/rights/start-up-files.ts";
import { readCodexConfig } from "../../base/cli-logs/codex-config.ts";
import { entriesIn } from "../../base/files/folder-entries.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { startUpFilesIn } from "../../base/files/start-up-files-in.ts";
import type { AgentSettings } from "../agent-options.ts";
import { accessOf, type Run, type StartFacts } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { overrideOf } from "./codex-config.ts";
import { projectWords } from "./codex-instructions.ts";
import { closedPlaces, readablePlaces } from "./readable-places.ts";

/** Codex's own profiles begin with a colon. */
const READS = ":read-only";
const WRITES = ":workspace";
const PLANS = "tamsel-planner";
const HIDDEN =
  " Your sandbox hides keys and logins, such as ~/.ssh, and much of ~/.config and ~/.local/share. There, a file that seems to be missing may exist.";
const WORKS = "tamsel";
/** What Codex's own two profiles open, without the whole disk, which they let be read. */
const OPENED: Record<string, Fields> = {
  [READS]: { ":minimal": "read", ":tmpdir": "read", ":slash_tmp": "read" },
  [WRITES]: {
    ":minimal": "read",
    ":tmpdir": "write",
    ":slash_tmp": "write",
    ":workspace_roots": { ".": "write", ".git": "read", ".codex": "read", ".agents": "read" },
  },
};

/**
 * The right to read a path. If it were a plain "read", Codex would take a path with `*`, `?` or `[` for a
 * pattern, and refuse to start.
 */
const READ = { ".": "read" };

type Rights = Record<string, typeof READ>;

export async function codexStartFacts(setup: TurnSetup): Promise<StartFacts> {
  const { settings, services } = setup;
  const { full, planning, ownSettingsOnly } = accessOf(settings);
  const config = await readCodexConfig(setup.env(), services.shell.home);
  if (full) return { config, words: ownSettingsOnly ? projectWords(settings, config ?? {}) : undefined };
  // What these settings allow can be taken back only if it is known.
  if (!config) throw new Error("Codex's settings can't be read. Mend its config.toml, then try again.");
  if (settings.noTools) return { config };
  const rights = planning ? undefined : await workingRights(setup);
  const place = `You work in ${foldersOf(settings).join(", ")}. Today is ${new Date(services.clock.now()).toDateString()}.${services.shell.os === "linux" ? HIDDEN : ""}`;
  const words = [place, projectWords(settings, config)].filter(Boolean).join("\n\n");
  return { config, words, sandbox: sandboxWith(rights, setup) };
}

/** Limits for the process's whole life. Its MCP servers go by these, whatever a turn says. */
export function codexLimitWords({
  full,
  planning,
  ownSettingsOnly,
  kept,
  home,
  cwd = home,
  sandbox,
}: Run): string[] {
  if (!ownSettingsOnly) return [];
  const folders = [cwd, realPathIfMade(cwd)].flatMap(upwardsFrom);
  const untrusted = folders.map((folder) => [folder, { trust_level: "untrusted" }]);
  const projects = overrideOf("projects", Object.fromEntries(untrusted));
  if (full) return projects;
  const profile = planning ? PLANS : WORKS;
  return [
    ...projects,
    ...overrideOf("permissions", { [profile]: sandbox ?? { extends: READS } }),
    // Codex's own note on the folder and the date would also name every path of the sandbox to the model, and
    // so what lies in the home folder.
    ...(sandbox ? ["-c", "include_environment_context=false"] : []),
    // A kept process opens its thread with this profile, and each turn names its own.
    "-c",
    `default_permissions="${kept ? READS : profile}"`,
    // The user's start-up files may put a folder's own programs first in the PATH, and Codex would read them outside its
    // sandbox, in the project. The app has read them in the home folder, so Codex has all that they set.
    ...["features.shell_snapshot=false", "allow_login_shell=false"].flatMap((setting) => ["-c", setting]),
  ];
}

/** The sandbox without loose files of the home folder: they come and go, and must not end Codex's process. */
export function lastingSandbox(sandbox: Fields | undefined, home: string): Fields | undefined {
  const loose = [home, realPathIfMade(home)].flatMap((folder) =>
    entriesIn(folder).flatMap((entry) => (entry.isFile() ? join(folder, entry.name) : [])),
  );
  const rights = Object.entries(fieldsOf(sandbox?.filesystem)).filter(([path]) => !loose.includes(path));
  return sandbox && { ...sandbox, filesystem: Object.fromEntries(rights) };
}

/** Every turn names them, because a thread keeps what its last turn had. */
export function codexTurnLimits(settings: AgentSettings): Fields {
  const { planning, full } = accessOf(settings);
  if (full) return { sandboxPolicy: { type: "dangerFullAccess" } };
  if (planning) return { permissions: PLANS };
  return { permissions: WORKS, runtimeWorkspaceRoots: foldersOf(settings) };
}

/**
 * What the user is told when Codex can't use the app's profile, since Codex calls profiles unfinished. Empty
 * for any other failure.
 */
export function refusalOfLimits(said: string): string {
  return /default_permissions|permissions? profile/.test(said)
    ? "Codex could not be held to what this chat allows, so it did nothing. Update Codex, or choose another agent."
    : "";
}

/** The sandbox of a run. Without `rights` to write in its folders, Codex only reads. */
function sandboxWith(rights: Rights | undefined, setup: TurnSetup): Fields {
  const profile = rights ? WRITES : READS;
  // Only on Linux is it known that Codex works with such a list.
  if (setup.services.shell.os !== "linux") return { extends: profile, ...(rights && { filesystem: rights }) };
  const readable = readablePlaces(setup, rights ? [] : foldersOf(setup.settings));
  const reads = Object.fromEntries(readable.map((path) => [path, READ]));
  return { filesystem: { ...OPENED[profile], ...reads, ...rights } };
}

/** The run's folders by their real paths. By a link's name, Codex would open what the profile closes. */
function foldersOf({ cwd, extraDirs = [] }: AgentSettings): string[] {
  return [cwd, ...extraDirs].filter(isAbsolute).map(realPathIfMade);
}

/**
 * The start-up files in its folders, which Codex may only read. Undefined where nobody could name them all,
 * or where a key would lie open: there Codex asks before it writes anything.
 */
async function workingRights(setup: TurnSetup): Promise<Rights | undefined> {
  const { settings, services } = setup;
  const { addedFolders = [], repositoriesInside } = settings;
  const home = realPathIfMade(services.shell.home);
  const folders = foldersOf(settings);
  const cwd = realPathIfMade(settings.cwd);
  // Folders that the app adds aren't checked: they may lie beside the settings of other programs.
  if ([cwd, ...addedFolders.map(realPathIfMade)].some((folder) => startsOthersEverywhere(folder, home)))
    return undefined;
  // Codex can read all of a folder in which it may write.
  if (closedPlaces(setup).some((place) => folders.some((folder) => holdsPath(folder, place))))
    return undefined;
  for (const path of HELD_FOLDERS.map((name) => join(cwd, name)))
    if (existsSync(dirname(path))) services.holdFolder(path);
  const inside = (await repositoriesInside?.()) ?? [];
  const startUps = [...folders.flatMap(startUpFilesIn), ...inside.map((folder) => join(folder, ".git"))];
  // Codex can't write where a link leads out of its folders. An entry here would only open that place.
  const isInside = (path: string) => folders.some((folder) => holdsPath(folder, path) && folder !== path);
  const kept = startUps.map(realPathIfMade).filter((path) => isInside(path) && existsSync(path));
  return Object.fromEntries(kept.map((path) => [path, READ]));
}
