/**
 * Where every box, arrow and label of a diagram stands. Ranks follow each other along the main axis, and the boxes of
 * one rank stand side by side on the cross axis.
 */
import type { Arrow, Direction } from "./diagram-spec.ts";
import { arrange, centreOf, forwardJoins, type Item, type Join } from "./ranks.ts";
import {
  type Anchor,
  type Box,
  type Extent,
  LABEL_SIZE,
  measure,
  type Point,
  type Size,
  textExtent,
} from "./sizes.ts";

export interface Label {
  at: Point;
  anchor: Anchor;
}

export interface Route {
  /** The arrow's index. */
  edge: number;
  points: Point[];
  label: Label | null;
  /** The arrow returns to its own box, or to an earlier one. */
  loop: boolean;
}

export interface Graph {
  direction: Direction;
  nodes: (Size & { id: string })[];
  edges: Pick<Arrow, "from" | "to" | "label">[];
}

export interface Layout {
  boxes: (Box & { id: string })[];
  routes: Route[];
}

const FLOW_SPACING = { crossGap: 44, rankGap: 56, labelPad: 18, loopReach: 22, loopSpread: 10 };
export const TABLE_SPACING = { crossGap: 64, rankGap: 72, labelPad: 40, loopReach: 40, loopSpread: 16 };

const LABEL_GAP = 76;
const LABEL_LINE = 15;

/** How far an arrow that closes a loop runs into the gap beside a rank, and beyond a rank that has none there. */
const TURN_SHARE = 0.38;
const TURN_OUTSIDE = 22;

type Edge = Join & { index: number; label: string };

/** A box on the two axes. */
interface Placed extends Item {
  near: number;
  far: number;
}

interface Plan {
  down: boolean;
  boxes: Placed[];
  /** Where each rank lies on the main axis, and the gap before it. */
  bands: { start: number; end: number; gap: number }[];
  point(main: number, cross: number): Point;
}

export function layoutFlow({ direction, nodes, edges }: Graph, spacing = FLOW_SPACING): Layout {
  const down = direction === "down";
  const indexOf = (id: string) => nodes.findIndex((node) => node.id === id);
  const all = edges.map(({ from, to, label }, index) => ({
    index,
    label,
    from: indexOf(from),
    to: indexOf(to),
  }));
  const forward = forwardJoins(nodes.length, all);
  const crossSizes = nodes.map(({ w, h }) => (down ? w : h));
  const depths = nodes.map(({ w, h }) => (down ? h : w));
  const { items, chains, crossEnd } = arrange(crossSizes, forward, spacing.crossGap);

  const bands: Plan["bands"] = [];
  const roomFor = (label: string) =>
    down ? LABEL_GAP : Math.max(80, 2 * (measure(label, LABEL_SIZE) + spacing.labelPad));
  for (let rank = 0; items.some((item) => item.rank === rank); rank++) {
    const labelled = forward.filter(({ to, label }) => label && items[to]!.rank === rank);
    const gap = Math.max(spacing.rankGap, ...labelled.map(({ label }) => roomFor(label)));
    const start = rank ? bands[rank - 1]!.end + gap : 0;
    bands.push({
      gap,
      start,
      end: start + Math.max(...depths.filter((_, box) => items[box]!.rank === rank)),
    });
  }
  const boxes = items.map((item, box) => {
    const { start, end } = bands[item.rank]!;
    const near = (start + end - depths[box]!) / 2;
    return { ...item, near, far: near + depths[box]! };
  });
  const plan: Plan = { down, boxes, bands, point: (main, cross) => (down ? [cross, main] : [main, cross]) };

  let lanes = 0;
  const loopRoute = (edge: Edge) =>
    edge.from === edge.to
      ? selfRoute(plan, edge, spacing)
      : returnRoute(plan, edge, crossEnd + 28 + 16 * lanes++);
  return {
    boxes: nodes.map(({ id, w, h }, box) => {
      const [x, y] = plan.point(boxes[box]!.near, boxes[box]!.start);
      return { id, x, y, w, h };
    }),
    routes: [
      ...forward.map((edge, index) => forwardRoute(plan, edge, chains[index]!)),
      ...all.filter((edge) => !forward.includes(edge)).map(loopRoute),
    ],
  };
}

/** Gives each line that meets one side of a box a place of its own there, in an order in which none cross. */
export function spreadLineEnds({ boxes, routes }: Layout, { direction, edges }: Graph): void {
  const cross = direction === "down" ? 0 : 1;
  const lines = routes.filter(({ loop }) => !loop);
  for (const { points } of lines) {
    if (points.length > 2) continue;
    const middle = midpoint(points[0]!, points[1]!);
    points.splice(1, 0, middle, [...middle]);
  }
  const sides = boxes.flatMap((box) =>
    (["from", "to"] as const).map((end) => ({
      room: (cross ? box.h : box.w) - 24,
      // Each line's points, from this side outwards.
      ends: lines
        .filter(({ edge }) => edges[edge]![end] === box.id)
        .map(({ points }) => (end === "from" ? points : points.toReversed()))
        .sort((one, other) => one[2]![cross] - other[2]![cross]),
    })),
  );
  for (const { room, ends } of sides) {
    const step = Math.min(30, room / (ends.length - 1));
    for (const [index, points] of ends.entries())
      for (const point of points.slice(0, 2)) point[cross] += (index - (ends.length - 1) / 2) * step;
  }
}

