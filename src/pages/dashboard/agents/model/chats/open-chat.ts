/** Going to a chat, a project or one of its rows, from wherever the user asked for it. */
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { productEvent } from "../../../../shared/product-events.ts";
import { focusedPane } from "../panes.ts";
import { saveSpaces } from "../projects/project-store.ts";
import { expandSpaceAncestors } from "../projects/project-tree.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { announce } from "../view-events.ts";
import { cutToLastExchanges, loadChat } from "./chat-loading.ts";
import { loaded } from "./loaded-chats.ts";
import { focusComposer } from "./message-box.ts";
import { markChatRead } from "./read-marks.ts";
import { activeChat, goToPlaceOf, scopeListTo, setActiveChatId, setActivePlace } from "./selection.ts";
import {
  chatToResume,
  forgetClosedTab,
  rememberLastChat,
  rememberLastWorktree,
  tabMemory,
  tabsForSpace,
  worktreeToResume,
} from "./tab-memory.ts";
import { justSaved } from "./welcome-state.ts";

/** What a click on a chat does. */
export async function setActiveChat(chatId: string): Promise<void> {
  // A chat that could not be read before is opened again.
  const isOpen = chatId === state.activeChatId && loaded.chatById.has(chatId);
  if (!isOpen || tabMemory.closedChatIds.has(chatId)) return openChat(chatId);
  // The chat may have gone on at another computer, and its file may have been synced only now.
  void loadChat(chatId, { live: true });
  announce({ chatId, kind: "chat-opened" });
  // The composer may have been covered, and can't take the caret until it is drawn.
  redraw.now();
  focusComposer();
}

/** Takes the view to the chat's project and row. Ends when the chat has been read. */
export async function openChat(chatId: string): Promise<void> {
  setActiveChatId(chatId);
  bringBackTab(chatId);
  const chat = activeChat();
  if (chat) goToPlaceOf(chat);
  saveSpaces();
  announce({ chatId, kind: "chat-opened" });

  const loading = showActiveChat();
  // Before the chat has come off the disk, so that typing lands in the box meanwhile.
  focusComposer();
  await loading;
  void markChatRead(chatId);
}

/** Opens a closed tab again. The main process may then keep the chat's agent again. */
export function bringBackTab(chatId: string): void {
  if (forgetClosedTab(chatId)) window.zpAgent.chatReopen({ chatId }).catch(() => {});
}

/** Another project opens at its top level, or with `resume` where it was left. The open one keeps its row. */
export function setActiveSpace(spaceId: string | null, { resume = false } = {}): void {
  const rowThere = resume ? worktreeToResume(spaceId) : null;
  openPlace(spaceId, spaceId === state.activeSpaceId ? state.activeWorktreeId : rowThere);
}

/** A row of a project, or with null its top level, on the chat that was open there last. */
export function openPlace(spaceId: string | null, rowId: string | null): void {
  // Remembered when it is left too, since the chat may have been too new to be listed when it was opened.
  rememberLastChat(activeChat());
  if (spaceId && spaceId !== state.activeSpaceId)
    productEvent("project_opened", { entry_point: "dashboard" });
  state.agentListView = "current";
  setActivePlace(spaceId, rowId);
  if (spaceId) {
    expandSpaceAncestors(spaceId);
    if (rowId) state.expandedSpaces.add(spaceId);
    scopeListTo(spaceId, rowId);
    rememberLastWorktree(spaceId, rowId ?? "");
  }

  const stays = tabsForSpace(spaceId).some((chat) => chat.id === state.activeChatId);
  if (!stays) setActiveChatId(chatToResume(spaceId)?.id ?? null);
  saveSpaces();
  if (stays) redraw.all();
  else void showActiveChat();
}

/** A row made by hand is there to be worked in, so it opens with the caret in its message box. */
export function openNewRow({ id }: ProjectSpace, row: WorktreeRow): void {
  justSaved.spaceId = id;
  openPlace(id, row.id);
  redraw.now();
  focusComposer();
}

/** Draws the view at once, since the message box is hidden while no chat is drawn, and then can't take the caret. */
function showActiveChat(): Promise<void> {
  const chatId = state.activeChatId;
  // A held chat is kept current by the pushes, and needs no read while the user stays.
  const isHeld = chatId !== null && loaded.chatById.has(chatId);
  if (isHeld && focusedPane().shownChatId !== chatId) cutToLastExchanges(chatId);
  const isCurrent = isHeld && !loaded.oldIds.has(chatId);
  const loading = isCurrent ? Promise.resolve() : loadChat(chatId, { live: isHeld });
  redraw.all();
  redraw.now();
  return loading;
}
