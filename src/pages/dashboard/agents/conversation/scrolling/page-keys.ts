/** PageUp and PageDown scroll the conversation while the caret stays in the message box. */

import { belongsToInputMethod, hasCommandKey } from "../../../../shared/key-presses.ts";
import { messageBox } from "../../model/chats/message-box.ts";
import { focusedPane } from "../../model/panes.ts";
import { viewOf } from "../pane-view.ts";
import { noticeScroll } from "./scroll-follow.ts";

/** The rest stays in sight, so that the reader finds their line again. */
const PAGE_SHARE = 0.875;

export function isPageKey(event: KeyboardEvent): boolean {
  const isPlain = !event.shiftKey && !hasCommandKey(event) && !belongsToInputMethod(event);
  return isPlain && (event.key === "PageUp" || event.key === "PageDown");
}

export function caretIsInBox(): boolean {
  return document.activeElement === messageBox(focusedPane());
}

export function pageConversation({ key }: KeyboardEvent): void {
  const pane = focusedPane();
  const { scroller } = viewOf(pane);
  scroller.scrollTop += (key === "PageUp" ? -1 : 1) * scroller.clientHeight * PAGE_SHARE;
  noticeScroll(pane);
}
