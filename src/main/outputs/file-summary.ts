/** What is new or changed in a folder and its repositories, against their last commits. */
import { realpath, stat } from "node:fs/promises";
import { dirname, relative } from "node:path";
import type { FolderChanges } from "../../common/contract/records/outputs.ts";
import { findRepoRoots, type Git, getWorktreeStatus } from "../projects/index.ts";
import { repoRootOf } from "./changes/repositories.ts";
import { inBatches } from "./changes/snapshot.ts";

/** Rejects for a missing folder and when git fails, either of which must not look like a clean folder. */
export async function buildPreviewFileSummary(git: Git, given: string, home: string): Promise<FolderChanges> {
  const folder = await realpath(given);
  const inside = (await findRepoRoots(folder, home)).map(({ path }) => path);
  const roots = new Set([...(repoRootOf(folder, home) ? [folder] : []), ...inside]);
  const statuses = await Promise.all([...roots].map((root) => statusOf(git, root)));
  const files: FolderChanges["files"] = [];
  for (const { worktreePath, files: changed } of statuses) {
    const top = repoRootOf(worktreePath, home);
    // Looked up by folder, since there may be tens of thousands of files when dependencies are not ignored.
    const byFolder = Map.groupBy(changed, ({ fullPath }) => dirname(fullPath));
    const own = [...byFolder].flatMap(([path, inIt]) => (repoRootOf(path, home) === top ? inIt : []));
    await inBatches(own, async ({ fullPath, isNew }) => {
      if ((await stat(fullPath).catch(() => null))?.isFile())
        files.push({ status: isNew ? "added" : "modified", path: relative(folder, fullPath), fullPath });
    });
  }
  files.sort((one, other) => one.path.localeCompare(other.path));
  const addedCount = files.filter(({ status }) => status === "added").length;
  const modifiedCount = files.length - addedCount;
  const parts = [addedCount && `${addedCount} new`, modifiedCount && `${modifiedCount} updated`].filter(
    Boolean,
  );
  const title = files.length
    ? `${files.length} ${files.length === 1 ? "file" : "files"} changed (${parts.join(", ")})`
    : "No added or updated files";
  return { files, addedCount, modifiedCount, deletedCount: 0, title };
}

/** A bare repository that lies beside its worktrees has no files of its own, and git then refuses to look. */
async function statusOf(git: Git, root: string): ReturnType<typeof getWorktreeStatus> {
  try {
    return await getWorktreeStatus(git, root);
  } catch (error) {
    const { stdout } = await git.run(root, "rev-parse", "--is-inside-work-tree");
    if (stdout.trim() !== "false") throw error;
    return { worktreePath: root, clean: true, fileCount: 0, files: [], diffSummary: "" };
  }
}
