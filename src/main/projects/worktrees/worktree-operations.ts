import { zpAgent } from "../../../common/contract/agents.ts";
import type { MadeRow } from "../../../common/contract/projects.ts";
import { listOf, textOf } from "../../../common/rules/loose-json.ts";
import { answerWith, type PageRegistry, refusalOf } from "../../base/page-registry.ts";
import { createWorktree, listWorktrees } from "./git-worktrees.ts";
import {
  createProjectWorktree,
  inspectProjectRow,
  inspectWorktreeFolder,
  type WorktreeParts,
} from "./project-worktrees.ts";
import { folderDiffStat, getWorktreeDiff, getWorktreeStatus } from "./working-tree.ts";
import { followRenamedProject } from "./worktree-links.ts";

export function registerWorktreeOperations(registry: PageRegistry, parts: WorktreeParts): void {
  const { git } = parts;
  const { members } = zpAgent;
  /**
   * The rows that no page has in its list yet. Making one may take minutes, because of a repository's hook,
   * and the page that asked may be gone by then.
   */
  const unlisted = new Set<Promise<{ repoPath: string; made: MadeRow }>>();

  registry.handle(members.createProjectWorktree, async ({ page }, request) => {
    const repoPath = textOf(request.repoPath);
    const making = createProjectWorktree(parts, {
      repoPath,
      name: textOf(request.name),
      isMadeUp: request.isMadeUp === true,
      useWorktree: request.useWorktree !== false,
      takenSlugs: listOf(request.takenSlugs).map(textOf),
    });
    const row = making.catch(refusalOf).then((made) => ({ repoPath, made }));
    unlisted.add(row);
    const { made } = await row;
    if (!page.isDestroyed()) unlisted.delete(row);
    return made;
  });
  registry.handle(members.unlistedRows, () => {
    const rows = [...unlisted];
    unlisted.clear();
    return Promise.all(rows);
  });
  registry.handle(members.inspectProjectRow, async (_, asked) => {
    const repoPath = textOf(asked.repoPath);
    const folder = await followRenamedProject(git, repoPath, textOf(asked.folder));
    return inspectProjectRow(repoPath, folder);
  });
  registry.handle(members.inspectWorktreeFolder, (_, { repoPath }) =>
    inspectWorktreeFolder(git, textOf(repoPath)),
  );
  registry.handle(members.folderDiffStat, async (_, { folder }) => ({
    ok: true,
    stat: await folderDiffStat(git, textOf(folder)),
  }));

  registry.handle(members.listWorktrees, (_, repoPath) =>
    answerWith(async () => ({ worktrees: await listWorktrees(git, textOf(repoPath)) })),
  );
  registry.handle(members.getWorktreeStatus, (_, folder) =>
    answerWith(async () => ({ status: await getWorktreeStatus(git, textOf(folder)) })),
  );
  registry.handle(members.getWorktreeDiff, (_, folder) =>
    answerWith(async () => ({ diff: await getWorktreeDiff(git, textOf(folder)) })),
  );
  registry.handle(members.createWorktree, (_, { repoPath, branch, commitish }) =>
    answerWith(async () => {
      const baseRef = textOf(commitish) || "HEAD";
      return { worktree: await createWorktree(git, textOf(repoPath), textOf(branch), { baseRef }) };
    }),
  );
}
