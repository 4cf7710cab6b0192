/**
 * What a Codex below full access may do, as its own sandbox keeps it: it works in its folders, and writes nothing by
 * which another program knows what to run. From a project it takes words, never programs.
 */
import { lstatSync, mkdirSync, readdirSync, type Stats } from "node:fs";
import { userInfo } from "node:os";
import { basename, delimiter, dirname, extname, isAbsolute, join, relative } from "node:path";
import { AGENT_CLIS, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import {
  MISE_PLACES,
  miseFolderOf,
  obeyedBy,
  steers,
  steersEverywhere,
} from "../../../common/rules/rights/steering-files.ts";
import { entriesIn } from "../../base/files/folder-entries.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { temporaryIn } from "../../base/files/scratch.ts";
import { steeringFilesIn } from "../../base/files/steering-files-in.ts";
import type { Environment } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";
import type { AgentSettings } from "../agent-options.ts";
import { ownGitEnv, quietGitEnv } from "../setup/own-git.ts";
import { accessOf, type Run, type StartFacts } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { overrideOf, readCodexConfig } from "./codex-config.ts";
import { projectWords } from "./codex-instructions.ts";
import { closedPlaces, readablePlaces } from "./readable-places.ts";
import { isRunningProgram, runningPrograms } from "./running-programs.ts";
import { isSeeming } from "./seeming-files.ts";

/** Codex's own profiles begin with a colon. */
const READS = ":read-only";
const WRITES = ":workspace";
const PLANS = "tamsel-planner";
const HIDDEN =
  " Your sandbox hides keys and logins, such as ~/.ssh. There, a file that seems to be missing may exist.";
const WORKS = "tamsel";
/** What these two open, but for the whole disk, which they let be read. */
const OPENED: Record<string, Fields> = {
  [READS]: { ":minimal": "read", ":tmpdir": "read", ":slash_tmp": "read" },
  [WRITES]: {
    ":minimal": "read",
    ":tmpdir": "write",
    ":slash_tmp": "write",
    ":workspace_roots": { ".": "write", ".git": "read", ".codex": "read", ".agents": "read" },
  },
};
/** Its sandbox names each one several times over, for every command that it starts. With 200 a command takes seconds. */
const MOST_RIGHTS = 90;

type Rights = Record<string, "read" | "write">;

/** One of Codex's own profiles, with further rights. */
interface Limits {
  extends: typeof READS | typeof WRITES;
  filesystem?: Rights;
}

export async function codexStartFacts(setup: TurnSetup): Promise<StartFacts> {
  const { settings, services } = setup;
  const { full, planning, ownSettingsOnly } = accessOf(settings);
  const config = await readCodexConfig(setup.env(), services.shell.home);
  if (full) return { config, words: ownSettingsOnly ? projectWords(settings, config ?? {}) : undefined };
  // What they allow can be taken back only when it is known.
  if (!config) throw new Error("Codex's settings can't be read. Mend its config.toml, then try again.");
  if (settings.noTools) return { config };
  const limits: Limits = planning ? { extends: READS } : await workingSandbox(setup);
  const missing = Object.keys(limits.filesystem ?? {}).filter((path) => !entryAt(path) || isSeeming(path));
  // Elsewhere than on Linux nobody else sees them.
  if (services.shell.os === "linux") services.seemingFiles.hold(missing);
  const place = `You work in ${foldersOf(settings).join(", ")}. Today is ${new Date(services.clock.now()).toDateString()}.${services.shell.os === "linux" ? HIDDEN : ""}`;
  const words = [place, projectWords(settings, config), wordsOn(missing)].filter(Boolean).join("\n\n");
  return { config, words, sandbox: withoutKeys(limits, setup) };
}

/**
 * At Ask it has another temporary folder, since what other programs have compiled in the usual one is kept from it, and
 * those that it runs want to keep such things too.
 */
export async function codexEnv(setup: TurnSetup): Promise<Environment> {
  const { settings, services } = setup;
  const { full, planning } = accessOf(settings);
  const hasTemporary = !full && !planning && !settings.noTools;
  const [quiet, fetching] = await Promise.all([quietGitEnv(setup), ownGitEnv(settings)]);
  return {
    ...quiet,
    ...fetching,
    ...(hasTemporary && temporaryIn(services.temporaryFolder(settings.cwd))),
  };
}

/** They hold for the process's whole life: its servers go by these, and not by what a turn says. */
export function codexLimitWords({
  full,
  planning,
  ownSettingsOnly,
  kept,
  home,
  env,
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
    // With the folder and the date, it would tell the model all that the sandbox names, and so what lies in the home folder.
    ...(sandbox ? ["-c", "include_environment_context=false"] : []),
    // A kept process opens its thread with this, and each turn names its own.
    "-c",
    `default_permissions="${kept ? READS : profile}"`,
    // The user's start-up files may put a folder's own programs first in the PATH, and Codex would read them outside its
    // sandbox, in the project. The app has read them in the home folder, so Codex has all that they set.
    ...["features.shell_snapshot=false", "allow_login_shell=false"].flatMap((setting) => ["-c", setting]),
    // What `quietGitEnv` sets is for Codex's own git alone.
    "-c",
    `shell_environment_policy.set.GIT_CONFIG_COUNT="${Number(env.GIT_CONFIG_COUNT) || 0}"`,
    "-c",
    `shell_environment_policy.set.GIT_CEILING_DIRECTORIES=${JSON.stringify(env.GIT_CEILING_DIRECTORIES ?? "")}`,
  ];
}

/**
 * The same as long as only scripts of other projects have begun or ended, or loose files have come and gone in the home
 * folder: for these no Codex is started anew.
 */
export function lastingSandbox(sandbox: Fields | undefined, home: string): Fields | undefined {
  const loose = [home, realPathIfMade(home)].flatMap((folder) =>
    entriesIn(folder).flatMap((entry) => (entry.isFile() ? join(folder, entry.name) : [])),
  );
  const rights = Object.entries(fieldsOf(sandbox?.filesystem)).filter(
    ([path]) => !isRunningProgram(path) && !loose.includes(path),
  );
  return sandbox && { ...sandbox, filesystem: Object.fromEntries(rights) };
}

/** Every turn names them, because a thread keeps what its last turn had. */
export function codexTurnLimits(settings: AgentSettings): Fields {
  const { planning, full } = accessOf(settings);
  if (full) return { sandboxPolicy: { type: "dangerFullAccess" } };
  if (planning) return { permissions: PLANS };
  return { permissions: WORKS, runtimeWorkspaceRoots: foldersOf(settings) };
}

/** Codex calls its profiles unfinished. A run that it refuses to hold to one is over. Empty for any other failure. */
export function refusalOfLimits(said: string): string {
  return /default_permissions|permissions? profile/.test(said)
    ? "Codex could not be held to what this chat allows, so it did nothing. Update Codex, or choose another agent."
    : "";
}

/** Elsewhere than on Linux nobody has tried whether Codex works with such a list. */
function withoutKeys(limits: Limits, setup: TurnSetup): Fields {
  const { settings, services } = setup;
  if (services.shell.os !== "linux") return { ...limits };
  const read = readablePlaces(setup, limits.extends === READS ? foldersOf(settings) : []);
  const reads = Object.fromEntries(read.map((path) => [path, "read"]));
  return { filesystem: { ...OPENED[limits.extends], ...reads, ...limits.filesystem } };
}

/** By the names that the profile has. By a link's name, Codex would open what the profile closes. */
function foldersOf({ cwd, extraDirs = [] }: AgentSettings): string[] {
  return [cwd, ...extraDirs].filter(isAbsolute).map(realPathIfMade);
}

async function workingSandbox(setup: TurnSetup): Promise<Limits> {
  const { settings, services } = setup;
  const { extraDirs = [], addedFolders = [], projectsInside = [], steeringInside } = settings;
  const { home, resolveExecutable } = services.shell;
  const [cwd = "", ...further] = [settings.cwd, ...extraDirs].map(realPathIfMade);
  // The app's own further folders may lie beside the settings of other programs.
  const chosen = [cwd, ...addedFolders.map(realPathIfMade)];
  if (chosen.some((folder) => steersEverywhere(folder, realPathIfMade(home)))) return { extends: READS };
  const folders = [cwd, ...further];
  // All of a folder can be read in which it may write.
  if (closedPlaces(setup).some((place) => folders.some((folder) => holdsPath(folder, place))))
    return { extends: READS };
  // There the app itself, and every shell, would find another `git`.
  const inPath = (services.shell.runEnv().PATH ?? "").split(delimiter).filter(isAbsolute).map(realPathIfMade);
  const programs = inPath.filter((path) => folders.some((folder) => holdsPath(folder, path)));
  if (programs.some((path) => folders.includes(path))) return { extends: READS };
  const found = await Promise.all(folders.map((folder) => steeringInside?.(folder) ?? []));
  if (found.includes(null)) return { extends: READS };
  const projects = [
    cwd,
    ...projectsInside.map(realPathIfMade).filter((path) => !steers(relative(cwd, path))),
  ];
  const obeyed = AGENT_CLIS.filter((cli) => resolveExecutable(CLI_FACTS[cli].command)).flatMap(obeyedBy);
  // A command may still run when the user makes the first worktree, or an agent notes the first lesson.
  const made = projects.flatMap((folder) => {
    const memory = entryAt(join(folder, ".tamsel"))?.isDirectory() ? [".tamsel/memory"] : [];
    return [...obeyed, ".worktrees", ...memory].map((name) => join(folder, name));
  });
  const atTop = [...projects, ...further].flatMap(steeringFilesIn);
  const lying = found.flatMap((paths) => paths ?? []);
  // Where a project has links to its own settings in its packages, Codex would have to ask about everything.
  const inside = [...lying, ...besideMise([...atTop, ...lying], folders)].filter(
    (path) => !entryAt(path)?.isSymbolicLink(),
  );
  const compiled = compiledCode(services.temporaryFolder(settings.cwd));
  // They stay: without them, the commands of another copy of the app could fail.
  for (const path of compiled) attempt(() => mkdirSync(path, { recursive: true }));
  for (const path of programs) services.holdFolder(path);
  const rights: Rights = {};
  for (const path of new Set([
    ...made,
    ...atTop,
    ...inside,
    ...programs,
    ...compiled,
    ...runningPrograms(),
  ])) {
    // A link can always be replaced. So here Codex has to ask before it writes anything.
    if (entryAt(path)?.isSymbolicLink()) return { extends: READS };
    // In its sandbox a missing one is an empty file, which other programs then see too.
    if (made.includes(path) && !extname(path)) services.holdFolder(path);
    rights[path] = "read";
    // A folder that may be moved takes them along, and could be made anew.
    for (const above of upwardsFrom(dirname(path)))
      if (folders.some((root) => holdsPath(root, above) && root !== above)) rights[above] ??= "write";
  }
  const filesystem = fewerRights(rights, folders);
  return filesystem ? { extends: WRITES, filesystem } : { extends: READS };
}

/** Once the user trusts one of mise's files in a folder, a new one beside it runs as soon as a shell comes there. */
function besideMise(found: readonly string[], roots: readonly string[]): string[] {
  const trusted = found.flatMap((path) => {
    const root = roots.find((each) => holdsPath(each, path));
    if (!root) return [];
    const folder = miseFolderOf(relative(root, path));
    return folder === undefined ? [] : [join(root, folder)];
  });
  const places = trusted.flatMap((folder) => MISE_PLACES.map((name) => join(folder, name)));
  // A sandbox can't keep away what would lie in a missing folder, only that folder.
  return places.map((path) => (entryAt(dirname(path)) ? path : dirname(path)));
}

/**
 * Where there are too many, whole folders can only be read, and Codex has to ask before it writes there. Undefined when
 * even that doesn't do.
 */
function fewerRights(rights: Rights, roots: readonly string[]): Rights | undefined {
  const excess = Object.keys(rights).length - MOST_RIGHTS;
  if (excess <= 0) return rights;
  const inside = new Map<string, number>();
  // The agent's plan and its proofs lie in the app's folder.
  for (const path of Object.keys(rights))
    for (const above of upwardsFrom(dirname(path)))
      if (rights[above] === "write" && basename(above) !== ".tamsel" && !roots.includes(above))
        inside.set(above, (inside.get(above) ?? 0) + 1);
  const bySize = [...inside].sort(([, one], [, other]) => one - other);
  const [folder] = bySize.find(([, count]) => count >= excess) ?? bySize.at(-1) ?? [];
  if (!folder) return undefined;
  const others = Object.entries(rights).filter(([path]) => !holdsPath(folder, path));
  return fewerRights({ ...Object.fromEntries(others), [folder]: "read" }, roots);
}

/**
 * Where programs keep what they have compiled, to run it the next time, also for another project. `own` is the agents'
 * temporary folder: a command that the user allows runs outside the sandbox, and looks there.
 */
function compiledCode(own: string): string[] {
  // On Windows each user has a temporary folder, and there is no other.
  if (!process.getuid) return [];
  const uid = process.getuid();
  const shared = realPathIfMade("/tmp");
  const names = [
    ...["node-compile-cache", `v8-compile-cache-${uid}`, `tsx-${uid}`, `tsx-cache-${uid}`],
    `.bunx-${uid}`,
  ];
  // These may not work where they can't write, and serve only runs of the project's own code.
  const needed = [
    ...[`jest_${uid.toString(36)}`, "metro-cache", "jiti"],
    ...["phpstan", `torchinductor_${userInfo().username}`],
  ];
  return [
    ...names.map((name) => join(own, name)),
    // The last one lies there whatever TMPDIR says.
    ...[...names, ...needed, ".nx"].map((name) => join(shared, name)),
    // The libraries that an agent program has unpacked for a terminal. Its releases name them.
    ...namesIn(shared, `.bun-${uid}-`).map((name) => join(shared, name)),
  ];
}

function namesIn(folder: string, beginning: string): string[] {
  return (attempt(() => readdirSync(folder)) ?? []).filter((name) => name.startsWith(beginning));
}

/**
 * An agent would otherwise wonder at them, or commit them. Each command makes them for itself, and one that begins as
 * another ends may find them gone.
 */
function wordsOn(missing: readonly string[]): string {
  return missing.length > 0
    ? `Your sandbox keeps these files from being made, so they look like empty ones: ${missing.join(", ")}. They don't exist. A command that fails with "bwrap: Can't" has not begun, so run it again.`
    : "";
}

function entryAt(path: string): Stats | undefined {
  return lstatSync(path, { throwIfNoEntry: false });
}
