/**
 * A pane follows its newest line until the reader scrolls away, and again once they come back. What counts is what the
 * reader did: nothing an agent writes, and no change of the pane's size, decides it.
 */

import type { Pane } from "../../model/panes.ts";
import { isAnswering } from "../../model/work/send-state.ts";
import { FOLD_TOGGLED } from "../../turns/folds.ts";
import { fitQuestionPreviews } from "../../turns/rows/long-question.ts";
import { loadOlderAtTop } from "../older-history.ts";
import { viewOf } from "../pane-view.ts";
import { stopGlide } from "./glide.ts";
import { releaseSteerHold } from "./scroll-holds.ts";
import {
  atBottom,
  distanceToEnd,
  endOf,
  fitsView,
  pinChatToBottom,
  setFollowing,
} from "./scroll-position.ts";

/** Positions come back as fractions of a pixel. */
const SLACK_PX = 1;

export function bindChatFollow(pane: Pane): void {
  const view = viewOf(pane);
  const { scroller, column, jumpButton } = view;
  const passive = { passive: true };

  scroller.addEventListener("scroll", () => noticeScroll(pane), passive);
  // At the very top a turn of the wheel scrolls nothing, and is the way to ask again for a page that failed.
  scroller.addEventListener("wheel", ({ deltaY }) => deltaY < 0 && loadOlderAtTop(pane), passive);

  // A user who opens a fold wants to read it, so the view must not scroll past it.
  column.addEventListener(FOLD_TOGGLED, () => {
    stopGlide(view);
    setFollowing(view, atBottom(scroller) || fitsView(scroller));
  });

  jumpButton.addEventListener("mousedown", (event) => event.preventDefault());
  jumpButton.addEventListener("click", () => {
    setFollowing(view, true);
    pinChatToBottom(view);
  });

  // Pictures, fonts and the queue take their height outside any draw.
  const sizes = new ResizeObserver(() => {
    if (noticeResize(pane) || !view.following || scroller.scrollHeight === view.scrollHeight) return;
    pinChatToBottom(view);
  });
  sizes.observe(scroller);
  sizes.observe(column);
  pane.closed.addEventListener("abort", () => sizes.disconnect());
  setFollowing(view, true);
}

/**
 * Takes note of what the reader has scrolled. Code that is about to move the view must call this first, since
 * the scroll event comes only with the next frame.
 */
export function noticeScroll(pane: Pane): void {
  const view = viewOf(pane);
  const { scroller } = view;
  if (noticeResize(pane)) return;
  const moved = scroller.scrollTop - view.selfScrollTop;
  if (Math.abs(moved) < SLACK_PX) return;
  view.selfScrollTop = scroller.scrollTop;

  const pulledByTheEnd = moved < 0 && distanceToEnd(scroller) <= SLACK_PX;
  if (pulledByTheEnd) return;
  if (view.turnFold) view.turnFold.answerTop -= moved;
  // While text streams, a slow scroll upwards would be pulled back to the end before it got far enough from it.
  const leaving = moved < 0 && isAnswering(pane.shownChatId);
  stopGlide(view);
  setFollowing(view, atBottom(scroller) && !leaving);
  releaseSteerHold(view);
  loadOlderAtTop(pane);
}

/** A pane of another size wraps its text anew and moves without the reader's doing. */
function noticeResize(pane: Pane): boolean {
  const view = viewOf(pane);
  const size = `${view.scroller.clientWidth}x${view.scroller.clientHeight}`;
  if (size === view.scrollSize) return false;
  view.scrollSize = size;
  view.selfScrollTop = view.scroller.scrollTop;
  fitQuestionPreviews([view.column], view.scroller.clientHeight);
  if (view.following) pinChatToBottom(view);
  // If all of the conversation is in view, the user can't scroll up to have earlier messages loaded.
  if (endOf(view.scroller) === 0) loadOlderAtTop(pane);
  return true;
}
