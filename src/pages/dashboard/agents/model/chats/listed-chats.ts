/** The chats of every project, as the lists know them. */
import type { ChatAddress } from "../../../../../common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { findSpace, findWorktree } from "../projects/project-tree.ts";
import { type ChatRow, state } from "../state.ts";
import { loaded } from "./loaded-chats.ts";

/**
 * If a project's folder was renamed and added again, two projects list the same chat. The open project's row
 * is the one that is found.
 */
export function findChat(chatId: string | null | undefined): ChatRow | null {
  const isIt = (chat: ChatRow) => chat.id === chatId;
  const own = state.chats.find((chat) => isIt(chat) && chat.spaceId === state.activeSpaceId);
  return own ?? state.chats.find(isIt) ?? null;
}

/**
 * The chats of a project and its worktree rows, but not of nested projects. The one last talked to is first.
 */
export function chatsForSpace(spaceId: string | null): ChatRow[] {
  return state.chats.filter((chat) => chat.spaceId === spaceId);
}

/** The chat on screen may be too new to be listed, and is then the open project's. */
export function spaceOfChat(chatId: string | null | undefined): ProjectSpace | null {
  const listed = findSpace(findChat(chatId)?.spaceId);
  return listed ?? (chatId && chatId === state.activeChatId ? findSpace(state.activeSpaceId) : null);
}

/** How the main process is asked about a chat. Null when its project is not known. */
export function addressOf(chatId: string): ChatAddress | null {
  const space = spaceOfChat(chatId);
  return space && { repoPath: space.path, chatId };
}

/** The row a chat runs in; empty for the project itself. Older releases wrote only `workspaceId`. */
export function chatWorktreeId(chat: { worktreeId?: string; workspaceId?: string } | null): string {
  return chat?.worktreeId ?? chat?.workspaceId ?? "";
}

/** Where a chat runs: its project, and its row when it has one. */
export function agentLocation(chat: ChatRow): string {
  const project = projectName(chat);
  return chatWorktreeId(chat) ? `${project} / ${agentPlaceName(chat)}` : project;
}

/** Where a chat runs inside its project. */
export function agentPlaceName(chat: ChatRow): string {
  const rowId = chatWorktreeId(chat);
  if (!rowId) return projectName(chat);
  return findWorktree(findSpace(chat.spaceId), rowId)?.name ?? "Unavailable worktree";
}

function projectName(chat: ChatRow): string {
  return findSpace(chat.spaceId)?.name ?? "Unknown project";
}

/** Sets fields on both copies of a chat that the view holds. One left behind would bring the old value back. */
export function patchChat(chatId: string, fields: Partial<ChatRow>): void {
  for (const copy of [findChat(chatId), loaded.chatById.get(chatId)]) if (copy) Object.assign(copy, fields);
}
