import { h } from "../../design/elements.ts";
import { type IconName, iconElement } from "../../design/icons.ts";

export function button(label: string, click: () => unknown, look = "", icon?: IconName): HTMLButtonElement {
  return h(
    "button",
    { type: "button", class: `t-btn ${look}`.trim(), click },
    icon && iconElement(icon),
    label,
  );
}

export function emptyState(icon: IconName, title: string, text: string, action?: HTMLElement): HTMLElement {
  return h(
    "div",
    { class: "t-empty" },
    iconElement(icon, 24),
    h("p", { class: "t-empty__title" }, title),
    h("p", { class: "t-empty__text" }, text),
    action,
  );
}
