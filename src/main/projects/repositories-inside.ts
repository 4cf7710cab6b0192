import { readdir } from "node:fs/promises";
import { join, relative } from "node:path";
import { isPrivateMediaFolder } from "./private-folders.ts";

const REPO_SCAN_DEPTH = 5;
const REPO_SCAN_LIMIT = 6000;
const REPO_SCAN_MAX = 24;
const SCAN_BATCH = 32;
/** A repository in one of these belongs to a dependency. */
const REPO_SCAN_SKIP = new Set(
  "node_modules dist build out target vendor venv env __pycache__ Pods DerivedData coverage tmp".split(" "),
);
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

/**
 * The folders with a repository. A search goes through thousands of folders, so each call answers what the
 * search before has found, and starts the next one. Only the first has to be waited for.
 */
export function repositoriesLastFound(home: string): (folder: string) => Promise<string[]> {
  const searches = new Map<string, Promise<string[]>>();
  return (folder) => {
    const last = searches.get(folder);
    const next = findRepoRoots(folder, home).then((roots) => roots.map(({ path }) => path));
    searches.set(folder, next);
    return last ?? next;
  };
}

function isSearched(folder: string, name: string, home: string): boolean {
  return !name.startsWith(".") && !REPO_SCAN_SKIP.has(name) && !isPrivateMediaFolder(folder, name, home);
}
