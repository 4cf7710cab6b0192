/** What a page suggests for a field, under it. The keyboard stays in the field, so that typing narrows the list. */
import type { Point } from "../../../common/contract/records/geometry.ts";
import { h } from "../../design/elements.ts";
import { placeAtPoint } from "../../design/menu-placement.ts";

export interface Suggestion {
  value: string;
  label: string;
}

export function createSuggestions(pick: (value: string) => void) {
  let list: HTMLElement | null = null;
  let rows: HTMLElement[] = [];
  let active = -1;

  function close(): void {
    list?.remove();
    list = null;
  }

  function choose(value: string): void {
    close();
    pick(value);
  }

  function highlight(index: number): void {
    rows[active]?.classList.remove("is-active");
    active = index;
    rows[active]?.classList.add("is-active");
    rows[active]?.scrollIntoView({ block: "nearest" });
  }

  return {
    close,
    show(suggestions: readonly Suggestion[], at: Point): void {
      close();
      if (suggestions.length === 0) return;
      active = -1;
      rows = suggestions.map(({ value, label }) =>
        h(
          "button",
          { type: "button", class: "t-menu__item", role: "option", tabindex: -1, click: () => choose(value) },
          h(
            "span",
            { class: "t-menu__text" },
            value,
            label !== value && h("span", { class: "t-menu__sub" }, label),
          ),
        ),
      );
      const keepKeyboard = (event: Event) => event.preventDefault();
      const look = { class: "t-menu web-view__list", role: "listbox", "aria-label": "Suggestions" };
      list = h("div", { ...look, mousedown: keepKeyboard }, ...rows);
      document.body.append(list);
      placeAtPoint(list, at);
    },
    /** Acts on a key that is for the list, and says whether it was. Other keys go to the page. */
    takesKey({ type, key }: KeyboardEvent): boolean {
      if (!list || type !== "keydown") return false;
      const step = { ArrowDown: 1, ArrowUp: -1 }[key];
      if (step) highlight((Math.max(active, step < 0 ? 0 : -1) + step + rows.length) % rows.length);
      else if (key === "Enter" && active >= 0) rows[active]!.click();
      else if (key === "Escape") close();
      else return false;
      return true;
    },
  };
}
