/** The pill's waveform: it grows with the voice, and always ripples a little, so that it never looks frozen. */
import { h } from "../../design/elements.ts";

const BARS = 10;
const AT_REST = 0.16;
const LOWEST = 0.12;
/** The motion was tuned for a display of sixty frames a second. */
const STEP_MS = 1000 / 60;
/** Every frame of a panel is copied to the screen by the main process, so the bars move in steps. */
const FRAME_MS = 3 * STEP_MS;

export interface Wave {
  element: HTMLElement;
  /** How loud the microphone is, from 0 to 1. */
  hear(level: number): void;
  /** While it isn't live, the bars settle into a row of dots. */
  setLive(isLive: boolean): void;
}

/** `glow` is told how much the voice warms the pill's outline. */
export function buildWave(glow: (strength: number) => void): Wave {
  const bars = Array.from({ length: BARS }, () => h("i"));
  const element = h("span", { class: "pill__wave", "aria-hidden": "true" }, ...bars);
  const heights = new Float32Array(BARS).fill(AT_REST);
  let target = 0;
  let warmth = 0;
  let isLive = false;
  let drawnAt = 0;
  let isRunning = false;

  function frame(): void {
    const now = performance.now();
    const steps = Math.min((now - drawnAt) / STEP_MS, 6);
    drawnAt = now;
    if (isLive) target = Math.max(0, target - 0.014 * steps);
    const loud = isLive ? Math.min(1, 1.5 * target) : 0;
    let isMoving = isLive;
    for (const [index, bar] of bars.entries()) {
      const goal = isLive ? barGoal(index, now / 1000, loud) : AT_REST;
      const difference = goal - heights[index]!;
      // It rises at once and falls slowly.
      heights[index]! += difference * follow(difference > 0 ? 0.6 : 0.24, steps);
      isMoving ||= Math.abs(difference) > 0.005;
      bar.style.transform = `scaleY(${heights[index]!.toFixed(3)})`;
    }
    element.style.opacity = isLive ? (0.4 + 0.6 * loud).toFixed(2) : "1";
    warmth += (loud - warmth) * follow(0.1, steps);
    glow(warmth);
    isRunning = isMoving || warmth > 0.005;
    if (isRunning) setTimeout(frame, FRAME_MS);
  }

  return {
    element,
    hear(level) {
      target = Math.min(1, Math.max(0, level));
    },
    setLive(now) {
      if (now && !isLive) target = 0;
      isLive = now;
      if (isRunning) return;
      isRunning = true;
      frame();
    },
  };
}

/** Highest in the middle. */
function barGoal(index: number, seconds: number, loud: number): number {
  const weight = Math.max(0.15, 1 - (4.5 - index) ** 2 / 48);
  const motion = 0.8 + 0.35 * Math.sin(4.5 * seconds + 0.7 * index);
  return Math.min(1, Math.max(LOWEST, weight * motion * (0.15 + 0.85 * loud)));
}

/** How much of a distance several steps cover, if each covers the same share of what is left. */
function follow(share: number, steps: number): number {
  return 1 - (1 - share) ** steps;
}
