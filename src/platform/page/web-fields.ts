/** What somebody writes into the fields of a page: what the page suggests for it, and whether a reload would lose it. */
import type { FrameNews } from "../chromium/web/messages.ts";
import { on, rectOf } from "./web-events.ts";

const LONGEST_TEXT = 1000;
const MOST_SUGGESTIONS = 50;
/** Search fields. Their text is no loss, and they often go together with the list that they were for. */
const SEARCHES = "[type=search], [role=searchbox], [role=combobox]";

/** `suggests` hears of the field for which the next pick is meant. */
export function followFields(tell: (news: FrameNews) => void, suggests: (field: HTMLInputElement) => void) {
  /** When each field was last edited. */
  const edited = new Map<Element, number>();
  /** The same for the last field that left the page with text in it, as the first step of a form does. */
  let leftAt = 0;
  let isSuggesting = false;

  on("input", (_, target) => {
    noteEdit(target);
    suggest(target);
  });
  on("click", (_, target) => suggest(target));
  on("keydown", ({ key }, target) => key === "ArrowDown" && suggest(target));
  on("focusout", () => tellSuggestions(null, []));

  function noteEdit(field: Element): void {
    if (edited.size === 0 && leftAt === 0) tell({ kind: "edited" });
    forgetLeft();
    edited.set(field, Date.now());
  }

  function forgetLeft(): void {
    for (const [field, at] of edited) {
      if (field.isConnected) continue;
      if (hasText(field) && !field.matches(SEARCHES)) leftAt = Math.max(leftAt, at);
      edited.delete(field);
    }
  }

  /** Suggests all options that contain what has been typed so far. */
  function suggest(target: Element): void {
    if (!(target instanceof HTMLInputElement) || !target.list || !target.matches(":read-write")) return;
    const typed = target.value.toLowerCase();
    const fitting = [...target.list.querySelectorAll("option")].filter(
      ({ value, label, disabled }) =>
        !disabled && value !== target.value && `${value}\n${label}`.toLowerCase().includes(typed),
    );
    suggests(target);
    tellSuggestions(target, fitting.slice(0, MOST_SUGGESTIONS));
  }

  function tellSuggestions(field: Element | null, options: HTMLOptionElement[]): void {
    if (options.length === 0 && !isSuggesting) return;
    isSuggesting = options.length > 0;
    const suggestions = options.map(({ value, label }) => ({
      value: value.slice(0, LONGEST_TEXT),
      label: label.slice(0, LONGEST_TEXT),
    }));
    const rect = rectOf(field ?? document.body);
    tell({ kind: "picker", picker: { kind: "suggestions", rect, suggestions } });
  }

  return {
    noteEdit,
    /** Text in fields that have left the page is no loss if the page has sent something since. */
    hasEdits(sentAt: number): boolean {
      forgetLeft();
      return leftAt > sentAt || [...edited.keys()].some(hasText);
    },
  };
}

/** A field that is empty again has nothing to lose, as when the page has sent what it held. */
function hasText(field: Element): boolean {
  return Boolean("value" in field ? field.value : field.textContent);
}
