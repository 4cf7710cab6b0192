/** What keeps a followed conversation from jumping when it gets shorter. */
import { motionScale, reducedMotion } from "../../../../design/motion.ts";
import { paneForChat, paneSlots } from "../../model/panes.ts";
import { EASE_OUT } from "../../turns/entrances.ts";
import type { PaneView } from "../pane-view.ts";
import { viewOf } from "../pane-view.ts";
import { stopGlide } from "./glide.ts";
import { pinChatToBottom } from "./scroll-position.ts";

/** A hold whose message never lands lets go by itself. */
const STEER_HOLD_MS = 4000;

const SHRINK_MS = 200;
const LEAST_SHRINK_PX = 2;

/** Keeps the view still from a stopped turn's closing line until the next message lands, over several draws. */
export function holdForSteer(chatId: string): void {
  const pane = paneForChat(chatId);
  if (pane?.shownChatId !== chatId || reducedMotion()) return;
  const view = viewOf(pane);
  if (view.hold || !view.following) return;

  stopGlide(view);
  const height = view.column.offsetHeight;
  const timer = window.setTimeout(() => releaseSteerHold(view), STEER_HOLD_MS);
  view.hold = { chatId, top: view.scroller.scrollTop, height, landed: false, timer };
  view.column.style.minHeight = `${height}px`;
  stopShrink(view);
}

export function holdForJobSend(chatId: string): void {
  holdForSteer(chatId);
  for (const { hold } of holdsOn(chatId)) hold.jobHandoff = true;
}

/** The next draw lets go, and glides to the message. */
export function steerLanded(chatId: string): void {
  for (const { hold } of holdsOn(chatId)) hold.landed = true;
}

export function releaseSteerHolds(chatId: string, { keepJobHandoff = false } = {}): void {
  for (const { view, hold } of holdsOn(chatId)) {
    if (!keepJobHandoff || !hold.jobHandoff || hold.landed) releaseSteerHold(view);
  }
}

export function releaseSteerHold(view: PaneView): void {
  if (!view.hold) return;
  const { height } = view.hold;
  dropHold(view);
  easeChatShrink(view, height);
  if (view.following) pinChatToBottom(view);
}

export function dropHold(view: PaneView): void {
  if (!view.hold) return;
  clearTimeout(view.hold.timer);
  view.hold = null;
  view.column.style.minHeight = "";
}

/** Animates the conversation from its earlier height down to its new one. A view that follows the end moves along. */
export function easeChatShrink(view: PaneView, from: number): void {
  stopShrink(view);
  const to = view.column.offsetHeight;
  if (!view.following || from - to < LEAST_SHRINK_PX || reducedMotion()) return;
  view.shrink = view.column.animate(
    { minHeight: [`${from}px`, `${to}px`] },
    { duration: SHRINK_MS * motionScale(), easing: EASE_OUT },
  );
}

export function stopShrink(view: PaneView): void {
  view.shrink?.cancel();
  view.shrink = null;
}

function holdsOn(chatId: string) {
  return paneSlots.panes
    .map(viewOf)
    .flatMap((view) => (view.hold?.chatId === chatId ? [{ view, hold: view.hold }] : []));
}
