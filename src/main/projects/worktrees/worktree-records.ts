/** A worktree's own end of the link to its repository, read without git. */
import { readdir, readFile, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import type { RepoFolder } from "../../../common/contract/records/project.ts";
import { withoutLineEnd } from "../../base/files/lines.ts";
import type { Git } from "../git.ts";
import { isInside } from "../project-folder.ts";

interface LinkedWorktree extends RepoFolder {
  /** The folder in which its repository keeps its record. */
  record: string;
}

/** The record that a worktree names, whether or not it is there. */
export async function recordTextIn(worktree: string): Promise<string> {
  const named = /^gitdir: (.+)$/s.exec(await lineIn(join(worktree, ".git")))?.[1];
  return named ? resolve(worktree, named) : "";
}

/** The worktree that a record names, whether or not it is there. */
export async function worktreeTextIn(record: string): Promise<string> {
  const pointer = await lineIn(join(record, "gitdir"));
  return pointer && dirname(resolve(record, pointer));
}

/** The record that a worktree names, as a real path. Empty when there is none. */
export async function recordNamedIn(worktree: string): Promise<string> {
  const record = await recordTextIn(worktree);
  return record && realOrEmpty(record);
}

/** The worktree that a folder is, or those side by side in it. */
export async function worktreesIn(folder: string): Promise<LinkedWorktree[]> {
  const own = await recordOf(folder);
  if (own) return [{ name: basename(folder), path: folder, record: own }];
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found: LinkedWorktree[] = [];
  for (const entry of entries) {
    const path = join(folder, entry.name);
    const record = entry.isDirectory() && (await recordOf(path));
    if (record) found.push({ name: entry.name, path, record });
  }
  return found;
}

/**
 * A worktree in the Trash would keep its branch, which git then lets nobody check out or delete. Asked before the folder
 * goes, this answers what to do after it: each is left on its commit alone, so that it still works when it is put back.
 */
export async function planBranchRelease(git: Git, folder: string): Promise<() => Promise<void>> {
  const going = (await worktreesIn(folder)).filter(({ record }) => !isInside(record, folder));
  return async () => {
    for (const { record } of going)
      await git.runWith(record, ["update-ref", "--no-deref", "HEAD", "HEAD"], { env: { GIT_DIR: record } });
  };
}

/** Empty when the record names another folder. The worktree is then a copy, or was moved without git's knowledge. */
async function recordOf(worktree: string): Promise<string> {
  const record = await recordNamedIn(worktree);
  const named = record && (await worktreeTextIn(record));
  return named && (await realOrEmpty(named)) === (await realOrEmpty(worktree)) ? record : "";
}

export const realOrEmpty = (path: string) => realpath(path).catch(() => "");
const lineIn = async (path: string) => withoutLineEnd(await readFile(path, "utf8").catch(() => ""));
