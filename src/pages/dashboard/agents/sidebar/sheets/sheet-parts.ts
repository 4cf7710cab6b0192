/** What the sheets about a project are made of. */
import "./sheets.css";
import { h } from "../../../../design/elements.ts";
import { iconElement, inlineIconElement } from "../../../../design/icons.ts";

export interface Checkbox {
  element: HTMLButtonElement;
  isOn(): boolean;
  set(isOn: boolean): void;
}

/** `onChange` hears only of the user's clicks. */
export function checkbox(id: string, label: string, onChange?: () => void): Checkbox {
  const element = h(
    "button",
    { id, type: "button", class: "t-choice", role: "checkbox", "aria-checked": "false" },
    h("span", { class: "t-check" }, inlineIconElement("check")),
    label,
  );
  const isOn = () => element.ariaChecked === "true";
  function set(on: boolean): void {
    element.ariaChecked = String(on);
  }
  element.addEventListener("click", () => {
    set(!isOn());
    onChange?.();
  });
  return { element, isOn, set };
}

/** Takes no room while it is empty. */
export function errorLine(id: string): HTMLElement {
  return h("p", { id, class: "agent-sheet-error", role: "alert" });
}

export function noteLine(text = "", attributes: Record<string, string> = {}): HTMLElement {
  return h("p", { class: "agent-sheet-note", ...attributes }, text);
}

export function smallButton(label: string, click: () => unknown, id?: string): HTMLButtonElement {
  return h("button", { id, type: "button", class: "t-btn t-btn--sm", click }, label);
}

export function closeButton(label: string, click: () => unknown): HTMLButtonElement {
  const attributes = { type: "button", "aria-label": label, "data-tip": "Close (Esc)", click };
  return h("button", { class: "t-icon-btn agent-sheet-close", ...attributes }, iconElement("x"));
}

export function setButtonLabel(button: HTMLElement, label: string): void {
  button.querySelector(".t-btn__label")!.textContent = label;
}
