/** What the mouse does in a conversation, beside pressing its buttons. */
import { cursorFreeAfterAnswer, focusComposer } from "../model/chats/message-box.ts";
import { copySelectionIn } from "../model/copy-selection.ts";
import type { Pane } from "../model/panes.ts";
import type { PanePart } from "../model/view-part.ts";
import { viewOf } from "./pane-view.ts";
import { beginReading } from "./scrolling/page-keys.ts";

/** Controls that need more keys than a button does. */
export const HAS_KEYS = "audio, video, .agent-approval, [role=radio], [role=slider]";

export const readerMouse: PanePart = {
  bind(pane) {
    const { column } = viewOf(pane);
    /** Where in the text the last press was. The cursor has gone back to the message box since. */
    let lastPlace: Range | undefined;
    column.addEventListener("mousedown", ({ button, shiftKey }) => {
      const selection = getSelection()!;
      if (button !== 0 || !shiftKey || column.contains(selection.anchorNode)) return;
      // From the box, Shift would select the draft, and the next key would replace it.
      selection.removeAllRanges();
      if (lastPlace) selection.addRange(lastPlace);
    });
    column.addEventListener("mouseup", (event) => {
      const selection = getSelection()!;
      if (column.contains(selection.anchorNode)) lastPlace = selection.getRangeAt(0).cloneRange();
      void copySelectionIn(column, event);
    });
    // Runs after the click, which drops the old selection late. Captured, since many buttons stop theirs.
    const clicked = ({ detail }: MouseEvent) => setTimeout(returnCursor, 0, pane, detail > 0);
    pane.part("agentChatStage").addEventListener("click", clicked, { capture: true });
  },
};

/**
 * Returns the cursor to the message box after a click, since what is typed next is for that. It must be there
 * before the first key: an input method or an accent would otherwise leave a bare letter. A button that was
 * clicked still gets the keys that go on with what it has opened.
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
