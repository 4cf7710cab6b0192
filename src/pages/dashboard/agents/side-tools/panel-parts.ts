/** What the panels of the side tools have in common. */
import "./panels.css";
import { h } from "../../../design/elements.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";

type Child = Node | string | false | undefined;

export const FIGURES_UNREAD = "The figures could not be read.";

export function panelHead(title: string, ...beside: Child[]): HTMLElement {
  return h("div", { class: "agent-side-head" }, h("h3", {}, title), ...beside);
}

export function panelNote(...words: Child[]): HTMLElement {
  return h("p", { class: "agent-side-note" }, ...words);
}

export function iconLine(icon: IconName, text: string): HTMLElement {
  return h("p", { class: "agent-side-line", "data-icon": icon }, iconElement(icon, 14), text);
}

export function panelButton(label: string, click: () => unknown, look = ""): HTMLButtonElement {
  return h("button", { type: "button", class: `t-btn t-btn--sm ${look}`.trim(), click }, label);
}

/** A control that is replaced under the keyboard would leave the focus on the page's body, outside the panel. */
export function repaint(holder: HTMLElement, children: Child[]): void {
  const focusedAt = [...holder.querySelectorAll("button")].indexOf(
    document.activeElement as HTMLButtonElement,
  );
  holder.replaceChildren(...children.filter((child) => child !== false && child !== undefined));
  if (focusedAt < 0) return;
  const next = holder.querySelectorAll("button")[focusedAt];
  (next && !next.disabled ? next : holder.closest<HTMLElement>(".t-menu"))?.focus();
}
