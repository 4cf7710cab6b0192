/** Where the window of a tab opens. */
import type { Point, Rect, Size } from "../../contract/records/geometry.ts";
import { fieldsOf } from "../loose-json.ts";

const PREVIEW_WINDOW_SIZE: Size = { width: 1100, height: 800 };
export const PREVIEW_WINDOW_MIN: Size = { width: 420, height: 320 };
const CASCADE_STEP = 24;
/** The point of a window that the mouse holds when its tab is dragged out. */
const GRAB: Point = { x: 140, y: 22 };

export interface WindowFacts {
  /** The bounds of the last such window that closed. */
  saved?: unknown;
  /** The work areas of the screens. */
  areas: readonly Rect[];
  /** The main window's bounds. */
  near?: Rect | null;
  /** How many such windows are open. */
  open?: number;
  /** The mouse, when the tab is dragged out. */
  at?: unknown;
}

/** Only a size when no screen is known. */
export function previewWindowBounds({
  saved,
  areas,
  near,
  open = 0,
  at,
}: WindowFacts): Size & Partial<Point> {
  const screens = areas.flatMap((area) => numericRect(area) ?? []);
  const [firstScreen] = screens;
  if (!firstScreen) return PREVIEW_WINDOW_SIZE;
  const screenAt = (point: Point) => screens.find((area) => holds(area, point));
  const last = numericRect(saved);

  const mouse = screenPoint(at);
  if (mouse) {
    const held = { ...(last ?? PREVIEW_WINDOW_SIZE), x: mouse.x - GRAB.x, y: mouse.y - GRAB.y };
    return fitted(held, screenAt(mouse) ?? firstScreen);
  }

  // A window whose title bar is on no screen any more would open where nobody can see or drag it.
  const home = last && screenAt({ x: middle(last).x, y: last.y + 10 });
  const screen = home ?? (near && screenAt(middle(near))) ?? firstScreen;
  const base = last && home ? fitted(last, home) : centred(PREVIEW_WINDOW_SIZE, screen);
  const shift = Math.max(0, Math.floor(open)) * CASCADE_STEP;
  return fitted({ ...base, x: base.x + shift, y: base.y + shift }, screen);
}

/** As large as asked for, as far as `area` allows. */
export function centred(size: Size, area: Rect): Rect {
  const width = Math.min(size.width, area.width);
  const height = Math.min(size.height, area.height);
  const x = area.x + Math.round((area.width - width) / 2);
  return { x, y: area.y + Math.round((area.height - height) / 2), width, height };
}

function numericRect(value: unknown): Rect | null {
  const corner = screenPoint(value);
  const { width, height } = fieldsOf(value);
  const size = screenPoint({ x: width, y: height });
  return corner && size && size.x > 0 && size.y > 0 ? { ...corner, width: size.x, height: size.y } : null;
}

export function screenPoint(value: unknown): Point | null {
  const { x, y } = fieldsOf(value);
  const point = { x: Math.round(Number(x)), y: Math.round(Number(y)) };
  return Number.isFinite(point.x) && Number.isFinite(point.y) ? point : null;
}

function fitted(rect: Rect, area: Rect): Rect {
  const width = Math.min(Math.max(rect.width, PREVIEW_WINDOW_MIN.width), area.width);
  const height = Math.min(Math.max(rect.height, PREVIEW_WINDOW_MIN.height), area.height);
  const x = Math.min(Math.max(rect.x, area.x), area.x + area.width - width);
  return { x, y: Math.min(Math.max(rect.y, area.y), area.y + area.height - height), width, height };
}

function holds(area: Rect, { x, y }: Point): boolean {
  return x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height;
}

function middle({ x, y, width, height }: Rect): Point {
  return { x: x + Math.round(width / 2), y: y + Math.round(height / 2) };
}
