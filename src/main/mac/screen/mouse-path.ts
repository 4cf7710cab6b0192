/** What the user showed with the mouse: the way it went, and what they circled. All in screen points. */
import type { Point, Rect } from "../../../common/contract/records/geometry.ts";

export interface PathPoint extends Point {
  /** When the mouse was there. */
  t: number;
}

/** How near a circle's end comes to its start. */
const CLOSE_PT = 40;
const MIN_PATH_PT = 150;
const MIN_SIDE_PT = 30;

/** The newest circle, and of those that end there the shortest. A stroke to and fro is none. */
export function findLoop(path: readonly Point[]): Rect | null {
  for (let end = path.length - 1; end >= 2; end--) {
    let length = 0;
    for (let start = end - 1; start >= 0; start--) {
      length += distance(path[start]!, path[start + 1]!);
      if (length < MIN_PATH_PT || distance(path[start]!, path[end]!) > CLOSE_PT) continue;
      const box = boxOf(path.slice(start, end + 1));
      if (box.width >= MIN_SIDE_PT && box.height >= MIN_SIDE_PT) return box;
    }
  }
  return null;
}

/** The part of the display around a circle. */
export function cropBox(loop: Rect, display: Rect): Rect {
  const across = side(loop.x, loop.width, { from: display.x, size: display.width, least: 240 });
  const down = side(loop.y, loop.height, { from: display.y, size: display.height, least: 160 });
  return { x: across.at, y: down.at, width: across.size, height: down.size };
}

function side(at: number, size: number, room: { from: number; size: number; least: number }) {
  const margin = Math.max(40, size / 4);
  const wanted = Math.min(Math.max(size + 2 * margin, room.least), room.size);
  const centred = at + size / 2 - wanted / 2;
  const inside = Math.min(Math.max(centred, room.from), room.from + room.size - wanted);
  return { at: Math.round(inside), size: Math.round(wanted) };
}

function boxOf(points: readonly Point[]): Rect {
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

function distance(one: Point, other: Point): number {
  return Math.hypot(one.x - other.x, one.y - other.y);
}
