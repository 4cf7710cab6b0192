/**
 * Where the dictation pill and the box with the live words go: at the bottom of the screen that the user works on, the
 * box over the pill. The box has one width and grows upward, so that nothing moves sideways while the user speaks.
 */

import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Display, Point, Rect, Screen, Size } from "../../../platform/desktop.ts";

/** The listening pill, as high as its page's style makes it. */
const PILL_HEIGHT = 28;
/** The pill's centre over the work area's bottom. The window of the tallest state still fits there. */
const PILL_EDGE = 36;
/** Between the pill and the drawn box. */
const BOX_GAP = 6;
const BOX_PAD = 16;
const BOX_WIDTH = 440;
const LEAST_BOX_HEIGHT = 162;
const BOX_TOP_GAP = 8;

const MIN_PILL: Size = { width: 48, height: 40 };
const MAX_PILL: Size = { width: 360, height: 96 };
export const USUAL_PILL: Size = { width: 100, height: 60 };
const FURTHEST = 100_000;

export interface DictationPlacement {
  /** The pill's centre. */
  pill: Point;
  /** The window of the live words, of which the drawn box fills what it needs. */
  box: Rect;
}

export function placeDictation(workArea: Rect): DictationPlacement {
  const x = Math.round(workArea.x + workArea.width / 2);
  const y = Math.round(workArea.y + workArea.height - PILL_EDGE);
  const bottom = y - PILL_HEIGHT / 2 - BOX_GAP + BOX_PAD;
  const top = Math.round(Math.min(bottom - LEAST_BOX_HEIGHT, workArea.y + BOX_TOP_GAP));
  return { pill: { x, y }, box: { x: x - BOX_WIDTH / 2, y: top, width: BOX_WIDTH, height: bottom - top } };
}

/**
 * The size of the pill's window, within its limits. It is even, or the pill's centre would be half a point
 * beside the box's.
 */
export function pillSize(asked: unknown): Size {
  const side = (name: keyof Size) => {
    const wanted = Number(fieldsOf(asked)[name]) || USUAL_PILL[name];
    return Math.min(MAX_PILL[name], Math.max(MIN_PILL[name], Math.ceil(wanted / 2) * 2));
  };
  return { width: side("width"), height: side("height") };
}

/** Around the pill's centre, and inside the work area. */
export function pillBounds(centre: Point, size: Size, workArea: Rect): Rect {
  const width = Math.min(size.width, workArea.width);
  const height = Math.min(size.height, workArea.height);
  const within = (value: number, from: number, room: number) =>
    Math.min(Math.max(Math.round(value), from), from + room);
  return {
    x: within(centre.x - width / 2, workArea.x, workArea.width - width),
    y: within(centre.y - height / 2, workArea.y, workArea.height - height),
    width,
    height,
  };
}

/** Where a window waits, still hidden, until it is known on which screen it is needed. Null where no window fits. */
export function bottomCenterBounds(workArea: Rect, size: Size, edgeGap = 0): Rect | null {
  const sides = [workArea.width, workArea.height, size.width, size.height];
  if (![workArea.x, workArea.y, ...sides].every(Number.isFinite) || Math.min(...sides) <= 0) return null;
  const bottom = workArea.y + workArea.height - Math.max(0, Math.round(edgeGap) || 0);
  const centre = { x: workArea.x + workArea.width / 2, y: bottom - size.height / 2 };
  return pillBounds(centre, size, workArea);
}

/**
 * On which of a Mac's Spaces the windows of a dictation show. One that is attached to the main window is seen over it
 * in full screen too, but stays behind with it when the user goes to another app. So they are attached only while the
 * main window has the keyboard.
 */
export function dictationSpacePlan({
  mainVisible = false,
  mainFocused = false,
  mainMinimized = false,
} = {}): "main-window" | "every-space" {
  return mainVisible && mainFocused && !mainMinimized ? "main-window" : "every-space";
}

/** What the backend has last said of the keyboard's focus. */
export interface FocusReading {
  field: Rect | null;
  window: Rect | null;
}

/** Null for an event that says nothing usable: then the last reading goes on. */
export function readFocusEvent(event: unknown): FocusReading | null {
  const { focused, field, window, ...bare } = fieldsOf(event);
  const holder = usableRect(window);
  if (focused === false) return { field: null, window: holder };
  // An older backend sends the bare place of the caret, which has no width.
  const found = usableRect(field) ?? usableRect(bare, { mayBeCaret: true });
  return found && { field: found, window: holder };
}

export function usableRect(value: unknown, { mayBeCaret = false } = {}): Rect | null {
  const { x, y, width, height } = fieldsOf(value);
  const rect = { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
  if (!Object.values(rect).every(Number.isFinite) || rect.height <= 0) return null;
  if (rect.width < 0 || (rect.width === 0 && !mayBeCaret)) return null;
  return Math.abs(rect.x) > FURTHEST || Math.abs(rect.y) > FURTHEST ? null : rect;
}

/** The display that shows the middle of a rectangle. Null when it has been unplugged since. */
export function displayOf(rect: Rect, screen: Pick<Screen, "all">): Display | null {
  const [x, y] = [rect.x + rect.width / 2, rect.y + rect.height / 2];
  const shows = ({ bounds }: Display) =>
    x >= bounds.x && x <= bounds.x + bounds.width && y >= bounds.y && y <= bounds.y + bounds.height;
  return screen.all().find(shows) ?? null;
}
