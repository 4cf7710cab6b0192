/** What the tabs of the Dictation page share: the search of a list, its empty state, and the question before a deletion. */
import type { DictationTab } from "../../../common/contract/records/app.ts";
import { numberOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { dialog } from "../../design/dialog.ts";
import { describe, h } from "../../design/elements.ts";
import { iconButton } from "../../design/icon-button.ts";
import type { IconName } from "../../design/icons.ts";
import { Unexplained } from "../../shared/backend-calls.ts";

/** One tab as the page's frame knows it. */
export interface DictationList {
  element: HTMLElement;
  /** Reads the list, where it has not been read yet or may be old. */
  open(): void;
  /** `query` has no blanks around it. Returns how many rows match. */
  search(query: string): number;
  /** The tab's main action. */
  add?(): void;
  /** Called when another tab or screen is shown. */
  leave?(): void;
}

export type ShowCount = (tab: DictationTab, count: number) => void;

/** Shows the rows whose `data-search` holds the query, and hides a group that has none left. */
export function filterRows(list: HTMLElement, query: string): number {
  const rows = [...list.querySelectorAll<HTMLElement>("[data-search]")];
  for (const row of rows) row.hidden = !row.dataset.search!.includes(query.toLowerCase());
  const shown = rows.filter((row) => !row.hidden);
  for (const group of list.querySelectorAll<HTMLElement>("section"))
    group.hidden = !shown.some((row) => group.contains(row));
  list.querySelector(".dictation-no-match")?.remove();
  if (query && rows.length > 0 && shown.length === 0) {
    const note = emptyState(`No matches for “${query}”`, "Try another word, or clear the search.");
    note.classList.add("dictation-no-match");
    note.hidden = false;
    list.append(note);
  }
  return shown.length;
}

/**
 * Makes sure that each row from another program has a text in every field of `texts` and a number in every
 * field of `numbers`.
 */
export function rowsOf<Row>(
  answer: unknown,
  { texts, numbers = [] }: { texts: (keyof Row)[]; numbers?: (keyof Row)[] },
): Row[] {
  return recordsOf(answer).map((row) => {
    const read = Object.fromEntries([
      ...texts.map((name) => [name, textOf(row[name as string])]),
      ...numbers.map((name) => [name, numberOf(row[name as string])]),
    ]);
    return { ...row, ...read } as Row;
  });
}

export const searchText = (...texts: string[]) => texts.join(" ").toLowerCase();

/** Hidden at first: a list that hasn't been read yet may hold years of words. */
export function emptyState(title: string, text: string): HTMLElement {
  return h(
    "div",
    { class: "t-empty", hidden: true },
    h("h2", { class: "t-empty__title" }, title),
    h("p", { class: "t-empty__text" }, text),
  );
}

export function rowAction(
  icon: IconName,
  tip: string,
  label: string,
  click: (event: MouseEvent) => unknown,
): HTMLButtonElement {
  return describe(iconButton(icon, label, click), tip, label);
}

/** The dialog stays until `act` is done. */
export function confirmDeletion(title: string, text: string, act: () => Promise<unknown>): void {
  dialog.open({
    kind: "alert",
    icon: "trash",
    title,
    text,
    buttons: [
      { label: "Delete", danger: true, act: () => act().then(() => {}) },
      { label: "Cancel", primary: true, default: true, cancel: true },
    ],
  });
}

/** Draws the eye to a row that is new or has just changed. */
export function flash(row: HTMLElement | null | undefined): void {
  if (!row) return;
  row.classList.add("is-fresh");
  row.addEventListener("animationend", () => row.classList.remove("is-fresh"), { once: true });
}

/** The reason that the backend gave, or else `otherwise`. */
export function whyNot(error: unknown, otherwise: string): string {
  return error instanceof Error && !(error instanceof Unexplained) ? error.message : otherwise;
}
