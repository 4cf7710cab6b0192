/** A repository and its worktrees know each other by absolute paths, which a moved folder breaks. */
import type { Git } from "../git.ts";
import { isFolder, isInside, rewriteRootPath } from "../project-folder.ts";
import { listWorktrees } from "./git-worktrees.ts";
import { repositoriesOf } from "./project-worktrees.ts";

/**
 * Asks git, before `source` moves, which repositories of these folders have worktrees. The function that it answers
 * mends their links for the folder's present place, and throws when git can't.
 */
export async function planWorktreeRepair(git: Git, source: string, folders: string[]) {
  const checkouts = new Map<string, { isBare: boolean; worktrees: string[] }>();
  for (const folder of new Set(folders.filter(isFolder))) {
    for (const { path } of await repositoriesOf(git, folder)) {
      const [own, ...linked] = await listWorktrees(git, path).catch(() => []);
      // A worktree whose folder was deleted has no link left to mend.
      const worktrees = linked.map(({ worktreePath }) => worktreePath).filter(isFolder);
      if (own) checkouts.set(own.worktreePath, { isBare: own.isBare, worktrees });
    }
  }

  return async function repairWorktrees(place: string): Promise<void> {
    const now = (path: string) => rewriteRootPath(path, source, place);
    for (const [owner, { isBare, worktrees }] of checkouts) {
      const broken = worktrees.filter((path) => isInside(owner, source) || isInside(path, source)).map(now);
      if (broken.length === 0) continue;
      await git.output(now(owner), [...(isBare ? ["--git-dir=."] : []), "worktree", "repair", ...broken]);
      for (const path of broken) await git.output(path, ["rev-parse", "--show-toplevel"]);
    }
  };
}
