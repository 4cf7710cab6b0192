import type { Size } from "../../common/contract/records/geometry.ts";

/** The distance that menus and tooltips keep from their control and from the window's edges. */
export const GAP = 8;

/** The size as laid out, without the scaling of an entrance animation. */
export const sizeOf = (element: HTMLElement): Size => ({
  width: element.offsetWidth,
  height: element.offsetHeight,
});

export const fitsAbove = (bottom: number, height: number): boolean => bottom - height >= GAP;

export const fitsBelow = (top: number, height: number): boolean => top + height <= innerHeight - GAP;

/** Puts a fixed element as near to that place as the window allows. */
export function placeInWindow(element: HTMLElement, { left, top }: { left: number; top: number }): void {
  const { width, height } = sizeOf(element);
  const within = (wanted: number, room: number) => Math.round(Math.max(GAP, Math.min(wanted, room - GAP)));
  element.style.left = `${within(left, innerWidth - width)}px`;
  element.style.top = `${within(top, innerHeight - height)}px`;
}
