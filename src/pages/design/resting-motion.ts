/**
 * While any animation runs, the browser makes 60 frames a second: a fifth of a core for as long as an agent
 * works. So when nothing has happened for a while, pulses and blinks end their round and stand still, and so
 * does the caret. The signs that an agent is working move on once a second. The user's next move or the next
 * news sets everything going again.
 */
import { after, everySecond } from "./motion.ts";

/** The name of an animation that no style sheet has. */
export const ORBIT = "orbit";

const REST_AFTER_MS = 8000;
const WAKE_EVENT = "tamsel:wake-motion";
/** Signs of progress go on, since one that stood still would say that the work hangs. */
const NEVER_RESTING = ["t-spin", "t-spin-ring", "t-indet", "t-indet-fade", "t-sheen"];
/**
 * Signs of work that may be shown for hours: a tab's loader, the mark of the working line, and a plan's
 * wheel.
 */
const STEPPING = [ORBIT, "agent-working-pulse", "agent-plan-turn"];
/**
 * How much slower these move while the page rests. A loader's light then moves on by one dot a second. At its
 * own speed it would jump across.
 */
const SLOWER = 12;

/** Whether the page rests. Code that polls may do so less often in that time. */
export const motionRest = { isResting: false };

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

  // An animation is paused between two rounds, when the element has its plain look.
  page.addEventListener("animationiteration", ({ target, animationName }) => {
    const goesOn = [...NEVER_RESTING, ...STEPPING].includes(animationName);
    if (!motionRest.isResting || goesOn || !(target instanceof Element)) return;
    // The subtree takes in the element's own ::before and ::after.
    for (const animation of target.getAnimations({ subtree: true })) {
      if (!(animation instanceof CSSAnimation) || animation.animationName !== animationName) continue;
      if (animation.playState !== "running") continue;
      animation.pause();
      paused.add(animation);
    }
  });

  const signsOfWork = () => page.document.getAnimations().filter((one) => STEPPING.includes(nameOf(one)));

  /** All loaders follow the page's clock, so that those of all tabs stay in step. */
  function step(): void {
    for (const animation of signsOfWork()) {
      animation.pause();
      animation.currentTime = Number(page.document.timeline.currentTime) / SLOWER;
    }
  }

  function rest(): void {
    motionRest.isResting = true;
    everySecond(step, signsOfWork().length > 0);
    caretOwner = page.document.querySelector<HTMLElement>("input:focus, textarea:focus") ?? undefined;
    caretOwner?.style.setProperty("caret-animation", "manual");
  }

  function wake(): void {
    page.clearTimeout(timer);
    timer = after(REST_AFTER_MS, rest);
    if (!motionRest.isResting) return;
    motionRest.isResting = false;
    everySecond(step, false);
    for (const animation of signsOfWork()) animation.startTime = 0;
    caretOwner?.style.removeProperty("caret-animation");
    // An animation that lost its style rule in the meantime is no longer paused, and playing it would bring
    // it back.
    for (const animation of paused) if (animation.playState === "paused") animation.play();
    paused.clear();
  }
}

function nameOf(animation: Animation): string {
  return animation instanceof CSSAnimation ? animation.animationName : animation.id;
}
