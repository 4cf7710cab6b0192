/** How wide the column may be, and how large a picture or a document's page is drawn in it. */
import type { Point, Size } from "../../contract/records/geometry.ts";

/** What the chat keeps, whatever stands beside it. */
export const CHAT_WIDTH_MIN = 360;
export const COLUMN_WIDTH_MIN = 360;
const CHAT_SHARE = 0.2;
const ZOOM_STEPS = [0.1, 0.25, 0.5, 0.75, 1, 1.5, 2, 3, 4, 6, 8];

/** `shared` is the width that the chat and the column have together. */
export function previewMaxWidth(shared: number, least: number): number {
  const floor = Math.max(least, 0);
  if (!(shared > 0)) return floor;
  return Math.max(floor, Math.round(shared - Math.max(CHAT_WIDTH_MIN, shared * CHAT_SHARE)));
}

/** A small picture keeps its natural size. */
export function imageFitScale(image: Size, box: Size): number {
  if (![image.width, image.height, box.width, box.height].every((side) => side > 0)) return 1;
  return Math.min(1, box.width / image.width, box.height / image.height);
}

/** A huge picture may go below the smallest step, as far as it takes to see it whole. */
export function clampImageZoom(scale: number, fit: number): number {
  if (!Number.isFinite(scale)) return 1;
  return between(fit > 0 ? Math.min(ZOOM_STEPS[0]!, fit) : ZOOM_STEPS[0]!, scale, ZOOM_STEPS.at(-1)!);
}

/** Pinching out and back in again ends on the same scale. */
export function pinchImageZoom(scale: number, deltaY: number, fit: number): number {
  return clampImageZoom(scale * Math.exp(-between(-100, deltaY || 0, 100) * 0.01), fit);
}

export function stepImageZoom(scale: number, direction: 1 | -1, fit: number): number {
  const fitIsStop = fit > 0 && ZOOM_STEPS.every((step) => Math.abs(step - fit) > 0.01);
  const stops = fitIsStop ? [...ZOOM_STEPS, fit].sort((one, other) => one - other) : ZOOM_STEPS;
  const next =
    direction > 0
      ? stops.find((stop) => stop > scale + 0.001)
      : stops.findLast((stop) => stop < scale - 0.001);
  return clampImageZoom(next ?? scale, fit);
}

/** Keeps the point under the pointer still. `start` is where the picture begins in the scrolled content. */
export function imageZoomScroll(
  scroll: { left: number; top: number },
  pointer: Point,
  start: Point,
  [before, after]: [before: number, after: number],
): { left: number; top: number } {
  const moved = (scrolled: number, at: number, from: number) =>
    Math.max(0, (scrolled + at - from) * (after / before) + from - at);
  return { left: moved(scroll.left, pointer.x, start.x), top: moved(scroll.top, pointer.y, start.y) };
}

export const imageZoomLabel = (scale: number) => `${Math.round(scale * 100)}%`;

/** Below a quarter, text can no longer be read. */
export function documentFitScale(pageWidth: number, room: number): number {
  return pageWidth > 0 && room > 0 ? between(0.25, room / pageWidth, 1) : 1;
}

const between = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value));
