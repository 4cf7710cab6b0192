import { existsSync, readdirSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import {
  isFolder,
  isTracked,
  PROJECT_GONE,
  unlinkedPath,
  unlinkedStateFolder,
} from "../../projects/index.ts";

/** A project's memory folder that was found to be the user's own. It may not exist yet. */
export interface MemoryPlace {
  repoPath: string;
  folder: string;
}

/**
 * Rejects with a sentence for the user. Memory that came with a clone would give every agent orders that the user
 * never sees, and would carry the user's own lessons into the next commit. So it is neither read nor written.
 */
export async function memoryOf(repoPath: string): Promise<MemoryPlace> {
  if (!isFolder(repoPath)) throw new Error(PROJECT_GONE);
  const folder = unlinkedStateFolder(repoPath, "memory");
  const isSubmodule = [folder, dirname(folder)].some((path) => isRepository(join(path, ".git")));
  if (isSubmodule || (existsSync(folder) && (await isTracked(folder))))
    throw new Error(`Git tracks ${folder}, so it may have come with a clone, and Tamsel does not use it.`);
  return { repoPath, folder };
}

/**
 * Whether this `.git` is that of a repository. An empty folder isn't: Codex's sandbox puts one into every
 * folder that it opens, so that no agent can make it a repository.
 */
function isRepository(marker: string): boolean {
  const found = statSync(marker, { throwIfNoEntry: false });
  return found?.isDirectory() ? readdirSync(marker).length > 0 : found !== undefined;
}

/** Throws when the way to it leads through a link. */
export function fileIn({ folder }: MemoryPlace, ...segments: string[]): string {
  return unlinkedPath(folder, ...segments);
}
