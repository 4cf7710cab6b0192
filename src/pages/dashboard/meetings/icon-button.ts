import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";

export function iconButton(
  icon: Parameters<typeof iconElement>[0],
  label: string,
  click: (event: MouseEvent) => unknown,
): HTMLButtonElement {
  const button = h("button", { type: "button", class: "t-icon-btn", click }, iconElement(icon));
  nameButton(button, label);
  return button;
}

export function nameButton(button: HTMLElement, label: string): void {
  button.dataset.tip = label;
  button.ariaLabel = label;
}
