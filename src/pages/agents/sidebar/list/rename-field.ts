import { h } from "../../../../design/elements.ts";
import { redraw } from "../../model/redraw.ts";

const MAX_NAME = 80;

interface Renaming {
  before: string;
  label: string;
  /** Only for a name that is new and not empty. */
  save(name: string): unknown;
}

/** Lays a text field over the row's button. Return and a click elsewhere keep the name, Escape drops it. */
export function beginRename(button: HTMLElement, { before, label, save }: Renaming): void {
  if (!button.isConnected) return;
  const field = h("input", {
    class: "t-field agent-row-rename",
    value: before,
    maxlength: MAX_NAME,
    "aria-label": label,
    keydown(event: KeyboardEvent) {
      event.stopPropagation();
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      event.preventDefault();
      if (event.key === "Escape") field.value = before;
      button.focus();
    },
    blur() {
      const name = field.value.trim();
      field.remove();
      redraw.lists();
      if (name && name !== before) void save(name);
    },
  });
  button.after(field);
  field.focus();
  field.select();
}
