/** Making the folder and worktree rows of a project. */
import type { Answer } from "../../../../contract/answers.ts";
import type { ProjectSpace, WorktreeRow } from "../../../../contract/records/project.ts";
import { folderName, samePath, slashPath } from "../../../../rules/projects/folder-path.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { chatsForSpace, chatWorktreeId } from "../chats/listed-chats.ts";
import { flashNote } from "../notes.ts";
import { redraw } from "../redraw.ts";
import type { ChatRow } from "../state.ts";
import { saveSpaces } from "./project-store.ts";
import { findWorktree, worktreesOf } from "./project-tree.ts";

/** Has the main process make the worktree or check the folder, and lists it last. */
export async function addRow(
  space: ProjectSpace,
  request: { repoPath: string; name: string; useWorktree: boolean },
): Promise<Answer<{ row: WorktreeRow; notes: string[] }>> {
  const takenSlugs = worktreesOf(space).map(({ branchSlug }) => branchSlug);
  const answer = await answerOf(window.zpAgent.createProjectWorktree({ ...request, takenSlugs }));
  if (!answer.ok) return answer;

  const { ok, notes, ...made } = answer;
  const row = { id: newId("wt"), ...made };
  space.workspaces = [...worktreesOf(space), row];
  saveSpaces();
  redraw.lists();
  return { ok, row, notes };
}

/**
 * A project that is added again has lost its rows, but not its chats nor its worktrees. Each chat's worktree is listed
 * again under the row id that the chat names, if Git still knows it.
 */
export async function listWorktreesAgain(space: ProjectSpace): Promise<void> {
  const isLost = (chat: ChatRow) =>
    chat.branchSlug && chatWorktreeId(chat) && !findWorktree(space, chatWorktreeId(chat));
  if (!chatsForSpace(space.id).some(isLost)) return;
  const answer = await answerOf(window.zpAgent.listWorktrees(space.path));
  if (!answer.ok) return;

  const standing = answer.worktrees.map(({ worktreePath }) => slashPath(worktreePath));
  for (const chat of chatsForSpace(space.id)) {
    const { branchSlug, cwd } = chat;
    if (!isLost(chat) || !standing.some((path) => path.endsWith(`/.worktrees/${branchSlug}`))) continue;
    // One that stands is answered as it is, after a look that no link leads out of the project.
    const made = await answerOf(window.zpAgent.createWorktree({ repoPath: space.path, branch: branchSlug }));
    if (!made.ok || !samePath(made.worktree.worktreePath, cwd) || !isLost(chat)) continue;
    const repos = [{ name: folderName(space.path), path: cwd }];
    const row = {
      id: chatWorktreeId(chat),
      name: branchSlug,
      path: cwd,
      branchSlug,
      repos,
      isWorktree: true,
    };
    space.workspaces = [...worktreesOf(space), row];
    saveSpaces();
    redraw.lists();
  }
}

/** The numbered worktree of a new agent. Null after a failure, which it has told. */
export async function addAgentWorktree(space: ProjectSpace): Promise<WorktreeRow | null> {
  let number = worktreesOf(space).length + 1;
  while (rowNameIsUsed(space, `Worktree ${number}`)) number++;
  const answer = await addRow(space, { repoPath: space.path, name: `Worktree ${number}`, useWorktree: true });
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

/** Properties reads the time of making from it. */
export function newId(kind: string): string {
  return `${kind}-${Date.now()}-${Math.random().toString(36).slice(2, 7)}`;
}
