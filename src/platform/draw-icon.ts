import type { IconPixels } from "./desktop.ts";

/** White lines on a tile with round corners, drawn on a grid of 64. */
export interface IconShape {
  /** Red, green and blue. */
  colour: readonly [number, number, number];
  corner: number;
  lineWidth: number;
  /** From where to where: x, y, x, y. */
  lines: readonly (readonly [number, number, number, number])[];
}

const GRID = 64;

export function drawIcon({ colour, corner, lineWidth, lines }: IconShape, size: number): IconPixels {
  const rgba = new Uint8Array(size * size * 4);
  const unit = GRID / size;
  /** How much of a pixel lies in a shape whose edge is this far away. */
  const cover = (distance: number) => Math.min(1, Math.max(0, 0.5 - distance / unit));
  for (let at = 0; at < size * size; at++) {
    const x = ((at % size) + 0.5) * unit;
    const y = (Math.floor(at / size) + 0.5) * unit;
    const distanceTo = (left: number, top: number, right: number, bottom: number) =>
      Math.hypot(Math.max(left - x, 0, x - right), Math.max(top - y, 0, y - bottom));
    const tile = cover(distanceTo(corner, corner, GRID - corner, GRID - corner) - corner);
    const line = cover(Math.min(...lines.map((ends) => distanceTo(...ends))) - lineWidth / 2);
    rgba.set([...colour.map((part) => part + (255 - part) * line), tile * 255], at * 4);
  }
  return { size, rgba };
}
