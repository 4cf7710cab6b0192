/**
 * A repository and its worktrees know each other by absolute paths, which a moved folder breaks. The two files of each
 * link are written here and not by `git worktree repair`: that takes over every worktree the repository lists, and a
 * copied repository still lists those of its original.
 */
import { open, readdir, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve, sep } from "node:path";
import { withoutLineEnd } from "../../base/files/lines.ts";
import type { Git } from "../git.ts";
import { isFolder, isInside, rewriteRootPath } from "../project-folder.ts";
import { listWorktrees, WORKTREE_DIR_NAME } from "./git-worktrees.ts";
import { repositoriesOf } from "./project-worktrees.ts";
import { realOrEmpty, recordNamedIn, recordTextIn, worktreeTextIn } from "./worktree-records.ts";

/**
 * Asks git, before `source` moves, which worktrees the repositories of these folders have. The function that it answers
 * mends their links for the folder's present place, and throws when one can't be mended.
 */
export async function planWorktreeRepair(git: Git, source: string, folders: string[]) {
  /** The folder in which a repository keeps a worktree's record, by worktree. */
  const records = new Map<string, string>();
  for (const folder of new Set(folders.filter(isFolder)))
    for (const { path } of await repositoriesOf(git, folder))
      for (const [worktree, record] of await linksOf(git, path))
        if (isInside(worktree, source) || isInside(record, source)) records.set(worktree, record);

  return async function repairWorktrees(place: string): Promise<void> {
    const now = (path: string) => rewriteRootPath(path, source, place);
    // A link that can't be mended must not leave the others broken, least of all when a move is undone.
    const outcomes = await Promise.allSettled(
      [...records].map(([worktree, record]) => link(git, now(worktree), now(record))),
    );
    for (const outcome of outcomes) if (outcome.status === "rejected") throw outcome.reason;
  };
}

/**
 * Mends a worktree's link after its project's folder was renamed outside the app. The worktree went along,
 * and both ends of the link still name the old place. Answers the worktree's present folder, or the given one
 * if this is not the case.
 */
export async function followRenamedProject(git: Git, project: string, worktree: string): Promise<string> {
  const end = worktree.lastIndexOf(`${sep}${WORKTREE_DIR_NAME}${sep}`);
  if (end < 0 || isFolder(worktree)) return worktree;
  const [oldProject, place] = [await realPathOnce(worktree.slice(0, end)), worktree.slice(end)];
  const newProject = (await realOrEmpty(project)) || project;
  const now = (path: string) => rewriteRootPath(path, oldProject, newProject);
  const names = await readdir(join(project, place)).catch(() => []);
  for (const path of ["", ...names].map((name) => join(oldProject, place, name))) {
    const named = await recordTextIn(now(path));
    // A copy's worktree belongs to the original, whose record is still there.
    if (!named || isFolder(named) || (await worktreeTextIn(now(named))) !== path) continue;
    await link(git, now(path), now(named));
  }
  return join(project, place);
}

/** The path that git wrote down for a folder that may be gone by now. It may have been behind a link. */
async function realPathOnce(path: string): Promise<string> {
  const parent = dirname(path);
  if (parent === path) return path;
  return (await realOrEmpty(path)) || join(await realPathOnce(parent), basename(path));
}

/** Only worktrees that point back at this repository. One that is gone, or broken already, has no link to mend. */
async function linksOf(git: Git, repository: string): Promise<[worktree: string, record: string][]> {
  const common = await git.run(repository, "rev-parse", "--git-common-dir");
  const commonDir = common.ok && (await realOrEmpty(resolve(repository, withoutLineEnd(common.stdout))));
  if (!commonDir) return [];
  const links: [string, string][] = [];
  for (const { worktreePath } of (await listWorktrees(git, repository)).slice(1)) {
    const record = await recordNamedIn(worktreePath);
    if (record && dirname(dirname(record)) === commonDir) links.push([await realpath(worktreePath), record]);
  }
  return links;
}

async function link(git: Git, worktree: string, record: string): Promise<void> {
  const pointer = join(worktree, ".git");
  await overwrite(pointer, `gitdir: ${asGitWrites(record)}\n`);
  await overwrite(join(record, "gitdir"), `${asGitWrites(pointer)}\n`);
  await git.output(worktree, ["rev-parse", "--show-toplevel"]);
}

/** Writes in place, because Windows lets nobody create a file over a hidden one, which `.git` is there. */
async function overwrite(path: string, text: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.writeFile(text);
    await file.truncate(Buffer.byteLength(text));
  } finally {
    await file.close();
  }
}

const asGitWrites = (path: string) => path.replaceAll(sep, "/");
