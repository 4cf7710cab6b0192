/**
 * Takes what is typed between the click on Agents and the moment when the view has a message box, which then gets it.
 * Left alone, these letters would go to the button that was pressed.
 */
import { h } from "../../design/elements.ts";

const ID = "agentEarlyWords";

/** Stands in the view's section until the view is filled. */
export function earlyWordsField(): HTMLElement {
  return h("textarea", { id: ID, "aria-label": "Message", autocomplete: "off" });
}

export function focusEarlyWords(): void {
  document.getElementById(ID)?.focus({ preventScroll: true });
}

export function takeEarlyWords(): string {
  const field = document.querySelector<HTMLTextAreaElement>(`#${ID}`);
  field?.remove();
  return field?.value.trim() ?? "";
}
