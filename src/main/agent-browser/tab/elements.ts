/** From a ref or a selector to a point that a click would reach. */
import { setTimeout as sleep } from "node:timers/promises";
import type { Point } from "../../../common/contract/records/geometry.ts";
import { type Fields, textOf } from "../../../common/rules/loose-json.ts";
import { clip, quoted } from "../outline/clip.ts";
import { targetWords } from "../request.ts";
import { type PageElement, StepError, type TabSession } from "./tab-session.ts";

const RETRY_MS = 3000;
const PAUSE_MS = 100;
/** A cover that moves away has done so by then. A banner stays. */
const COVERED_MS = 500;
const GONE_NODE =
  /No node with given id|Could not find node|Node with given id does not belong|No node found/i;

/** An element that a step acts on, and how the agent calls it. */
export interface Target extends PageElement {
  ref: string;
  node: number;
  /** Its frame's id, when that is of another site. */
  frame: string;
}

/** The middle of an element, in the page's pixels. */
export interface TargetPoint extends Point {
  element: Target;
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

/** Waits for a selector's element to show up, as an element is waited for that is disabled or covered. */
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
    const { object } = await tab.send("DOM.resolveNode", { backendNodeId: node }, session);
    return { ref, node, frame, session, objectId: object.objectId };
  } catch (error) {
    if (error instanceof StepError || !(session || isGone(error))) throw error;
    throw goneError(ref);
  }
}

/** Scrolls the element into view, and waits for a moment while it can't be clicked. */
export async function pointOf(tab: TabSession, ref: string): Promise<TargetPoint> {
  const element = await elementOf(tab, ref);
  const startedAt = Date.now();
  let problem = "";
  for (; Date.now() - startedAt < RETRY_MS; await sleep(PAUSE_MS)) {
    const found = await tryPoint(tab, element);
    if (typeof found !== "string") return { ...found, element };
    const isFixed = found === problem && found.startsWith("covered") && Date.now() - startedAt > COVERED_MS;
    problem = found;
    if (isFixed) break;
  }
  throw new StepError(`${ref} ${problem ? `is ${problem}` : "could not be reached"}`);
}

/** A text says what the element is instead of being within reach. */
async function tryPoint(tab: TabSession, element: Target): Promise<Point | string> {
  const { ref, node, frame, session } = element;
  const state = await tab.callOn(element, "stateOf");
  if (state === "gone") throw goneError(ref);
  if (state === "disabled") return "disabled";
  try {
    if (frame) {
      const owner = await tab.send("DOM.getFrameOwner", { frameId: frame });
      await tab.send("DOM.scrollIntoViewIfNeeded", { backendNodeId: owner.backendNodeId });
    }
    await tab.send("DOM.scrollIntoViewIfNeeded", { backendNodeId: node }, session);
  } catch (error) {
    if (isGone(error)) throw goneError(ref);
    if (error instanceof StepError) throw error;
  }

  const point = middleOf(
    await tab.send("DOM.getContentQuads", { backendNodeId: node }, session).catch(() => ({ quads: [] })),
  );
  if (!point) return "not visible";
  if (state === "framed") {
    // The page's own hit test would answer with the frame's element.
    const cover: string | null = await tab.callOn(element, "coverInFrame");
    if (cover !== null)
      return cover ? `covered by ${clip(cover, 80)}` : "outside the visible part of its frame";
    const offset = frame ? await offsetOf(tab, frame) : { x: 0, y: 0 };
    return { x: point.x + offset.x, y: point.y + offset.y };
  }

  const place = { x: Math.round(point.x), y: Math.round(point.y), includeUserAgentShadowDOM: true };
  const hit = await tab.send("DOM.getNodeForLocation", place).catch(() => null);
  if (!hit) return "outside the visible page";
  if (hit.backendNodeId === node) return point;
  const cover = await tab.send("DOM.resolveNode", { backendNodeId: hit.backendNodeId }).catch(() => null);
  if (!cover) return point;
  const { objectId } = cover.object;
  if (await tab.callOn(element, "takesClickOf", { objectId }).catch(() => true)) return point;
  const what = await tab.callOn({ objectId, session: "" }, "describe").catch(() => "another element");
  return `covered by ${clip(what, 80)}`;
}

function middleOf({ quads }: { quads: number[][] }): Point | null {
  const quad = quads.find(
    ([x1 = 0, y1 = 0, , , x3 = 0, y3 = 0]) => Math.abs(x3 - x1) > 0.5 || Math.abs(y3 - y1) > 0.5,
  );
  if (!quad) return null;
  const mean = (first: number) => (quad[first]! + quad[first + 2]! + quad[first + 4]! + quad[first + 6]!) / 4;
  return { x: mean(0), y: mean(1) };
}

async function offsetOf(tab: TabSession, frameId: string): Promise<Point> {
  const { backendNodeId } = await tab.send("DOM.getFrameOwner", { frameId });
  const { model } = await tab.send("DOM.getBoxModel", { backendNodeId });
  return { x: model.content[0], y: model.content[1] };
}

const isGone = (error: unknown) => GONE_NODE.test((error as Error).message);
const goneError = (ref: string) =>
  new StepError(`element ${ref} is no longer on the page; read the page again for fresh refs`);
