import { writeStored } from "../../../../shared/page-store.ts";
import { ownState } from "../own-state.ts";
import type { Pane } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { chatsForSpace, chatWorktreeId } from "./listed-chats.ts";
import { activeSpace, activeWorktree } from "./selection.ts";

export const WELCOME_DONE_KEY = "tamsel_agents_welcome_done";

export function welcomePending(): boolean {
  try {
    return localStorage.getItem(WELCOME_DONE_KEY) !== "1";
  } catch {
    // Otherwise, a user whose store can't be read would be welcomed at every start.
    return false;
  }
}

/** Whether the pane shows the welcome. It takes the place of a chat, so the composer shows with it. */
export function welcomeWanted(pane: Pane): boolean {
  return pane.isFocused && !pane.chatId && activeSpace() !== null && welcomePending();
}

export function endWelcome(): void {
  if (!welcomePending()) return;
  writeStored(WELCOME_DONE_KEY, "1");
  redraw.composer();
  if (state.activeChatId) redraw.chatLive(state.activeChatId);
  else redraw.all();
}

export function endWelcomeForExistingChats(): void {
  if (state.chats.some(({ messageCount }) => messageCount > 0)) endWelcome();
}

export const justSaved = ownState(() => ({
  /** The project that the user last saved in the project dialog, or to which they last added a row. */
  spaceId: "",
}));

/** Only the selected row counts, however many chats the project's other rows hold. */
export function hasChatsHere(): boolean {
  const rowId = activeWorktree()?.id ?? "";
  return chatsForSpace(state.activeSpaceId).some((chat) => chatWorktreeId(chat) === rowId);
}

/** Without a chat, the composer shows only where a first message is the next step. That message makes the chat. */
export function awaitsFirstMessage(pane: Pane): boolean {
  if (!pane.isFocused || pane.chatId || !activeSpace()) return false;
  return welcomePending() || !hasChatsHere() || state.activeSpaceId === justSaved.spaceId;
}
