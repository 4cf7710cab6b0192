import type { Point } from "../../../../common/contract/records/geometry.ts";

export interface MenuSpot {
  point: Point;
  keyboard: boolean;
}

/** The listeners of a line that has a menu: at the pointer, or for the keyboard under its row. */
export function menuListeners(row: HTMLElement, open: (at: MenuSpot) => unknown) {
  return {
    contextmenu(event: MouseEvent) {
      // The name's field keeps the menu for cutting and pasting.
      if (event.target instanceof HTMLInputElement) return;
      event.preventDefault();
      open({ point: { x: event.clientX, y: event.clientY }, keyboard: false });
    },
    keydown(event: KeyboardEvent) {
      if (event.key !== "ContextMenu" && !(event.key === "F10" && event.shiftKey)) return;
      event.preventDefault();
      const { left, bottom } = row.getBoundingClientRect();
      open({ point: { x: left, y: bottom }, keyboard: true });
    },
  };
}
