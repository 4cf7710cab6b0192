/** From a ref or a selector to a point that a click would reach. */
import { setTimeout as sleep } from "node:timers/promises";
import type { Point } from "../../../common/contract/records/geometry.ts";
import { type Fields, textOf } from "../../../common/rules/loose-json.ts";
import { clip, quoted } from "../outline/clip.ts";
import { targetWords } from "../request.ts";
import { HELD, type PageElement, StepError, type TabSession } from "./tab-session.ts";

const RETRY_MS = 3000;
const PAUSE_MS = 100;
/** What still covers an element after this time stays, such as a banner. */
const COVERED_MS = 500;
/** What moves for longer, such as a button that pulses, is clicked as it moves. */
const MOVING_MS = 1500;
const GONE_NODE =
  /No node with given id|Could not find node|Node with given id does not belong|No node found/i;

/** An element that a step acts on, and how the agent calls it. */
export interface Target extends PageElement {
  ref: string;
  node: number;
  /** The id of its frame when that shows another site, else empty. */
  frame: string;
}

/** The middle of an element, in the page's pixels. */
export interface TargetPoint extends Point {
  element: Target;
  /** A checkbox or radio button under a drawn one. The mouse can't reach it, so a script has to click. */
  isDrawnBox?: boolean;
  /** A part of the same control lies over the element, such as a field's placeholder. */
  isUnderPart?: boolean;
}

type Reach = "mouse" | "click" | "keys";

/** What `placeOf` answers, see `pages/other-sites/agent-browser/pointing.ts`. */
type Place = Point & { isMoving: boolean; isUnderPart: boolean; origin: Point | null };
interface Obstacle {
  problem: "gone" | "disabled" | "not visible" | "covered";
  cover: string;
  isOverlay: boolean;
  isDrawnBox: boolean;
}

function parseRef(ref: string): { frame: number; node: number } {
  const found = /^(?:f(\d+))?e(\d+)$/.exec(ref.trim());
  if (!found) throw new StepError(`"${ref}" is not an element ref; use one like e12 from the page outline`);
  return { frame: Number(found[1] ?? 0), node: Number(found[2]) };
}

/** How many elements a selector means. */
export async function countMatches(tab: TabSession, step: Fields): Promise<number> {
  return (await match(tab, step, true)).count;
}

async function match(
  tab: TabSession,
  step: Fields,
  onlyCounts: boolean,
): Promise<{ count: number; objectId?: string }> {
  const { selector, name, action } = step;
  const found = await tab.findElement(textOf(selector), textOf(name), action === "upload", onlyCounts);
  if (!found) throw new StepError(`selector ${targetWords(step)} failed in the page`);
  if (found.objectId) return { count: 1, objectId: found.objectId };
  const [, outcome, detail = ""] = /^(\w+):(.*)$/s.exec(found.value ?? "") ?? [];
  if (outcome === "bad")
    throw new StepError(
      `${quoted(textOf(selector))} is not a CSS selector the page accepts (${clip(detail, 80)})`,
    );
  return { count: Number(detail) };
}

/** The ref of the element that a selector means. Waits for a moment until it shows up. */
export async function refOfSelector(tab: TabSession, step: Fields): Promise<string> {
  for (const startedAt = Date.now(); Date.now() - startedAt < RETRY_MS; await sleep(PAUSE_MS)) {
    const { count, objectId } = await match(tab, step, false);
    if (objectId) {
      const { node } = await tab.send("DOM.describeNode", { objectId });
      tab.send("Runtime.releaseObject", { objectId }).catch(() => {});
      return `e${node.backendNodeId}`;
    }
    if (count > 1) {
      const hint = textOf(step.name)
        ? "use the full name or a narrower selector"
        : "add a name or make the selector narrower";
      throw new StepError(`${targetWords(step)} matches ${count} visible elements; ${hint}`);
    }
  }
  throw new StepError(`nothing visible matches ${targetWords(step)} after 3 s; read the page or use find`);
}

export async function elementOf(tab: TabSession, ref: string): Promise<Target> {
  const { frame: number, node } = parseRef(ref);
  const [frame, { session }] = [...tab.frames].find(([, one]) => one.number === number) ?? [
    "",
    { session: "" },
  ];
  if (number > 0 && !frame)
    throw new StepError(`the frame of ${ref} is gone; read the page again for fresh refs`);
  try {
    const asked = { backendNodeId: node, objectGroup: HELD };
    const { object } = await tab.send("DOM.resolveNode", asked, session);
    return { ref, node, frame, session, objectId: object.objectId };
  } catch (error) {
    if (error instanceof StepError || !(session || isGone(error))) throw error;
    throw new GoneError(ref);
  }
}

