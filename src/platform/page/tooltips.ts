/** The tooltips of the host's dialogs. A `title` would be drawn by the browser, in its own colours. */
import { h } from "./elements.ts";

const DELAY_MS = 400;
const GAP = 6;

export function withTooltip<Element extends HTMLElement>(text: string, element: Element): Element {
  element.dataset.tip = text;
  // An icon has no other name.
  if (!element.textContent) element.ariaLabel ??= text;
  return element;
}

export function showTooltipsIn(dialog: HTMLElement): void {
  const tip = h("div", { className: "tip", role: "tooltip", popover: "manual" });
  let timer: number | undefined;

  function hide(): void {
    clearTimeout(timer);
    tip.remove();
  }

  function show(control: HTMLElement): void {
    if (!control.isConnected) return;
    tip.textContent = control.dataset.tip!;
    dialog.append(tip);
    tip.showPopover();
    const { left, bottom } = control.getBoundingClientRect();
    tip.style.left = `${Math.max(GAP, Math.min(left, innerWidth - tip.offsetWidth - GAP))}px`;
    tip.style.top = `${Math.min(bottom + GAP, innerHeight - tip.offsetHeight - GAP)}px`;
  }

  dialog.addEventListener("pointerover", ({ target }) => {
    hide();
    const control = (target as Element).closest<HTMLElement>("[data-tip]");
    if (control) timer = window.setTimeout(show, DELAY_MS, control);
  });
  for (const type of ["pointerleave", "pointerdown", "keydown", "scroll"])
    dialog.addEventListener(type, hide, true);
}
