/** An element's exit animation. The element counts as closed at once, and only stays visible for a moment. */
import { motionScale, reducedMotion } from "./motion.ts";

export interface LeaveOptions {
  /** "pop" for what grew out of an anchor, "fade" for a backdrop or a panel that holds its place. */
  kind?: "pop" | "fade";
  /** Hide the element in place of removing it. */
  hide?: boolean;
  /** Inner elements that pop out with it, such as a card inside its fading backdrop. */
  also?: Element | Element[] | null;
}

interface LeaveRun {
  hide: boolean;
  resolve(gone: boolean): void;
  unwind(): void;
}

const EXIT_MS = 120;
/**
 * When the animation should have ended this long ago, the exit ends without it: a window that has stopped
 * drawing never finishes an animation.
 */
const SAFETY_MS = 80;
const FADE = { opacity: [1, 0] };

const runs = new WeakMap<Element, LeaveRun>();

/** Resolves true once the element is gone, false when `stay` or a later `leave` took over. */
export function leave(element: HTMLElement | null | undefined, options: LeaveOptions = {}): Promise<boolean> {
  if (!element) return Promise.resolve(true);
  const { hide = false } = options;
  stay(element);
  if (element.isConnected && !(hide && element.hidden) && !reducedMotion()) return playExit(element, options);
  if (hide) element.hidden = true;
  else element.remove();
  return Promise.resolve(true);
}

/** Cancels a running exit, and says whether there was one. */
export function stay(element: HTMLElement): boolean {
  const run = runs.get(element);
  if (!run) return false;
  run.unwind();
  if (run.hide) element.hidden = false;
  run.resolve(false);
  return true;
}

export const isLeaving = (element: Element): boolean => runs.has(element);

function playExit(element: HTMLElement, options: LeaveOptions): Promise<boolean> {
  const { hide = false } = options;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const { display } = getComputedStyle(element);
  const duration = EXIT_MS * motionScale();
  const animations = animateOut(element, options, duration);
  const restores = [overrideStyle(element, "pointer-events", "none")];
  if (hide) {
    element.hidden = true;
    restores.push(overrideStyle(element, "display", display));
  } else {
    dropIds(element);
  }
  element.toggleAttribute("data-leaving", true);

  const unwind = () => {
    runs.delete(element);
    for (const animation of animations) animation.cancel();
    for (const restore of restores) restore();
    element.removeAttribute("data-leaving");
  };
  const run = { hide, resolve, unwind };
  const land = () => {
    if (runs.get(element) !== run) return;
    if (!hide) element.remove();
    unwind();
    resolve(true);
  };
  runs.set(element, run);
  animations[0]?.addEventListener("finish", land);
  setTimeout(land, duration + SAFETY_MS);
  return promise;
}

/** Animates by script and not by a class, so that it overrides whatever entrance the element's own rules give it. */
function animateOut(element: Element, { kind, also }: LeaveOptions, duration: number): Animation[] {
  const timing = { duration, easing: "cubic-bezier(0.55, 0, 1, 0.45)", fill: "forwards" } as const;
  const frames = kind === "fade" ? FADE : popFrom(getComputedStyle(element).transform);
  const inner = [also ?? []].flat();
  return [element.animate(frames, timing), ...inner.map((one) => one.animate(popFrom("none"), timing))];
}

function popFrom(resting: string): PropertyIndexedKeyframes {
  return { ...FADE, transform: [resting, resting === "none" ? "scale(0.98)" : `${resting} scale(0.98)`] };
}

/** Returns the function that restores the former value. */
function overrideStyle({ style }: HTMLElement, property: string, value: string): () => void {
  const before = style.getPropertyValue(property);
  const priority = style.getPropertyPriority(property);
  style.setProperty(property, value, "important");
  return () => style.setProperty(property, before, priority);
}

/**
 * Takes the ids off a leaving element, since the next opening may create the same ones again. Ids inside
 * drawings stay: gradients are found by them.
 */
function dropIds(element: Element): void {
  for (const one of [element, ...element.querySelectorAll("[id]:not(svg *)")]) one.removeAttribute("id");
}
