/** The arrivals and exits of the column and its halves. Only position and opacity move, so no text is laid out anew. */
import { motionScale, reducedMotion } from "../../../../design/motion.ts";

export const ENTER_EASE = "cubic-bezier(0.22, 1, 0.36, 1)";
const ENTER = { ms: 320, easing: ENTER_EASE };
const LEAVE = { ms: 200, easing: "cubic-bezier(0.55, 0, 1, 0.45)" };
/** An arrival from part of the way is shorter, but not by more than this allows. */
const LEAST_SHARE = 0.35;
/** A window that has stopped drawing never finishes an animation. */
const LANDING_MS = 80;

/** How an element looks when it is this far away: from 0, in its place, to 1, gone. */
export type Away = (share: number) => Keyframe;

export const toTheRight: Away = (share) => ({ transform: `translateX(${share * 100}%)` });
export const downwards: Away = (share) => ({ transform: `translateY(${share * 100}%)` });
export const fading: Away = (share) => ({ opacity: 1 - share });

/** An element that comes and goes. While it leaves it wears `is-leaving`, and can be asked back from where it is. */
export class Presence {
  readonly element: HTMLElement;
  readonly #away: Away;
  readonly #landed: () => void;
  #isShown = false;
  #run: { animation: Animation; from: number; to: number; stop(): void } | null = null;

  constructor(element: HTMLElement, away: Away, landed: () => void) {
    this.element = element;
    this.#away = away;
    this.#landed = landed;
  }

  get isShown(): boolean {
    return this.#isShown;
  }

  get isMoving(): boolean {
    return this.#run !== null;
  }

  show(isShown: boolean, mayMove: boolean): void {
    if (isShown === this.#isShown) return;
    const from = this.#shareAway();
    const to = isShown ? 0 : 1;
    this.#isShown = isShown;
    this.#run?.stop();
    if (!mayMove || reducedMotion()) {
      this.#rest();
      return;
    }

    const { ms, easing } = isShown ? ENTER : LEAVE;
    this.element.hidden = false;
    this.#markLeaving(!isShown);
    const timing = { ms: isShown ? ms * Math.max(LEAST_SHARE, from) : ms, easing };
    const run = play(this.element, [this.#away(from), this.#away(to)], timing, () => {
      this.#rest();
      this.#landed();
    });
    this.#run = { ...run, from, to };
  }

  #shareAway(): number {
    if (!this.#run) return this.#isShown ? 0 : 1;
    const { animation, from, to } = this.#run;
    return from + (to - from) * (animation.effect?.getComputedTiming().progress ?? 1);
  }

  #rest(): void {
    this.#run = null;
    this.#markLeaving(false);
    this.element.hidden = !this.#isShown;
  }

  #markLeaving(isLeaving: boolean): void {
    this.element.classList.toggle("is-leaving", isLeaving);
    this.element.inert = isLeaving;
  }
}

/** `landed` runs once, unless the run is stopped first. */
export function play(
  element: HTMLElement,
  frames: Keyframe[],
  { ms, easing }: typeof ENTER,
  landed: () => void,
) {
  const duration = ms * motionScale();
  const animation = element.animate(frames, { duration, easing, fill: "forwards" });
  const timer = setTimeout(land, duration + LANDING_MS);
  animation.onfinish = land;

  function stop(): void {
    clearTimeout(timer);
    animation.onfinish = null;
    animation.cancel();
  }

  function land(): void {
    stop();
    landed();
  }

  return { animation, stop };
}
