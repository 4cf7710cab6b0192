/** Where the view, a chat or a task works: what preview tabs, shells and the task list are kept by. */
import { type Place, placeFor } from "../../../../../common/rules/projects/agent-place.ts";
import { folderName } from "../../../../../common/rules/projects/folder-path.ts";
import { worktreesOf } from "../projects/project-tree.ts";
import { state } from "../state.ts";
import { findChat } from "./listed-chats.ts";
import { activeChat, activeSpace, currentTarget } from "./selection.ts";

/** The folder of the chat on screen, else the one a new chat would start in. */
export function workFolder(): { cwd: string; label: string; inWorktree: boolean } | null {
  const space = activeSpace();
  const target = currentTarget();
  if (!space || !target) return null;
  const chat = activeChat();
  const { cwd, label } =
    chat?.cwd && chat.spaceId === space.id
      ? { cwd: chat.cwd, label: [...worktreesOf(space), space].find(({ path }) => path === chat.cwd)?.name }
      : target;
  return cwd ? { cwd, label: label ?? folderName(cwd), inWorktree: cwd !== space.path } : null;
}

export function placeOnScreen(): Place | null {
  const folder = workFolder();
  return folder && placeOfFolder(folder.cwd, state.activeSpaceId);
}

/** `spaceId` decides only for a folder that lies in no project. */
export function placeOfFolder(cwd: string | undefined, spaceId: string | null = null): Place | null {
  return placeFor({ cwd, spaceId }, state.spaces);
}

export function placeOfChat(chatId: string | undefined): Place | null {
  const chat = findChat(chatId);
  return chat && placeOfFolder(chat.cwd, chat.spaceId);
}

export function placeKeyOfTask(task: { chatId?: string; cwd?: string; repoPath?: string }): string {
  return (placeOfChat(task.chatId) ?? placeOfFolder(task.cwd) ?? placeOfFolder(task.repoPath))?.key ?? "";
}
