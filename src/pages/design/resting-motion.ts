/**
 * While any animation runs, the browser makes 60 frames a second: a fifth of a core for as long as an agent waits. So
 * when nothing has happened for a while, pulses and blinks end their round and stand still, and so does the caret. The
 * user's next move or the next news sets them going again.
 */
import { after } from "./motion.ts";

const REST_AFTER_MS = 8000;
const WAKE_EVENT = "tamsel:wake-motion";
/**
 * Signs of progress go on, since one that stood still would say that the work hangs. Work of hours needs another sign.
 */
const NEVER_RESTING = ["t-spin", "t-spin-ring", "t-indet", "t-indet-fade", "t-sheen"];

/** For what no style sheet moves, and for readings that may come less often meanwhile. */
export const motionRest = { isResting: false, listeners: new Set<() => void>() };

/** Makes a poll slower: while the page rests, only one in so many ticks is taken. */
export function slowerAtRest(ticks: number, read: () => unknown): () => void {
  let passed = 0;
  return () => {
    if (motionRest.isResting && ++passed < ticks) return;
    passed = 0;
    read();
  };
}

/** For news that reaches the page without the user doing anything, such as an agent's next word. */
export function wakeMotion(): void {
  window.dispatchEvent(new Event(WAKE_EVENT));
}

export function restMotionWhenQuiet(page: Window): void {
  const paused = new Set<Animation>();
  let caretOwner: HTMLElement | undefined;
  let timer = after(REST_AFTER_MS, rest);

  for (const type of ["pointermove", "pointerdown", "keydown", "input", "wheel", "focus", WAKE_EVENT])
    page.addEventListener(type, wake, { capture: true, passive: true });

  // Between two rounds an animation has its plain look.
  page.addEventListener("animationiteration", ({ target, animationName }) => {
    if (!motionRest.isResting || NEVER_RESTING.includes(animationName) || !(target instanceof Element))
      return;
    // The subtree takes in the element's own ::before and ::after.
    for (const animation of target.getAnimations({ subtree: true })) {
      if (!(animation instanceof CSSAnimation) || animation.animationName !== animationName) continue;
      if (animation.playState !== "running") continue;
      animation.pause();
      paused.add(animation);
    }
  });

  function rest(): void {
    setResting(true);
    caretOwner = page.document.querySelector<HTMLElement>("input:focus, textarea:focus") ?? undefined;
    caretOwner?.style.setProperty("caret-animation", "manual");
  }

  function wake(): void {
    page.clearTimeout(timer);
    timer = after(REST_AFTER_MS, rest);
    if (!motionRest.isResting) return;
    setResting(false);
    caretOwner?.style.removeProperty("caret-animation");
    // An animation whose style has gone meanwhile is no longer paused, and playing it would bring it back.
    for (const animation of paused) if (animation.playState === "paused") animation.play();
    paused.clear();
  }
}

export function setResting(isResting: boolean): void {
  if (motionRest.isResting === isResting) return;
  motionRest.isResting = isResting;
  for (const listener of motionRest.listeners) listener();
}
