import { describe, h } from "../../design/elements.ts";
import { type IconName, iconElement } from "../../design/icons.ts";

export function iconButton(
  icon: IconName,
  label: string,
  click: (event: MouseEvent) => unknown,
): HTMLButtonElement {
  return describe(h("button", { type: "button", class: "t-icon-btn", click }, iconElement(icon)), label);
}
