/** Keys that scroll the conversation while the caret stays in the message box. */

import { belongsToInputMethod, hasCommandKey } from "../../../../shared/key-presses.ts";
import { messageBox } from "../../model/chats/message-box.ts";
import { ownState } from "../../model/own-state.ts";
import { focusedPane, type Pane } from "../../model/panes.ts";
import { viewOf } from "../pane-view.ts";
import { noticeScroll } from "./scroll-follow.ts";

/** The rest stays in sight, so that the reader finds their line again. */
const PAGE_SHARE = 0.875;
const LINE_PX = 40;

const reader = ownState(() => ({
  /** The user has clicked in its conversation, and typed nothing since. */
  pane: null as Pane | null,
  /** What that click pressed. */
  control: null as HTMLElement | null,
}));

export function isPageKey(event: KeyboardEvent): boolean {
  const isPlain = !event.shiftKey && !hasCommandKey(event) && !belongsToInputMethod(event);
  return isPlain && (event.key === "PageUp" || event.key === "PageDown");
}

export function caretIsInBox(): boolean {
  return document.activeElement === messageBox(focusedPane());
}

/** The click has left the cursor in the box, and the keys that scroll a page still scroll. */
export function beginReading(pane: Pane, control: HTMLElement | null): void {
  Object.assign(reader, { pane, control });
  const end = new AbortController();
  for (const type of ["keydown", "mousedown", "blur"])
    messageBox(pane).addEventListener(
      type,
      () => {
        reader.pane = null;
        end.abort();
      },
      { signal: end.signal },
    );
}

export function isReaderKey(event: KeyboardEvent): boolean {
  return /^(?:Arrow(?:Up|Down)|Home|End| )$/.test(event.key) && !event.shiftKey && !hasCommandKey(event);
}

/** While the box is empty. Words in it go on with the next space or arrow, wherever the user has clicked since. */
export function isReading(): boolean {
  return hasClicked() && messageBox(focusedPane()).value === "";
}

function hasClicked(): boolean {
  return reader.pane === focusedPane() && caretIsInBox();
}

/** Return, Space and Escape go on with what the click has opened, and Tab goes on from there. */
export function isForClicked(event: KeyboardEvent): boolean {
  const goesOn = event.key === "Tab" || (["Enter", " ", "Escape"].includes(event.key) && !event.shiftKey);
  return (
    goesOn &&
    !hasCommandKey(event) &&
    !belongsToInputMethod(event) &&
    (event.key === " " ? isReading() : hasClicked()) &&
    reader.control?.isConnected === true
  );
}

export function giveToClicked(event: KeyboardEvent): void {
  const { key, code } = event;
  const { pane, control } = reader;
  event.stopPropagation();
  // The browser steps on from where the focus is.
  if (key === "Tab") {
    control!.focus({ preventScroll: true });
    return;
  }
  event.preventDefault();
  // What the control leaves alone has its usual meaning.
  reader.pane = null;
  const isFree = control!.dispatchEvent(
    new KeyboardEvent("keydown", { key, code, bubbles: true, cancelable: true }),
  );
  if (isFree && key !== "Escape") control!.click();
  reader.pane = pane;
}

export function pageConversation({ key }: KeyboardEvent): void {
  const pane = focusedPane();
  const { scroller } = viewOf(pane);
  const page = scroller.clientHeight * PAGE_SHARE;
  const steps: Record<string, number> = {
    PageUp: -page,
    PageDown: page,
    " ": page,
    ArrowUp: -LINE_PX,
    ArrowDown: LINE_PX,
    Home: -scroller.scrollHeight,
    End: scroller.scrollHeight,
  };
  scroller.scrollTop += steps[key]!;
  noticeScroll(pane);
}
