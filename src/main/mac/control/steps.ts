/** One step on the Mac as the backend takes it, made from whatever a page or an agent has sent. */
import type { Point, Rect } from "../../../common/contract/records/geometry.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";

const LIST_MS = 12_000;
/** The backend gives an app 8 s to start. */
const OPEN_MS = 12_000;
const STEP_MS = 6000;

export interface StepFacts {
  timeoutMs: number;
  /** The step changes something, so the user sees the bar with Stop. */
  acts?: true;
  /** The backend may move the mouse for it. */
  moves?: true;
  /** The pairs of numbers that name a place on the screen. */
  spots?: readonly (readonly [x: string, y: string])[];
  needsSpot?: true;
}

const STEPS: Readonly<Record<string, StepFacts>> = {
  list: { timeoutMs: LIST_MS },
  read: { timeoutMs: LIST_MS },
  open: { timeoutMs: OPEN_MS, acts: true },
  press: { timeoutMs: STEP_MS, acts: true, moves: true },
  click: { timeoutMs: STEP_MS, acts: true, moves: true, spots: [["x", "y"]], needsSpot: true },
  menu: { timeoutMs: STEP_MS, acts: true, moves: true, spots: [["x", "y"]] },
  drag: {
    timeoutMs: STEP_MS,
    acts: true,
    moves: true,
    spots: [
      ["x", "y"],
      ["x2", "y2"],
    ],
  },
  type: { timeoutMs: STEP_MS, acts: true },
  key: { timeoutMs: STEP_MS, acts: true },
  scroll: { timeoutMs: STEP_MS, acts: true },
};

const PASSED_ON = ["n", "to", "list", "where", "app", "url", "text", "keys", "direction", "count"];

/** Undefined for a step that there isn't. */
export function factsOf(step: unknown): StepFacts | undefined {
  return typeof step === "string" && Object.hasOwn(STEPS, step) ? STEPS[step] : undefined;
}

/** A text says what is wrong with the spot. `displays` is empty where they aren't known. */
export function bodyOf(facts: StepFacts, given: Fields, displays: readonly Rect[]): Fields | string {
  const body: Record<string, unknown> = { step: given.step };
  for (const key of PASSED_ON) if (isGiven(given[key])) body[key] = given[key];
  for (const [xName, yName] of facts.spots ?? []) {
    const [x, y] = [given[xName], given[yName]];
    // A menu and a drag can name their items by number.
    if (!isGiven(x) && !facts.needsSpot) continue;
    if (!isNumber(x) || !isNumber(y)) return "Give the spot as two numbers.";
    if (displays.length > 0 && !displays.some((display) => holds(display, { x, y })))
      return "That spot is off the screen. Look again.";
    Object.assign(body, { [xName]: x, [yName]: y });
  }
  return body;
}

/** A key step that is nothing but Esc. */
export function isEscape(keys: unknown): boolean {
  return typeof keys === "string" && /^\s*esc(ape)?\s*$/i.test(keys);
}

export function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null && value !== "";
}

export function holds({ x, y, width, height }: Rect, spot: Point): boolean {
  return spot.x >= x && spot.x < x + width && spot.y >= y && spot.y < y + height;
}

function isNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}
