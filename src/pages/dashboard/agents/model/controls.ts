/** Small functions with which all features of the view build and redraw their controls. */
import { h } from "../../../design/elements.ts";

/** A button in the composer's bar that opens a menu. */
export function chip(
  id: string,
  marks: Record<string, string>,
  ...children: (Node | string)[]
): HTMLButtonElement {
  const popup = { ...marks, "aria-expanded": "false", "data-tip-side": "top" };
  return h("button", { id, type: "button", class: "agent-chip", ...popup }, ...children);
}

/** Builds an element's content only when it is to show something else, so a press on it is never lost. */
export function fillOnce(holder: HTMLElement, showing: string, build: () => (Node | string)[]): void {
  if (holder.dataset.showing === showing) return;
  holder.dataset.showing = showing;
  holder.replaceChildren(...build());
}

/** Where a context menu opens: at the pointer, or under `row` for the keyboard, whose key has no place. */
export function menuSpot(event: MouseEvent, row: Element) {
  const keyboard = event.button !== 2 && !event.ctrlKey;
  const { left, bottom } = row.getBoundingClientRect();
  return { keyboard, point: keyboard ? { x: left, y: bottom } : { x: event.clientX, y: event.clientY } };
}
