/** What the mouse does in a conversation, beside pressing its buttons. */
import { cursorFreeAfterAnswer, focusComposer } from "../model/chats/message-box.ts";
import { copySelectionIn } from "../model/copy-selection.ts";
import type { Pane } from "../model/panes.ts";
import type { PanePart } from "../model/view-part.ts";
import { viewOf } from "./pane-view.ts";
import { beginReading } from "./scrolling/page-keys.ts";

export const readerMouse: PanePart = {
  bind(pane) {
    const { column } = viewOf(pane);
    column.addEventListener("mouseup", (event) => copySelectionIn(column, event));
    // A click drops the old selection only after it has been heard.
    pane.part("agentChatStage").addEventListener("click", () => setTimeout(returnCursor, 0, pane));
  },
};

/**
 * What is typed next is for the message box. An input method or an accent needs the cursor there before its first key:
 * a box that gets the cursor by that key gets a bare letter. A button that was clicked keeps the keyboard, since Escape
 * and Enter go on with what it opened.
 */
function returnCursor(pane: Pane): void {
  const isOnControl = ![document.body, viewOf(pane).scroller].includes(document.activeElement as HTMLElement);
  if (isOnControl || !pane.isFocused || !pane.chatId || !cursorFreeAfterAnswer(pane.chatId)) return;
  focusComposer();
  beginReading(pane);
}
