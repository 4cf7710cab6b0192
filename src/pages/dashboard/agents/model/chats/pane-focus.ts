/** Moving between the panes of the split view, and closing them. */
import { menu } from "../../../../design/menu.ts";
import { productEvent } from "../../../../shared/product-events.ts";
import { focusedPane, isSplit, type Pane, paneSlots } from "../panes.ts";
import { saveSpaces } from "../projects/project-store.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { findChat } from "./listed-chats.ts";
import { focusComposer, holdsDraft, restoreDraft } from "./message-box.ts";
import { activeChat, goToPlaceOf, setActiveChatId } from "./selection.ts";

/**
 * Focuses a pane, and takes the view to the place of its chat. The pane's rows are not built anew, since a
 * press on one of them may be what focuses it.
 */
export function focusPane(pane: Pane): void {
  if (pane.isFocused || pane.closed.aborted) return;
  // A menu acts on the chat of the pane that it was opened in.
  menu.close();
  pane.takeFocus();
  setActiveChatId(state.activeChatId);
  const chat = activeChat();
  if (chat) goToPlaceOf(chat);
  // A pane without a chat shows the draft of the open project, which may be another one by now.
  else restoreDraft(pane);
  saveSpaces();
  redraw.all();
}

/** To the next pane or the one before, round the ends. */
export function stepPaneFocus(step: 1 | -1): void {
  const { panes } = paneSlots;
  focusPane(panes.at((panes.indexOf(focusedPane()) + step) % panes.length)!);
  focusComposer();
}

/** The last pane stays. A closed pane's chat keeps its tab and its draft. */
export function closePane(pane: Pane): void {
  const { panes } = paneSlots;
  const at = panes.indexOf(pane);
  if (!isSplit() || at < 0) return;
  const hadCaret = pane.isFocused || pane.root.contains(document.activeElement);
  if (pane.isFocused) focusPane(panes[at + 1] ?? panes[at - 1]!);
  if (hadCaret) focusComposer();
  pane.remove();
  notePaneCount();
  redraw.all();
}

/** Closes the panes whose chat is no longer listed, unless the user is writing there. */
export function pruneSplitPanes(): void {
  for (const pane of paneSlots.panes)
    if (pane.chatId && !findChat(pane.chatId) && !holdsDraft(pane)) closePane(pane);
}

export function notePaneCount(): void {
  const pane_count = paneSlots.panes.length;
  productEvent("workspace_layout_changed", { operation: "split", pane_count, enabled: isSplit() });
}
