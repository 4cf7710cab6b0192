/** The way from the message box into the conversation, by keys. */
import { h } from "../../../design/elements.ts";
import type { Pane } from "../model/panes.ts";
import { viewOf } from "./pane-view.ts";

/**
 * Moves the focus to the end of the newest exchange's words, which a screen reader then reads out. The next
 * Tab leads to the buttons under them, however many links the words hold.
 */
export function enterConversation(pane: Pane): void {
  const { turnDom, scroller, jumpButton } = viewOf(pane);
  const wordsIn = (host: HTMLElement) => [
    ...host.querySelectorAll<HTMLElement>(".agent-msg-user, .agent-turn-answer"),
  ];
  // A review stands by itself, behind the exchange that it is about.
  const newest = turnDom.findLast(({ host }) => wordsIn(host).length > 0)?.host;
  const words = newest && wordsIn(newest).at(-1);
  if (!words) {
    scroller.focus();
    return;
  }

  const isBelow = newest.getBoundingClientRect().top > scroller.getBoundingClientRect().bottom;
  if (isBelow) jumpButton.click();
  const end = h("span", {
    class: "agent-words-end",
    role: "group",
    tabindex: -1,
    // Removed when it loses the focus, or a screen reader would say the row's words twice. If only the window
    // has lost the focus, it comes back here.
    blur: () => document.hasFocus() && end.remove(),
  });
  end.ariaLabelledByElements = [words];
  const options = words.querySelector(".agent-choices:has(.is-live)");
  if (options) options.before(end);
  else words.append(end);
  end.focus({ preventScroll: true });
}