/** Moves a label that would lie over a box or an earlier label to the nearest free place. The others stay. */
export function separateLabels({ boxes, routes }: Layout, { edges }: Graph): void {
  const taken = boxes.map(({ x, y, w, h }): Extent => [x, y, x + w, y + h]);
  for (const { edge, label } of routes) {
    if (!label) continue;
    const extentAt = (at: Point) => textExtent(at, edges[edge]!.label, LABEL_SIZE, label.anchor);
    const [x, y] = label.at;
    for (let tried = 1; taken.some((other) => overlap(other, extentAt(label.at))); tried++)
      label.at = [x, y + Math.ceil(tried / 2) * (tried % 2 ? -LABEL_LINE : LABEL_LINE)];
    taken.push(extentAt(label.at));
  }
}

export function overlap(one: Extent, other: Extent): boolean {
  return one[0] < other[2] && other[0] < one[2] && one[1] < other[3] && other[1] < one[3];
}

export function midpoint(one: Point, other: Point): Point {
  return [(one[0] + other[0]) / 2, (one[1] + other[1]) / 2];
}

function forwardRoute({ down, boxes, bands, point }: Plan, edge: Edge, chain: Item[]): Route {
  const [source, target] = [boxes[edge.from]!, boxes[edge.to]!];
  const [leaves, enters] = [centreOf(source), centreOf(target)];
  const turns = chain.slice(1).flatMap((item, before) => {
    const { start, gap } = bands[item.rank]!;
    return [point(start - gap / 2, centreOf(chain[before]!)), point(start - gap / 2, centreOf(item))];
  });
  const points = cleanPoints([point(source.far, leaves), ...turns, point(target.near, enters)]);

  // Where arrows meet in one box, a label at its end could be any one's.
  const atTarget = target.up.length === 1 || source.down.length > 1;
  const label: Label = down
    ? { at: atTarget ? [enters + 8, target.near - 12] : [leaves + 8, source.far + 20], anchor: "start" }
    : {
        at: atTarget
          ? [target.near - 10, enters - 8]
          : [source.far + 10 + measure(edge.label, LABEL_SIZE), leaves - 8],
        anchor: "end",
      };
  return { edge: edge.index, points, label: edge.label ? label : null, loop: false };
}

function selfRoute(
  { down, boxes, point }: Plan,
  edge: Edge,
  { loopReach, loopSpread }: typeof FLOW_SPACING,
): Route {
  const { near, far, start, size } = boxes[edge.from]!;
  const middle = (near + far) / 2;
  const [side, outer] = [start + size, start + size + loopReach];
  const [before, after] = [middle - loopSpread, middle + loopSpread];
  const points = [point(before, side), point(before, outer), point(after, outer), point(after, side)];
  const label: Label = down
    ? { at: [outer + 8, middle + 4], anchor: "start" }
    : { at: [middle, outer + 14], anchor: "middle" };
  return { edge: edge.index, points, label: edge.label ? label : null, loop: true };
}

/** The way of an arrow that closes a loop: around the outside of everything, in a lane of its own. */
function returnRoute({ down, boxes, bands, point }: Plan, edge: Edge, lane: number): Route {
  const [source, target] = [boxes[edge.from]!, boxes[edge.to]!];
  const offCentre = (box: Placed) => centreOf(box) + Math.min(14, box.size / 4);
  const [after, before] = [bands[source.rank + 1], bands[target.rank]!];
  const turnOut = after ? bands[source.rank]!.end + TURN_SHARE * after.gap : source.far + TURN_OUTSIDE;
  const turnIn = target.rank ? before.start - (1 - TURN_SHARE) * before.gap : target.near - TURN_OUTSIDE;
  const points = cleanPoints([
    point(source.far, offCentre(source)),
    point(turnOut, offCentre(source)),
    point(turnOut, lane),
    point(turnIn, lane),
    point(turnIn, offCentre(target)),
    point(target.near, offCentre(target)),
  ]);
  const middle = (turnOut + turnIn) / 2;
  const label: Label = down
    ? { at: [lane + 8, middle + 4], anchor: "start" }
    : { at: [middle, lane + 16], anchor: "middle" };
  return { edge: edge.index, points, label: edge.label ? label : null, loop: true };
}

/** Keeps only a line's ends and corners. */
function cleanPoints(points: Point[]): Point[] {
  const level = (one: Point, other: Point, axis: number) => Math.abs(one[axis]! - other[axis]!) <= 0.5;
  const kept: Point[] = [];
  for (const point of points) {
    const last = kept.at(-1);
    if (!last || !level(last, point, 0) || !level(last, point, 1)) kept.push(point);
  }
  for (let at = kept.length - 2; at > 0; at--) {
    const [before, point, after] = [kept[at - 1]!, kept[at]!, kept[at + 1]!];
    if ([0, 1].some((axis) => level(before, point, axis) && level(point, after, axis))) kept.splice(at, 1);
  }
  return kept;
}
