/** Closes a card after some time, which stands still while the pointer is on the card. */
import { restart } from "../../design/motion.ts";

export interface Countdown {
  start(ms: number): void;
  /** Closes the card soon, even under the pointer, since it has done its work. */
  finish(ms: number): void;
  stop(): void;
}

/** The element draws its life as a line while it has the class "is-counting". */
export function createCountdown(element: HTMLElement, ended: () => void): Countdown {
  let timer: number | undefined;
  let endsAt = 0;
  /** What is left while the pointer is on the card. */
  let heldMs = 0;
  let isFinished = false;

  function run(ms: number): void {
    clearTimeout(timer);
    endsAt = performance.now() + ms;
    heldMs = 0;
    timer = window.setTimeout(() => {
      timer = undefined;
      ended();
    }, ms);
  }

  function hold(): void {
    if (timer === undefined || isFinished) return;
    clearTimeout(timer);
    timer = undefined;
    heldMs = Math.max(1, endsAt - performance.now());
  }

  element.addEventListener("mouseenter", hold);
  element.addEventListener("mouseleave", () => heldMs > 0 && run(heldMs));

  return {
    start(ms) {
      element.style.setProperty("--life", `${ms}ms`);
      restart(element, "is-counting");
      isFinished = false;
      run(ms);
      if (element.matches(":hover")) hold();
    },
    finish(ms) {
      element.classList.remove("is-counting");
      isFinished = true;
      run(ms);
    },
    stop() {
      clearTimeout(timer);
      timer = undefined;
      heldMs = 0;
      element.classList.remove("is-counting");
    },
  };
}
