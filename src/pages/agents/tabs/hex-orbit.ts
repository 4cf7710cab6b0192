/** The loader of a working tab: a hexagon of dots, with two bright heads that travel round its rim. */
import { h } from "../../../design/elements.ts";
import { motionScale } from "../../../design/motion.ts";

/** Each dot's place on the rim, clockwise from the top left. The inner ones have none. */
const ROWS = [
  [0, 1, 2],
  [11, null, null, 3],
  [10, null, null, null, 4],
  [9, null, null, 5],
  [8, 7, 6],
];
const RIM_DOTS = 12;
const TRAIL_DOTS = 5;
const LAP_MS = 937.5;
const DIMMEST = 0.1;
const BRIGHTEST = 0.96;
const SECOND_HEAD = 0.74;
const GLOWS_FROM = 0.6;
const SAMPLES = 96;

/**
 * No script runs while it moves. All laps count from the start of the page, so the loaders of all tabs are in step.
 * It moves under reduced motion too, because a loader that stood still would say that the work hangs.
 */
export function startOrbit(box: HTMLElement, glows: boolean): void {
  stopOrbit(box);
  const duration = LAP_MS * motionScale();
  const curve = rimCurve();
  const bloom = curve.map(({ offset, opacity }) => ({
    offset,
    opacity: Math.max(0, (opacity - GLOWS_FROM) / (1 - GLOWS_FROM)),
  }));

  for (const places of ROWS) {
    const row = box.appendChild(h("span", { class: "agent-hex-row" }));
    for (const place of places) {
      const dot = row.appendChild(h("span", { class: "agent-hex-dot", "data-rim": place }));
      if (place === null) continue;
      const timing = { duration, iterations: Infinity, delay: (place / RIM_DOTS - 1) * duration };
      dot.animate(curve, timing).startTime = 0;
      if (glows) dot.animate(bloom, { ...timing, pseudoElement: "::after" }).startTime = 0;
    }
  }
}

export function stopOrbit(box: HTMLElement): void {
  if (!box.firstChild) return;
  for (const animation of box.getAnimations({ subtree: true })) animation.cancel();
  box.replaceChildren();
}

/** One dot's brightness over a lap. The two keys just before a head arrives keep the arrival a step. */
function rimCurve(): { offset: number; opacity: number }[] {
  const even = Array.from({ length: SAMPLES + 1 }, (_, at) => at / SAMPLES);
  return [...even, 0.49999, 0.99999]
    .sort((one, other) => one - other)
    .map((offset) => ({ offset, opacity: Math.max(trail(offset), SECOND_HEAD * trail(offset + 0.5)) }));
}

function trail(phase: number): number {
  const behind = Math.min(1, ((phase % 1) * RIM_DOTS) / TRAIL_DOTS);
  return BRIGHTEST - behind * behind * (3 - 2 * behind) * (BRIGHTEST - DIMMEST);
}
