/** Which repositories a turn can change: those in its folder, the one around it, and those its tool rows point at. */
import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import type { ToolMessage } from "../../../common/contract/records/chat-message.ts";
import { writtenPaths } from "../../../common/rules/chats/edited-paths.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { isInside, type RepoRoot } from "../../projects/index.ts";

const MAX_OUTSIDE_REPOS = 5;
const MAX_LOOKUPS = 300;
const TEMPORARY_FOLDERS = ["/tmp", "/private/tmp", "/private/var/folders", "/var/folders"];

/** Whether git is never run in a folder. In the home folder or a disk's top it would search too much. */
export function skipsGit(folder: string, home: string): boolean {
  return !folder || resolve(folder) === resolve(home) || dirname(resolve(folder)) === resolve(folder);
}

/** The nearest folder at or above the path that holds a `.git`; empty for none. The home folder never counts. */
export function repoRootOf(path: string, home: string): string {
  for (let folder = path; !skipsGit(folder, home); folder = dirname(folder))
    if (existsSync(join(folder, ".git"))) return folder;
  return "";
}

/**
 * The repositories beside the folder that the rows name, the most named first. `folder` is a real path, but the rows may
 * name what lies in it through a link.
 */
export function outsideRepos(rows: ToolMessage[], folder: string, home: string): RepoRoot[] {
  const named = rows.flatMap(pathsInRow).map((path) => absolutePath(path, folder, home));
  const mentions = new Map<string, { root: string; times: number }>();
  const paths = Map.groupBy(
    named.filter((path) => !isInside(path, folder) && mayBeWork(path, home)),
    (path) => path,
  );
  for (const [path, times] of [...paths].slice(0, MAX_LOOKUPS)) {
    const root = repoRootOf(path, home);
    const real = root && realPathIfMade(root);
    if (!root || isInside(folder, real) || isInside(real, folder)) continue;
    const earlier = mentions.get(real);
    mentions.set(real, { root: earlier?.root ?? root, times: (earlier?.times ?? 0) + times.length });
  }
  return [...mentions]
    .sort(([, one], [, other]) => other.times - one.times)
    .slice(0, MAX_OUTSIDE_REPOS)
    .map(([path, { root }]) => ({ name: labelFor(root, folder, home), path }));
}

/** Adds a turn's repositories to the remembered ones, in front of them. */
export function rememberOutside(list: RepoRoot[], trees: RepoRoot[]): RepoRoot[] {
  const older = list.filter(({ path }) => !trees.some((tree) => tree.path === path));
  return [...trees, ...older].slice(0, MAX_OUTSIDE_REPOS);
}

export function absolutePath(path: string, folder: string, home: string): string {
  return /^~(?:\/|$)/.test(path) ? join(home, path.slice(1)) : resolve(folder, path);
}

export function homePath(path: string, home: string): string {
  return isInside(path, home) ? join("~", relative(home, path)) : path;
}

function pathsInRow(row: ToolMessage): string[] {
  const written = row.text.matchAll(/(?:^|[\s'"`=(:;|&>])(~?\/[^\s'"`;|&<>()*?$\\]*)/g);
  const entered = row.text.matchAll(/(?:^|[\s;&|(])(?:cd|-C)\s+['"]?([^\s'";&|)]+)/g);
  const named = [...written, ...entered].map(([, path = ""]) =>
    path.replace(/[,.;:)\]}]{1,8}$/, "").replace(/:\d+(?:-\d+)?$/, ""),
  );
  return [...new Set([...writtenPaths(row), ...named])].filter(Boolean);
}

/** Settings, the system's files and scratch files are nobody's project. */
function mayBeWork(path: string, home: string): boolean {
  if (isInside(path, home)) return !/^(?:\.|Library$|$)/.test(relative(home, path).split(sep)[0]!);
  const isTemporary = [tmpdir(), ...TEMPORARY_FOLDERS].some((folder) => isInside(path, folder));
  return !isTemporary && ["/Volumes", "/mnt", "/media"].some((folder) => isInside(path, folder));
}

function labelFor(root: string, folder: string, home: string): string {
  const way = relative(folder, root);
  const climbs = way.split(sep).filter((part) => part === "..").length;
  return climbs <= 2 && !isAbsolute(way) ? way : homePath(root, home);
}
