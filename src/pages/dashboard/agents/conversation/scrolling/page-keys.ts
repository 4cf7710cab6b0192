/** Keys that scroll the conversation while the caret stays in the message box. */

import { belongsToInputMethod, hasCommandKey } from "../../../../shared/key-presses.ts";
import { messageBox } from "../../model/chats/message-box.ts";
import { ownState } from "../../model/own-state.ts";
import { focusedPane, type Pane } from "../../model/panes.ts";
import { viewOf } from "../pane-view.ts";
import { noticeScroll } from "./scroll-follow.ts";

/**
 * The share of the view that a page key scrolls. The rest stays in sight, so readers find their line again.
 */
const PAGE_SHARE = 0.875;
const LINE_PX = 40;

const reader = ownState(() => ({
  /** The pane in whose conversation the user has clicked, if they have typed nothing since. */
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

/**
 * After a click in the conversation, the cursor is in the message box, but the keys of a reader still scroll.
 */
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

/** Whether a space or an arrow scrolls. Not if the box holds words, which the user may want to go on with. */
export function isReading(): boolean {
  return hasClicked() && messageBox(focusedPane()).value === "";
}

function hasClicked(): boolean {
  return reader.pane === focusedPane() && caretIsInBox();
}

/**
 * Whether a key is for the clicked control. Return, Space and Escape act on it, and Tab goes on from there.
 */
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
  // Forgotten while the control gets the key, so that a key which it leaves alone has its usual meaning.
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
