/** What a section of the library is, and the few pieces that its samples are written with. */
import type { IconName } from "../icons.ts";
import { escapeMarkup } from "../markup-text.ts";

export interface Section {
  id: string;
  label: string;
  icon: IconName;
  about: string;
  /** Written as markup, the way one would copy it. No text from outside ever gets here. */
  samples(): string[];
  /**
   * Brings the samples to life. It may return a function, which is called again whenever the page's size or
   * theme changes.
   */
  // biome-ignore lint/suspicious/noConfusingVoidType: most sections have nothing to do again
  wire?(root: HTMLElement): (() => void) | void;
}

/** A live sample, with the markup or call to copy under it. */
export const sample = (markup: string, code: string): string =>
  `<div class="sample"><div class="sample__stage">${markup}</div><pre class="sample__code">${escapeMarkup(code)}</pre></div>`;

export const row = (...parts: string[]): string => `<div class="row">${parts.join("")}</div>`;

export const columns = (...parts: string[]): string =>
  `<div class="columns">${each(parts, (part) => `<div>${part}</div>`)}</div>`;

export const each = <Item>(items: readonly Item[], draw: (item: Item, index: number) => string): string =>
  items.map(draw).join("");

export const caption = (text: string): string => `<span class="t-group-label">${text}</span>`;

export const button = (label: string, classes = "", id = ""): string =>
  `<button type="button" class="t-btn ${classes}" ${id && `id="${id}"`}><span class="t-btn__label">${label}</span></button>`;

export function find<Kind extends Element = HTMLElement>(root: ParentNode, selector: string): Kind {
  const found = root.querySelector<Kind>(selector);
  if (!found) throw new Error(`The library has no ${selector}.`);
  return found;
}

export const findAll = (root: ParentNode, selector: string): HTMLElement[] => [
  ...root.querySelectorAll<HTMLElement>(selector),
];

export function onClick(
  root: ParentNode,
  selector: string,
  run: (element: HTMLElement, event: MouseEvent) => unknown,
): void {
  for (const element of findAll(root, selector))
    element.addEventListener("click", (event) => run(element, event));
}

export const between = (low: number, high: number): number => low + Math.random() * (high - low);
