/** What the mouse does in a conversation, beside pressing its buttons. */
import { cursorFreeAfterAnswer, focusComposer } from "../model/chats/message-box.ts";
import { copySelectionIn } from "../model/copy-selection.ts";
import type { Pane } from "../model/panes.ts";
import type { PanePart } from "../model/view-part.ts";
import { viewOf } from "./pane-view.ts";
import { beginReading } from "./scrolling/page-keys.ts";

/** What is worked with more keys than a button. */
export const HAS_KEYS = "audio, video, .agent-approval, [role=radio], [role=slider]";

export const readerMouse: PanePart = {
  bind(pane) {
    const { column } = viewOf(pane);
    column.addEventListener("mouseup", (event) => copySelectionIn(column, event));
    // A click drops the old selection only after it has been heard, and many buttons keep theirs to themselves.
    const clicked = ({ detail }: MouseEvent) => setTimeout(returnCursor, 0, pane, detail > 0);
    pane.part("agentChatStage").addEventListener("click", clicked, { capture: true });
  },
};

/**
 * What is typed next is for the message box. An input method or an accent needs the cursor there before its first key:
 * a box that gets the cursor by that key gets a bare letter. What a button opened still hears the keys that go on with it.
 */
function returnCursor(pane: Pane, byMouse: boolean): void {
  const { scroller, column } = viewOf(pane);
  const focused = document.activeElement as HTMLElement;
  const isOnControl = ![document.body, scroller].includes(focused);
  if (isOnControl && !(byMouse && column.contains(focused) && !focused.closest(HAS_KEYS))) return;
  if (!pane.isFocused || !pane.chatId || !cursorFreeAfterAnswer(pane.chatId)) return;
  focusComposer();
  beginReading(pane, isOnControl ? focused : null);
}
