import { describe, h } from "./elements.ts";
import { type IconName, iconElement } from "./icons.ts";
import { changedLate } from "./late-change.ts";

/** A small, quiet button that is only a drawing. Its name is its tooltip too. */
export function iconButton(
  icon: IconName,
  label: string,
  click?: (event: MouseEvent) => unknown,
  id?: string,
): HTMLButtonElement {
  const props = { id, type: "button", class: "t-icon-btn t-icon-btn--sm", click };
  return describe(h("button", props, iconElement(icon, 14)), label);
}

/** For a button that has another act now, maybe while a press for the one before is on its way. */
export function relabel(button: HTMLElement, icon: IconName, label: string): void {
  if (button.ariaLabel === label) return;
  describe(button, label).replaceChildren(iconElement(icon, 14));
  changedLate(button);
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
