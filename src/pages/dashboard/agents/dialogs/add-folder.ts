/** "New folder...": a folder inside a project becomes one of its rows. */
import type { ProjectSpace, WorktreeRow } from "../../../../common/contract/records/project.ts";
import { samePath } from "../../../../common/rules/projects/folder-path.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { addRow, rowNameIsUsed } from "../model/actions/project-rows.ts";
import { flashNote } from "../model/notes.ts";
import { initFolderGit } from "../model/projects/folder-git.ts";
import { worktreesOf } from "../model/projects/project-tree.ts";

/** `row` is null for the project's own folder. Returns nothing after Cancel, or a failure that was told. */
export async function addProjectFolder(
  space: ProjectSpace,
  { allowProject = false } = {},
): Promise<{ row: WorktreeRow | null; isNew: boolean } | undefined> {
  const picked = await answerOf(
    window.zpAgent.pickSpaceFolder({
      title: `Choose a folder in ${space.name}`,
      startIn: space.path,
      within: space.path,
      withinName: space.name,
      allowProject,
    }),
  );
  if (!picked.ok) return void flashNote(picked.error ?? "", "error");
  if (!picked.relative) return { row: null, isNew: false };
  const listed = worktreesOf(space).find(({ path }) => samePath(path, picked.path));
  if (listed) return { row: listed, isNew: false };

  const name = rowNameIsUsed(space, picked.name) ? picked.relative : picked.name;
  const answer = await addRow(space, { repoPath: picked.path, name, useWorktree: false });
  if (!answer.ok) return void flashNote(answer.error || "Could not add that folder.", "error");
  void initFolderGit(answer.row);
  return { row: answer.row, isNew: true };
}
