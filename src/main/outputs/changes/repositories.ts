/** Which repositories a turn can change: those in its folder, the one around it, and those its tool rows point at. */
import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import type { ToolMessage } from "../../../common/contract/records/chat-message.ts";
import { writtenPaths } from "../../../common/rules/chats/edited-paths.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { isInside, isPrivateMediaFolder } from "../../projects/index.ts";

const REPO_SCAN_DEPTH = 5;
const REPO_SCAN_LIMIT = 6000;
const REPO_SCAN_MAX = 24;
const SCAN_BATCH = 32;
/** A repository in one of these belongs to a dependency. */
const REPO_SCAN_SKIP = new Set(
  "node_modules dist build out target vendor venv env __pycache__ Pods DerivedData coverage tmp".split(" "),
);
const MAX_OUTSIDE_REPOS = 5;
const MAX_LOOKUPS = 300;
const TEMPORARY_FOLDERS = ["/tmp", "/private/tmp", "/private/var/folders", "/var/folders"];

export interface RepoRoot {
  /** What stands in front of its files' paths when they are shown. Empty for the folder itself. */
  name: string;
  path: string;
}

/** Breadth first, so the nearest checkouts are found before a limit ends the search. */
export async function findRepoRoots(folder: string, home: string): Promise<RepoRoot[]> {
  const found: RepoRoot[] = [];
  let level = [folder];
  let read = 0;
  for (let depth = 0; depth <= REPO_SCAN_DEPTH; depth++) {
    const next: string[] = [];
    for (let at = 0; at < level.length && read < REPO_SCAN_LIMIT; at += SCAN_BATCH) {
      const batch = level.slice(at, at + SCAN_BATCH);
      read += batch.length;
      const lists = await Promise.all(
        batch.map((path) => readdir(path, { withFileTypes: true }).catch(() => [])),
      );
      for (const [index, path] of batch.entries()) {
        for (const entry of lists[index]!) {
          if (entry.name === ".git") found.push({ name: relative(folder, path), path });
          else if (entry.isDirectory() && isSearched(path, entry.name, home))
            next.push(join(path, entry.name));
        }
        if (found.length === REPO_SCAN_MAX) return found;
      }
    }
    level = next;
  }
  return found;
}

function isSearched(folder: string, name: string, home: string): boolean {
  return !name.startsWith(".") && !REPO_SCAN_SKIP.has(name) && !isPrivateMediaFolder(folder, name, home);
}

/** Git would search the whole disk there, at every turn. */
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

/** The turn's own go first. */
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
