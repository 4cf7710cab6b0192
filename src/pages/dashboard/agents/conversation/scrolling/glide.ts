import { motionScale, reducedMotion } from "../../../../design/motion.ts";
import type { PaneView } from "../pane-view.ts";
import { distanceToEnd, endOf, moveView, pinChatToBottom } from "./scroll-position.ts";

const CHAT_GLIDE_MS = 563;
const CHAT_STEER_GLIDE_MS = 598;

/** The spring's rate times the glide's length in seconds. */
const CHAT_GLIDE_SETTLE = 7.5;
const SETTLED_PX_PER_S = 40;
const GIVE_UP_AFTER = 3;

/** The position `elapsed` milliseconds in, toward an end that may have moved; null once it has arrived. */
type Course = (elapsed: number, end: number) => number | null;

/** Takes the view to the end over a moment: by a spring, or `timed` to finish together with something else. */
export function glideChatToBottom(view: PaneView, { timed = false } = {}): void {
  const { scroller } = view;
  // Starting again from rest would stop the view for a frame.
  if (view.glide && !view.glide.timed && !timed) return;
  stopGlide(view);
  if (view.hold || reducedMotion() || distanceToEnd(scroller) <= 1) {
    pinChatToBottom(view);
    return;
  }

  moveView(view, Math.max(scroller.scrollTop, endOf(scroller) - scroller.clientHeight));
  const course = timed
    ? easeOut(scroller.scrollTop, CHAT_STEER_GLIDE_MS * motionScale())
    : spring(scroller.scrollTop, CHAT_GLIDE_MS * motionScale());
  let started: number | undefined;
  const step = () => {
    // The time handed to a frame's callback can run several frames ahead of the clock.
    const now = performance.now();
    started ??= now;
    const top = course(now - started, endOf(scroller));
    view.glide = top === null ? null : { frame: requestAnimationFrame(step), timed };
    if (top === null) pinChatToBottom(view);
    else moveView(view, top);
  };
  view.glide = { frame: requestAnimationFrame(step), timed };
}

export function stopGlide(view: PaneView): void {
  if (view.glide) cancelAnimationFrame(view.glide.frame);
  view.glide = null;
}

function easeOut(from: number, duration: number): Course {
  return (elapsed, end) => (elapsed < duration ? end - (end - from) * (1 - elapsed / duration) ** 3 : null);
}

/** Critically damped and in closed form, so a long frame can't upset it. It keeps its own unrounded position. */
function spring(from: number, duration: number): Course {
  const rate = CHAT_GLIDE_SETTLE / (duration / 1000);
  let top = from;
  let speed = 0;
  let last = 0;
  return (elapsed, end) => {
    const seconds = (elapsed - last) / 1000;
    const away = Math.min(top, end) - end;
    const pull = speed + rate * away;
    const decay = Math.exp(-rate * seconds);
    last = elapsed;
    top = end + (away + pull * seconds) * decay;
    speed = (speed - rate * pull * seconds) * decay;
    const settled = Math.abs(top - end) < 1 && Math.abs(speed) < SETTLED_PX_PER_S;
    return settled || elapsed > GIVE_UP_AFTER * duration ? null : top;
  };
}
