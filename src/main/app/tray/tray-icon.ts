/** The app's mark as pixels, which is what a tray takes. The shapes are those of `design/icon.svg`, on its grid of 64. */
import type { IconPixels } from "../../../platform/desktop.ts";

const GRID = 64;
const GREEN = [0x53, 0x7f, 0x62];
const SIZES = [22, 32, 64];

export const buildTrayIcon = (): IconPixels[] => SIZES.map(drawMark);

function drawMark(size: number): IconPixels {
  const rgba = new Uint8Array(size * size * 4);
  const unit = GRID / size;
  /** How much of a pixel lies in a shape whose edge is this far away. */
  const cover = (distance: number) => Math.min(1, Math.max(0, 0.5 - distance / unit));
  for (let at = 0; at < size * size; at++) {
    const x = ((at % size) + 0.5) * unit;
    const y = (Math.floor(at / size) + 0.5) * unit;
    const distanceTo = (left: number, top: number, right: number, bottom: number) =>
      Math.hypot(Math.max(left - x, 0, x - right), Math.max(top - y, 0, y - bottom));
    const tile = cover(distanceTo(15, 15, 49, 49) - 15);
    const letter = cover(Math.min(distanceTo(17, 21, 47, 21), distanceTo(32, 21, 32, 47)) - 3.5);
    rgba.set([...GREEN.map((part) => part + (255 - part) * letter), tile * 255], at * 4);
  }
  return { size, rgba };
}
