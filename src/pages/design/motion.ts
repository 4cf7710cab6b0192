/**
 * Timers that follow `data-motion` on the root. The style sheets follow it too, so timers and animations stay
 * in step.
 */

export const motionScale = (): number => (document.documentElement.dataset.motion === "slow" ? 5 : 1);

export const reducedMotion = (): boolean =>
  document.documentElement.dataset.motion === "reduced" ||
  matchMedia("(prefers-reduced-motion: reduce)").matches;

/** A timer that slow motion stretches. */
export const after = (ms: number, run: () => void): number => window.setTimeout(run, ms * motionScale());

export const wait = (ms: number): Promise<void> => new Promise((resolve) => after(ms, resolve));

export const secondly = new Set<() => unknown>();
let second = 0;

/**
 * Calls a function once a second, until it is called with `goesOn` false. All functions share one timer, so
 * that the browser draws one frame for all of them.
 */
export function everySecond(run: () => unknown, goesOn: boolean): void {
  if (goesOn) secondly.add(run);
  else secondly.delete(run);
  if (secondly.size === 0) {
    clearInterval(second);
    second = 0;
  } else
    second ||= window.setInterval(() => {
      for (const each of secondly) each();
    }, 1000);
}

/** Plays again the animation that a class starts. */
export function restart(element: Element, cls: string): void {
  element.classList.remove(cls);
  settle(element);
  element.classList.add(cls);
}

/** Makes the browser take note of how the element looks now, so that the next change starts from there. */
export function settle(element: Element): void {
  element.getBoundingClientRect();
}

/** Runs on the frame after each change of size: inside the notice itself, a write could change the size again. */
export function afterResize(element: Element, run: () => void): void {
  new ResizeObserver(() => requestAnimationFrame(run)).observe(element);
}
