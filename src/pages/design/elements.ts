/** Builds one element. Strings become text, never markup. */
export type Props = Record<string, string | number | boolean | ((event: never) => void) | null | undefined>;
type Child = Node | string | null | undefined | false;

export function h<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  props: Props = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  // A time field chooses between 12 and 24 hours as soon as its type is set. It isn't in the page by then, so
  // it needs the page's language itself.
  if (tag === "input") element.lang = document.documentElement.lang;
  for (const [name, value] of Object.entries(props)) {
    if (value === null || value === undefined || value === false) continue;
    if (typeof value === "function") element.addEventListener(name, value as EventListener);
    else element.setAttribute(name, value === true ? "" : String(value));
  }
  element.append(...children.filter((child) => child !== null && child !== undefined && child !== false));
  return element;
}

/** Writing the same text again would cost a layout, and drop a selection in it. */
export function setText(node: Node | null, text: string): void {
  if (node && node.textContent !== text) node.textContent = text;
}

/** Names a control for the pointer and for assistive technology. */
export function describe<Control extends HTMLElement>(control: Control, tip: string, spoken = tip): Control {
  if (control.dataset.tip !== tip) control.dataset.tip = tip;
  if (control.ariaLabel !== spoken) control.ariaLabel = spoken;
  return control;
}