/**
 * Scrolls the element into view, and waits for a moment while it can't be reached. Two covered elements count
 * as reached: for keys, a field under a part of its own, such as a slider under its handle; for a click, a
 * checkbox under a drawn one, since a script clicks that.
 */
export async function pointOf(
  tab: TabSession,
  ref: string,
  { misses = 0, reach = "mouse" }: { misses?: number; reach?: Reach } = {},
): Promise<TargetPoint> {
  const element = await elementOf(tab, ref);
  const startedAt = Date.now();
  let problem = "";
  /** Each failure scrolls the element to another place, where it may be free of what covered it. */
  let failures = 0;
  let last: Point | null = null;
  while (Date.now() - startedAt < RETRY_MS) {
    const found = await tryPoint(tab, element, misses + failures, reach);
    if (typeof found !== "string") {
      // The page around a frame may still scroll.
      const isMoving = found.isMoving || (element.frame && (last?.x !== found.x || last.y !== found.y));
      last = found;
      if (!isMoving || Date.now() - startedAt > MOVING_MS) return { ...found, element };
      continue;
    }
    const isFixed = found === problem && found.startsWith("covered") && Date.now() - startedAt > COVERED_MS;
    problem = found;
    failures++;
    if (isFixed) break;
    await sleep(PAUSE_MS);
  }
  throw new StepError(`${ref} ${problem ? `is ${problem}` : "could not be reached"}`);
}

/** The element's point, or a text that says why it can't be reached, such as "disabled". */
async function tryPoint(
  tab: TabSession,
  element: Target,
  misses: number,
  reach: Reach,
): Promise<(Omit<TargetPoint, "element"> & { isMoving: boolean }) | string> {
  const { ref, frame } = element;
  if (frame) {
    const { backendNodeId } = await tab.send("DOM.getFrameOwner", { frameId: frame });
    await tab.send("DOM.scrollIntoViewIfNeeded", { backendNodeId }).catch(() => {});
  }
  const found: Place | Obstacle = await tab.callOn(element, "placeOf", { value: misses });
  if ("problem" in found) {
    if (found.problem === "gone") throw new GoneError(ref);
    const { problem, isOverlay, isDrawnBox } = found;
    const isInReach =
      reach === "keys" ? problem === "covered" && !isOverlay : reach === "click" && isDrawnBox;
    if (isInReach) return { x: 0, y: 0, isMoving: false, isDrawnBox };
    if (problem !== "covered") return problem;
    return found.cover ? `covered by ${clip(found.cover, 80)}` : "outside the visible part of its frame";
  }
  if (!found.origin) return found;
  const corner = await cornerOfFrame(tab, element);
  const point = { x: found.x + corner.x - found.origin.x, y: found.y + corner.y - found.origin.y };
  const cover = await tab.run<string | null>("coverOfFrame", point.x, point.y);
  if (cover !== null) return cover ? `covered by ${clip(cover, 80)}` : "outside the visible page";
  return { ...found, ...point };
}

/** Where the document of the element's frame begins in the page's view. */
async function cornerOfFrame(tab: TabSession, { objectId, session, frame }: Target): Promise<Point> {
  const functionDeclaration = "function () { return this.ownerDocument.documentElement }";
  const { result } = await tab.send("Runtime.callFunctionOn", { objectId, functionDeclaration }, session);
  const { model } = await tab.send("DOM.getBoxModel", { objectId: result.objectId }, session);
  const [x, y] = model.border;
  if (!frame) return { x, y };
  const { backendNodeId } = await tab.send("DOM.getFrameOwner", { frameId: frame });
  const owner = await tab.send("DOM.getBoxModel", { backendNodeId });
  return { x: x + owner.model.content[0], y: y + owner.model.content[1] };
}

const isGone = (error: unknown) => GONE_NODE.test((error as Error).message);

/** The page has taken the element away, or put another in its place. */
export class GoneError extends StepError {
  constructor(ref: string) {
    super(`element ${ref} is no longer on the page; read the page again for fresh refs`);
  }
}
