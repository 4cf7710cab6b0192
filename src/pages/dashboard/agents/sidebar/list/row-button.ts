import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";

/** A small button at the end of a line or a heading. */
export function rowButton(
  className: string,
  icon: IconName,
  click?: (event: MouseEvent) => unknown,
): HTMLButtonElement {
  return h(
    "button",
    { type: "button", class: `t-icon-btn agent-row-action ${className}`, click },
    iconElement(icon, 14),
  );
}
