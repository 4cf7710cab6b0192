/**
 * What is on screen: one project, at most one of its rows, and one chat. Code that changes it asks for the drawing of
 * all but the composer.
 */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { menu } from "../../../../design/menu.ts";
import { focusedPane, paneForChat } from "../panes.ts";
import { expandSpaceAncestors, findSpace, findWorktree } from "../projects/project-tree.ts";
import { type ChatRow, state } from "../state.ts";
import { chatWorktreeId, findChat } from "./listed-chats.ts";
import { loaded } from "./loaded-chats.ts";
import { restoreDraft, saveDraft } from "./message-box.ts";
import { noteChatViewed, rememberLastChat } from "./tab-memory.ts";

/** The chat whose settings a composer shows; null for the chat that its next message will make. */
export type ShownChat = OpenedChat | ChatRow | null;

export function activeSpace(): ProjectSpace | null {
  return findSpace(state.activeSpaceId);
}

/** Null at the project's top level. */
export function activeWorktree(): WorktreeRow | null {
  return findWorktree(activeSpace(), state.activeWorktreeId);
}

export function activeChat(): ChatRow | null {
  return findChat(state.activeChatId);
}

export function activeChatRecord(): ShownChat {
  return chatRecordOf(state.activeChatId);
}

export function chatBodyOf(chatId: string | null): OpenedChat | null {
  return loaded.chatById.get(chatId ?? "") ?? null;
}

/** The row carries the chat's settings too, so they are right from the click on, before the chat is read. */
export function chatRecordOf(chatId: string | null): ShownChat {
  return chatBodyOf(chatId) ?? findChat(chatId);
}

/** Where a new chat would run. */
export function currentTarget(): { cwd: string; branchSlug: string; label: string } | null {
  const row = activeWorktree();
  const place = row ?? activeSpace();
  return place && { cwd: place.path, branchSlug: row?.branchSlug ?? "", label: place.name };
}

/**
 * The only way the focused pane's chat changes, so the message box is never left with another chat's words. A chat is
 * never shown twice: when another pane has it, that pane gets the focus.
 */
export function setActiveChatId(chatId: string | null): void {
  const holder = chatId ? paneForChat(chatId) : undefined;
  if (holder && !holder.isFocused) {
    // A menu that closed later would give the caret, and with it the focus, back to the pane that was left.
    menu.close();
    holder.takeFocus();
  }
  if (chatId !== state.activeChatId) {
    saveDraft(focusedPane());
    state.activeChatId = chatId;
    restoreDraft(focusedPane());
  }
  rememberLastChat(activeChat());
  if (chatId) noteChatViewed(chatId);
}

/** Changes the project on screen. Without a chat, the message box goes on to that project's draft. */
export function setActivePlace(spaceId: string | null, rowId: string | null): void {
  const pane = focusedPane();
  const changesDraft = !pane.chatId && spaceId !== state.activeSpaceId;
  if (changesDraft) saveDraft(pane);
  state.activeSpaceId = spaceId;
  state.activeWorktreeId = rowId;
  if (changesDraft) restoreDraft(pane);
}

export function goToPlaceOf(chat: ChatRow): void {
  const rowId = chatWorktreeId(chat) || null;
  // A list of the whole project stays so, or it would shrink under the pointer.
  const listsWholeProject = chat.spaceId === state.activeSpaceId && listWorktreeId() === null;
  scopeListTo(chat.spaceId, listsWholeProject ? null : rowId);
  setActivePlace(chat.spaceId, rowId);
  expandSpaceAncestors(chat.spaceId);
  state.expandedSpaces.add(chat.spaceId);
}

/** Limits the Current list to one row of a project, or without a row to the whole project. */
export function scopeListTo(spaceId: string, worktreeId: string | null): void {
  state.listScope = { spaceId, worktreeId: worktreeId || null };
}

/** The row whose chats the Current list shows; null for the whole of the open project. */
export function listWorktreeId(): string | null {
  return state.listScope?.spaceId === state.activeSpaceId
    ? state.listScope.worktreeId
    : state.activeWorktreeId;
}
