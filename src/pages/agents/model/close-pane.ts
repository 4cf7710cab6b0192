import { chatWorktreeId, findChat } from "./chats/listed-chats.ts";
import { activeChat, setActiveChatId } from "./chats/selection.ts";
import { type Pane, paneSlots } from "./panes.ts";
import { redraw } from "./redraw.ts";
import { state } from "./state.ts";

/** Closes the panes whose chat is no longer listed. One pane always stays. */
export function pruneSplitPanes(): void {
  for (const pane of paneSlots.panes) {
    if (paneSlots.panes.length > 1 && pane.chatId && !findChat(pane.chatId)) closePane(pane);
  }
}

/** Closes one pane of several. Its chat and its draft stay. */
export function closePane(pane: Pane): void {
  pane.remove();
  if (!pane.isFocused) return;
  paneSlots.panes[0]!.takeFocus();
  const row = activeChat();
  if (row) {
    state.activeSpaceId = row.spaceId;
    state.activeWorktreeId = chatWorktreeId(row) || null;
  }
  setActiveChatId(state.activeChatId);
  redraw.all();
}
