/** The loader of a working tab: a hexagon of dots, with two bright heads that travel round its rim. */
import { h } from "../../../design/elements.ts";
import { motionScale } from "../../../design/motion.ts";
import { ORBIT } from "../../../design/resting-motion.ts";

const ROW_COUNTS = [3, 4, 5, 4, 3];
const PITCH_PX = 3;
const RIM_DOTS = 12;
const TRAIL_DOTS = 5;
const LAP_MS = 937.5;
const DIMMEST = 0.1;
const BRIGHTEST = 0.96;
const SECOND_HEAD = 0.74;
const GLOWS_FROM = 0.6;

/** Each dot's centre, counted from the hexagon's. */
const DOTS = ROW_COUNTS.flatMap((count, row) =>
  Array.from({ length: count }, (_, column) => ({
    x: (column - (count - 1) / 2) * PITCH_PX,
    y: (row - 2) * PITCH_PX,
    isOnRim: count === 3 || column === 0 || column === count - 1,
  })),
);

/**
 * One disc of light turns behind a mask of dots. An animation for each dot would be restyled and composed in every frame
 * that streamed words cause, which several working tabs make too slow.
 *
 * It moves under reduced motion too, since it shows live progress.
 */
export function startOrbit(box: HTMLElement, glows: boolean): void {
  stopOrbit(box);
  const inner = h("span", { class: "agent-hex-inner" });
  inner.style.maskImage = dotMask(false, "black 0.6px, transparent 1.4px");
  box.append(inner);
  addTurningLight(box, "black 0.6px, transparent 1.4px", (brightness) => brightness);
  if (glows)
    addTurningLight(
      box,
      "#0009, transparent 3px",
      (brightness) => (brightness - GLOWS_FROM) / (1 - GLOWS_FROM),
    );
}

export function stopOrbit(box: HTMLElement): void {
  if (!box.firstChild) return;
  for (const animation of box.getAnimations({ subtree: true })) animation.cancel();
  box.replaceChildren();
}

function addTurningLight(box: HTMLElement, dot: string, opacityOf: (brightness: number) => number): void {
  const rim = box.appendChild(h("span"));
  const light = rim.appendChild(h("span"));
  rim.style.maskImage = dotMask(true, dot);
  light.style.background = trails(opacityOf);
  // All laps count from the start of the page, so the loaders of all tabs are in step.
  const lap = { id: ORBIT, duration: LAP_MS * motionScale(), iterations: Infinity };
  light.animate({ rotate: ["0turn", "1turn"] }, lap).startTime = 0;
}

function dotMask(onRim: boolean, stops: string): string {
  return DOTS.filter(({ isOnRim }) => isOnRim === onRim)
    .map(({ x, y }) => `radial-gradient(circle at calc(50% + ${x}px) calc(50% + ${y}px), ${stops})`)
    .join();
}

/** Each half of the disc grows brighter clockwise, up to its head. */
function trails(opacityOf: (brightness: number) => number): string {
  const half = RIM_DOTS / 2;
  const stops = [SECOND_HEAD, 1].flatMap((strength, head) =>
    Array.from({ length: half + 1 }, (_, at) => {
      const behind = Math.min(1, (half - at) / TRAIL_DOTS);
      const brightness = BRIGHTEST - behind * behind * (3 - 2 * behind) * (BRIGHTEST - DIMMEST);
      const opacity = Math.max(0, opacityOf(Math.max(DIMMEST, strength * brightness)));
      return `color-mix(in srgb, currentColor ${opacity * 100}%, transparent) ${(head * half + at) / RIM_DOTS}turn`;
    }),
  );
  return `conic-gradient(${stops})`;
}
