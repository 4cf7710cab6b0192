/** Making the folder and worktree rows of a project. */
import type { Answer } from "../../../../../common/contract/answers.ts";
import type { MadeRow } from "../../../../../common/contract/projects.ts";
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { folderName, movedPath, samePath } from "../../../../../common/rules/projects/folder-path.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { chatsForSpace, chatWorktreeId } from "../chats/listed-chats.ts";
import { flashNote } from "../notes.ts";
import { saveSpaces } from "../projects/project-store.ts";
import { findWorktree, worktreesOf } from "../projects/project-tree.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";

/** Has the main process make the worktree or check the folder, and lists it last. */
export async function addRow(
  space: ProjectSpace,
  request: { repoPath: string; name: string; isMadeUp?: boolean; useWorktree: boolean },
): Promise<Answer<{ row: WorktreeRow; notes: string[] }>> {
  const takenSlugs = worktreesOf(space).map(({ branchSlug }) => branchSlug);
  return listRow(space, await answerOf(window.zpAgent.createProjectWorktree({ ...request, takenSlugs })));
}

/** Lists the rows that were still being made when the window was closed. */
export async function listUnlistedRows(): Promise<void> {
  for (const { repoPath, made } of await window.zpAgent.unlistedRows()) {
    const space = state.spaces.find(({ path }) => samePath(path, repoPath));
    if (space) listRow(space, made);
  }
}

function listRow(space: ProjectSpace, answer: MadeRow): Answer<{ row: WorktreeRow; notes: string[] }> {
  if (!answer.ok) return answer;
  const { ok, notes, ...made } = answer;
  const row = { id: newId("wt"), ...made };
  space.workspaces = [...worktreesOf(space), row];
  saveSpaces();
  redraw.lists();
  return { ok, row, notes };
}

/**
 * When a project is removed and added again, its rows are lost, but its chats and their folders are still
 * there. Each folder that exists is listed again, under the row id that its chats name.
 */
export async function listRowsAgain(space: ProjectSpace): Promise<void> {
  const isLost = (id: string) => id !== "" && !findWorktree(space, id);
  const folders = new Map(chatsForSpace(space.id).map((chat) => [chatWorktreeId(chat), chat.cwd]));
  for (const [id, folder] of folders) {
    if (!folder || !isLost(id)) continue;
    // If the user has already added the folder by hand, that row has a new id. It gets the old one back.
    const chosen = worktreesOf(space).find(({ path }) => samePath(path, folder));
    if (chosen && !folders.has(chosen.id) && chosen.id !== state.activeWorktreeId) chosen.id = id;
    else {
      const inspect = (at: string) =>
        answerOf(window.zpAgent.inspectProjectRow({ repoPath: space.path, folder: at }));
      // If the project's folder was renamed, the row still belongs to the list's entry for the old folder.
      const old = state.spaces.find((other) => findWorktree(other, id));
      let found = await inspect(folder);
      if (!found.ok && old) found = await inspect(movedPath(folder, old.path, space.path));
      if (!found.ok || !isLost(id)) continue;
      const { ok, ...place } = found;
      const name = place.branchSlug || folderName(place.path);
      const row = { id, name: rowNameIsUsed(space, name) ? place.path : name, ...place };
      space.workspaces = [...worktreesOf(space), row];
      await followRow(space, row);
    }
    saveSpaces();
    redraw.lists();
  }
}

/**
 * Called when a project's folder was moved outside the app. Has Git find the worktrees in it again, and tells
 * their chats the new folder.
 */
export async function followRows(space: ProjectSpace, oldPath: (path: string) => string): Promise<void> {
  for (const row of worktreesOf(space)) {
    if (samePath(oldPath(row.path), row.path)) continue;
    await answerOf(window.zpAgent.inspectProjectRow({ repoPath: space.path, folder: oldPath(row.path) }));
    await followRow(space, row);
  }
}

/** Tells a row's chats its folder, if they still name the old one. */
async function followRow({ id: spaceId, path: repoPath }: ProjectSpace, row: WorktreeRow): Promise<void> {
  const { id: worktreeId, path: cwd, branchSlug } = row;
  for (const chat of chatsForSpace(spaceId)) {
    if (chatWorktreeId(chat) !== worktreeId || samePath(chat.cwd, cwd)) continue;
    const place = { worktreeId, cwd, branchSlug };
    const moved = await answerOf(window.zpAgent.chatMove({ repoPath, chatId: chat.id, ...place }));
    if (moved.ok) Object.assign(chat, place);
  }
}

/** Makes a numbered worktree for a new chat. Returns null after a failure, of which the user was told. */
export async function addAgentWorktree(space: ProjectSpace): Promise<WorktreeRow | null> {
  let number = worktreesOf(space).length + 1;
  while (rowNameIsUsed(space, `Worktree ${number}`)) number++;
  const name = `Worktree ${number}`;
  const answer = await addRow(space, { repoPath: space.path, name, isMadeUp: true, useWorktree: true });
  if (answer.ok) return answer.row;
  const reason = answer.error || "Could not create a worktree.";
  flashNote(`${reason} The agent started in the project folder instead.`, "error");
  return null;
}

export function rowNameIsUsed(space: ProjectSpace, name: string, except?: WorktreeRow): boolean {
  return worktreesOf(space).some((row) => row !== except && row.name.toLowerCase() === name.toLowerCase());
}

export function nameUsedText(name: string): string {
  return `"${name}" is already used in this project.`;
}

export function kindOfRow({ isWorktree }: WorktreeRow): "folder" | "worktree" {
  return isWorktree === false ? "folder" : "worktree";
}

/** Contains the time, which Properties shows as the time of making. */
export function newId(kind: string): string {
  return `${kind}-${Date.now()}-${Math.random().toString(36).slice(2, 7)}`;
}
