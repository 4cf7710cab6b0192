/** What the parts of the schedule's form are built of. */
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { type MenuItem, menu } from "../../design/menu.ts";

export interface Popup {
  element: HTMLButtonElement;
  showValue(value: string): void;
}

/** A button that opens a menu, and shows the item chosen there. */
export function popup(label: string, analyticsId: string, items: () => MenuItem[]): Popup {
  const value = h("span", {});
  const element: HTMLButtonElement = h(
    "button",
    {
      type: "button",
      class: "t-popup",
      "aria-haspopup": "menu",
      "data-analytics-id": analyticsId,
      click: ({ detail }: MouseEvent) =>
        menu.toggle(element, () => {
          const found = items();
          return found.length > 0
            ? menu.open({ anchor: element, placement: "over", items: found, keyboard: detail === 0 })
            : null;
        }),
    },
    value,
    iconElement("chevron-updown"),
  );
  return {
    element,
    showValue(text) {
      setText(value, text);
      element.ariaLabel = `${label}: ${text}`;
    },
  };
}

/**
 * A control with its label. A `label` element around a button would press it, so a popup button gets a `div`.
 */
export function field(label: string, ...controls: HTMLElement[]): HTMLElement {
  const tag = controls[0] instanceof HTMLButtonElement ? "div" : "label";
  return h(tag, {}, h("span", { class: "t-label" }, label), ...controls);
}
