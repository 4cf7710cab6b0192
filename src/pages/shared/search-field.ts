import { h } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";

export interface SearchField {
  element: HTMLElement;
  input: HTMLInputElement;
  /** As the user's own clearing: the listener hears of it, and the field gets the focus. */
  clear(): void;
  /** Empties the field and tells nobody. */
  reset(): void;
}

/** A search field with its clear button. Escape empties it, and in an empty field is left to the page. */
export function searchField(
  { placeholder, label = placeholder }: { placeholder: string; label?: string },
  onQuery: (query: string) => void,
): SearchField {
  const input = h("input", {
    type: "text",
    class: "t-field",
    placeholder,
    "aria-label": label,
    autocomplete: "off",
    spellcheck: "false",
    input: tell,
    keydown: onKey,
  });
  const element = h(
    "div",
    { class: "t-field-wrap" },
    iconElement("search"),
    input,
    h(
      "button",
      { type: "button", class: "t-field-clear", "aria-label": "Clear search", click: clear },
      iconElement("x", 12),
    ),
  );

  function tell(): void {
    element.classList.toggle("has-value", input.value !== "");
    onQuery(input.value);
  }

  function reset(): void {
    input.value = "";
    element.classList.remove("has-value");
  }

  function clear(): void {
    reset();
    tell();
    input.focus();
  }

  function onKey(event: KeyboardEvent): void {
    if (event.key !== "Escape" || event.isComposing || !input.value) return;
    event.preventDefault();
    event.stopPropagation();
    clear();
  }

  return { element, input, clear, reset };
}
