/**
 * Where the orb lies. A dragged orb's place is kept as shares of the free room, so that it fits a window of
 * any size.
 */
import type { Rect } from "../../../../common/contract/records/geometry.ts";

const ORB_SIZE = 40;
const ORB_EDGE = 8;
const TAKEN = ORB_SIZE + 2 * ORB_EDGE;

/** The chat's pane and what is in it, in pixels from its top left corner. */
export interface OrbArea {
  width: number;
  height: number;
  /** The lower edge of the tabs, which the orb leaves free. */
  top: number;
  /** The preview column beside it. Null when it is closed or covers the pane. */
  preview: { left: number; width: number } | null;
  /** Message boxes inside the pane, and what lies on them. */
  composers: Rect[];
  /** The buttons at the pane's right edge. */
  tools: Rect[];
  scrollBars: Rect[];
}

export interface OrbPosition {
  /** 0 is the left or the top of the free room, 1 the right or the bottom. */
  fx: number;
  fy: number;
  place: "chat" | "preview";
}

export interface OrbSpot {
  /** From the pane's top left corner to the ball's. */
  x: number;
  y: number;
  /** The nearer sides of the room. The pill grows away from them. */
  side: "left" | "right";
  edge: "top" | "bottom";
  maxWidth: number;
}

const share = (value: number) => Math.min(Math.max(value, 0), 1);
const freeHeight = ({ height, top }: OrbArea) => Math.max(height - top - TAKEN, 0);

/**
 * Where the orb lies until it is dragged: at the bottom right. A message box, tools or a scroll bar there
 * push it up or to the left.
 */
export function restingPosition(area: OrbArea): OrbPosition {
  const free = freeHeight(area);
  const left = area.width - ORB_EDGE - ORB_SIZE;
  const highest = area.top + ORB_EDGE;
  const above = area.composers
    .filter(({ x, y, width, height }) => {
      // Panes that stand above each other scroll, so their message boxes may be out of sight.
      const isInSight = height > 0 && y + height > area.top && y < area.height;
      return isInSight && x + width > left && x < area.width - ORB_EDGE;
    })
    .map((box) => box.y - ORB_EDGE - ORB_SIZE);
  const withRoom = above.filter((y) => y >= highest);
  const y = Math.min(highest + free, ...(withRoom.length > 0 ? withRoom : above.map(() => highest)));
  let x = left;
  for (const box of [...area.tools, ...area.scrollBars]) {
    const isInWay = box.x + box.width > left && box.y < y + ORB_SIZE && box.y + box.height > y;
    if (isInWay) x = Math.min(x, box.x - ORB_EDGE - ORB_SIZE);
  }
  return {
    fx: x === left ? 1 : share((x - ORB_EDGE) / (area.width - TAKEN)),
    fy: free === 0 ? 1 : share((y - area.top - ORB_EDGE) / free),
    place: "chat",
  };
}

export function spotOf(position: OrbPosition, area: OrbArea): OrbSpot {
  const isOverPreview = position.place === "preview" && area.preview !== null;
  const region = isOverPreview ? area.preview! : { left: 0, width: area.width };
  // The preview over which the ball lay is closed now, so it waits at the chat's right edge.
  const fx = position.place === "preview" && !isOverPreview ? 1 : position.fx;
  const x = region.left + ORB_EDGE + fx * Math.max(region.width - TAKEN, 0);
  const side = fx > 0.5 ? "right" : "left";
  const room = side === "right" ? x + ORB_SIZE - region.left : region.left + region.width - x;
  return {
    x,
    y: area.top + ORB_EDGE + position.fy * freeHeight(area),
    side,
    edge: position.fy > 0.5 ? "bottom" : "top",
    maxWidth: Math.max(room - ORB_EDGE, ORB_SIZE),
  };
}

/**
 * How far above the ball's lower end the pill has to begin, so that it leaves the message box beside the ball free.
 * 0 when it can lie beside the ball.
 */
export function pillOver(
  { x, y, side, edge }: Omit<OrbSpot, "maxWidth">,
  pillWidth: number,
  { composers }: OrbArea,
): number {
  if (pillWidth === 0 || edge === "top") return 0;
  const [from, to] = side === "right" ? [x - pillWidth, x] : [x + ORB_SIZE, x + ORB_SIZE + pillWidth];
  const beside = composers.filter(
    (box) => box.x < to && box.x + box.width > from && box.y < y + ORB_SIZE && box.y + box.height > y,
  );
  return Math.max(0, ...beside.map((box) => y + ORB_SIZE + ORB_EDGE - box.y));
}

/** The position of a ball that was dragged to this point of the pane. */
export function positionAt({ x, y }: { x: number; y: number }, area: OrbArea): OrbPosition {
  const isOverPreview = area.preview !== null && x + ORB_SIZE / 2 >= area.preview.left;
  const region = isOverPreview ? area.preview! : { left: 0, width: area.width };
  const shareOf = (at: number, free: number) => (free > 0 ? share(at / free) : 0);
  return {
    fx: shareOf(x - region.left - ORB_EDGE, region.width - TAKEN),
    fy: shareOf(y - area.top - ORB_EDGE, freeHeight(area)),
    place: isOverPreview ? "preview" : "chat",
  };
}

/** Whether a preview column of this width has room for the ball. */
export const hasRoom = (width: number) => width >= TAKEN;
