/**
 * What the commands of a Codex below full access can read: all but keys, logins and the app's own data. What is closed is never
 * named in Codex's settings, only left out. With one entry that denies, Codex would keep a command in its sandbox that the
 * user has allowed to leave it, and a push would have neither network nor key.
 */
import { type Dirent, existsSync, readlinkSync } from "node:fs";
import { delimiter, dirname, extname, join, resolve } from "node:path";
import { FILES_FOLDER, PASTES_FOLDER } from "../../../common/rules/composer/attachment-kinds.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { KEY_PLACES } from "../../../common/rules/rights/key-places.ts";
import { entriesIn } from "../../base/files/folder-entries.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import type { Environment } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";

/** Codex opens them by itself, at the top of the disk. */
const OPEN = ["bin", "dev", "etc", "lib", "lib64", "proc", "sbin", "tmp", "usr"];
const LOGIN_FILES = ["auth.json", ".credentials.json"];
/** In the app's data: what the user hands to an agent with a message. */
const HANDED_OVER = [PASTES_FOLDER, FILES_FOLDER, "agent-drops"];

/** Those that are there, without links. */
export function closedPlaces({ services, env }: TurnSetup): string[] {
  const { CODEX_HOME, CLAUDE_CONFIG_DIR } = env();
  const logins = [CODEX_HOME, CLAUDE_CONFIG_DIR].flatMap((folder) =>
    folder ? LOGIN_FILES.map((name) => join(folder, name)) : [],
  );
  const keys = KEY_PLACES.map((name) => join(services.shell.home, name));
  return [...keys, ...logins, services.dataDir].filter(holdsSecrets).map(realPathIfMade);
}

/** These two are closed only with a token in them: commands need what else npm is told, and GitHub's program may keep its own elsewhere. */
function holdsSecrets(path: string): boolean {
  const holds = (file: string, word: string) => readSmallFile(file)?.includes(word) === true;
  if (path.endsWith(".npmrc")) return holds(path, "_auth") || holds(path, "_password");
  if (path.endsWith(join(".config", "gh"))) return holds(join(path, "hosts.yml"), "oauth_token");
  return existsSync(path);
}

/** Of the `further` folders, one with something closed in it is opened no wider than all others. */
export function readablePlaces(setup: TurnSetup, further: readonly string[]): string[] {
  const { services, env } = setup;
  const home = realPathIfMade(services.shell.home);
  const data = realPathIfMade(services.dataDir);
  const closed = closedPlaces(setup);
  const holdsClosed = (folder: string) => closed.some((place) => holdsPath(folder, place));
  const forAgents = [...HANDED_OVER.map((name) => join(data, name)), ...foldersNamedIn(env(), data)];
  // One that is made later would not be seen.
  for (const folder of forAgents) services.holdFolder(folder);
  const keys = closed.filter((place) => place !== data);
  return [
    ...new Set([
      ...placesBeside(closed, home, "/"),
      ...further.filter((folder) => !holdsClosed(folder)),
      ...forAgents.flatMap((folder) => (holdsClosed(folder) ? placesBeside(keys, home, folder) : folder)),
    ]),
  ];
}

/** By its variables an agent's commands find what they work with. */
function foldersNamedIn(env: Environment, data: string): string[] {
  return Object.values(env)
    .flatMap((value = "") => value.split(delimiter))
    .map((path) => (extname(path) ? dirname(path) : path))
    .filter((path) => holdsPath(data, path) && !holdsPath(path, data));
}

/**
 * Each entry costs every command some time. So of loose files only instructions are listed, and those right in the home
 * folder. No entry itself is looked at: it may lie on a disk that never answers.
 */
function placesBeside(
  closed: readonly string[],
  home: string,
  folder: string,
  realFolder = folder,
  above: readonly string[] = [],
): string[] {
  return entriesIn(folder).flatMap((entry) => {
    const path = join(folder, entry.name);
    const real = behind(entry, path, realFolder);
    if (folder === "/" && OPEN.includes(entry.name)) return [];
    if (closed.some((place) => holdsPath(place, real)) || [realFolder, ...above].includes(real)) return [];
    if (closed.some((place) => holdsPath(real, place)))
      return placesBeside(closed, home, path, real, [realFolder, ...above]);
    return entry.isFile() && realFolder !== home && extname(path) !== ".md" ? [] : path;
  });
}

function behind(entry: Dirent, path: string, realFolder: string): string {
  const target = entry.isSymbolicLink() ? attempt(() => readlinkSync(path)) : undefined;
  return resolve(realFolder, target ?? entry.name);
}
