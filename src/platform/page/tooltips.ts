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

/** Says the element's text, and only while that is cut off: otherwise it would lie over the next row for nothing. */
export function withWholeText<Element extends HTMLElement>(element: Element): Element {
  element.dataset.tip = "";
  return element;
}

const cutText = (element: HTMLElement) =>
  element.scrollWidth > element.clientWidth ? element.textContent : "";

export function showTooltipsIn(dialog: HTMLElement, delayMs = DELAY_MS): void {
  const tip = h("div", { className: "tip", role: "tooltip", popover: "manual" });
  let timer: number | undefined;

  function hide(): void {
    clearTimeout(timer);
    tip.remove();
  }

  function show(control: HTMLElement): void {
    const text = control.dataset.tip || cutText(control);
    if (!text || !control.isConnected) return;
    tip.textContent = text;
    dialog.append(tip);
    tip.showPopover();
    const { left, bottom } = control.getBoundingClientRect();
    tip.style.left = `${Math.max(GAP, Math.min(left, innerWidth - tip.offsetWidth - GAP))}px`;
    tip.style.top = `${Math.min(bottom + GAP, innerHeight - tip.offsetHeight - GAP)}px`;
  }

  dialog.addEventListener("pointerover", ({ target }) => {
    hide();
    const control = (target as Element).closest<HTMLElement>("[data-tip]");
    if (control) timer = window.setTimeout(show, delayMs, control);
  });
  for (const type of ["pointerleave", "pointerdown", "keydown", "scroll"])
    dialog.addEventListener(type, hide, true);
}
