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

/**
 * Gives a button another icon and label when its act has changed. A press that was meant for the former act
 * is dropped.
 */
export function relabel(button: HTMLElement, icon: IconName, label: string): void {
  if (button.ariaLabel === label) return;
  describe(button, label).replaceChildren(iconElement(icon, 14));
  changedLate(button);
}

/**
 * Calls `act` on a click. Further clicks are ignored until it is done. Disabling the button would take the
 * focus off it.
 */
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
