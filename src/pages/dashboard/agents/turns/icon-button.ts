import { h } from "../../../design/elements.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";

/** One of the quiet buttons under a message or over a block. */
export function iconButton(icon: IconName, label: string): HTMLButtonElement {
  const button = h("button", { type: "button", class: "t-icon-btn t-icon-btn--sm" }, iconElement(icon, 14));
  setLabel(button, label);
  return button;
}

export function setLabel(button: HTMLElement, label: string): void {
  button.dataset.tip = label;
  button.ariaLabel = label;
}

/** Presses are ignored until the last one has run its course. Disabling the button would cost it the focus. */
export function onPress(button: HTMLElement, act: () => unknown): void {
  let working = false;
  button.addEventListener("click", async (event) => {
    event.stopPropagation();
    if (working) return;
    working = true;
    try {
      await act();
    } finally {
      working = false;
    }
  });
}
