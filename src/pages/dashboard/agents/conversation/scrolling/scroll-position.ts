/** Tells where a conversation's view is, and moves it. */
import { reducedMotion } from "../../../../design/motion.ts";
import type { PaneView } from "../pane-view.ts";

const BACK_AT_BOTTOM_PX = 8;

/** A conversation that overflows by no more than this has no end to be away from. */
const FITS_PX = 40;

/** How far under the top edge a jump puts its question. */
const JUMP_OFFSET = 16;

export function endOf(scroller: HTMLElement): number {
  return Math.max(0, scroller.scrollHeight - scroller.clientHeight);
}

export function distanceToEnd(scroller: HTMLElement): number {
  return endOf(scroller) - scroller.scrollTop;
}

export function atBottom(scroller: HTMLElement): boolean {
  return distanceToEnd(scroller) <= BACK_AT_BOTTOM_PX;
}

export function fitsView(scroller: HTMLElement): boolean {
  return endOf(scroller) <= FITS_PX;
}

export function setFollowing(view: PaneView, on: boolean): void {
  view.following = on;
  view.scroller.classList.toggle("is-following", on);
  view.jumpButton.hidden = on || fitsView(view.scroller);
}

/** A glide finds the end by itself, and a hold keeps the view where it is. */
export function pinChatToBottom(view: PaneView): void {
  if (!view.glide) moveView(view, view.hold?.top ?? view.scroller.scrollHeight);
}

export function moveView(view: PaneView, top: number): void {
  const { scroller } = view;
  // Setting the position it already has would still cut a smooth scroll of the reader's short.
  if (Math.abs(Math.min(top, endOf(scroller)) - scroller.scrollTop) >= 0.5) scroller.scrollTop = top;
  view.selfScrollTop = scroller.scrollTop;
  view.scrollHeight = scroller.scrollHeight;
}

/** Scrolls so that a row is at `top` on screen. */
export function holdRowAt(view: PaneView, row: Element, top: number): void {
  const moved = row.getBoundingClientRect().top - top;
  moveView(view, view.scroller.scrollTop + moved);
}

/** The user asked for it, so it counts as their own scroll. */
export function jumpToQuestion(view: PaneView, row: Element): void {
  const { scroller } = view;
  const by = row.getBoundingClientRect().top - scroller.getBoundingClientRect().top - JUMP_OFFSET;
  // Turns that are yet to be drawn would move the goal while the view is on its way.
  const atOnce = reducedMotion() || view.turnDom.some(({ due }) => due);
  if (by < distanceToEnd(scroller)) setFollowing(view, false);
  scroller.scrollBy({ top: by, behavior: atOnce ? "instant" : "smooth" });
}
