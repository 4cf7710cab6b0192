/** A list of the user's own words, which the backend keeps. It is read once, and again after each change. */

import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { h } from "../../design/elements.ts";
import { apiSend } from "../../shared/backend-calls.ts";
import { showToast } from "../../shared/toast.ts";
import { createListReader } from "./list-reader.ts";
import { confirmDeletion, filterRows, flash, rowsOf, type ShowCount, whyNot } from "./page-parts.ts";

export interface WordListParts<Row> {
  /** Also the name of the backend's route. */
  tab: "dictionary" | "expansions";
  /** The fields that hold a text. */
  texts: (keyof Row)[];
  /** The element has the row's id in `data-id`, and the texts to search in `data-search`. */
  rowElement(row: Row): HTMLElement;
  empty: HTMLElement;
  showCount: ShowCount;
  changed?(rows: readonly Row[]): void;
}

export interface Deletion {
  title: string;
  text: string;
  notDeleted: string;
}

export function createWordList<Row extends { id: number }>(parts: WordListParts<Row>) {
  const { tab, texts, rowElement, empty, showCount, changed } = parts;
  const path = `/api/${tab}`;
  const list = h("div", { class: "t-group dictation-rows", hidden: true });
  let rows: Row[] = [];
  let query = "";

  const elementOf = (id: number) => list.querySelector<HTMLElement>(`[data-id="${id}"]`);

  const { note, hasRead, read } = createListReader(path, (answer) => {
    rows = rowsOf<Row>(answer, { texts });
    list.replaceChildren(...rows.map(rowElement));
    rowsChanged();
  });

  function rowsChanged(): void {
    list.hidden = rows.length === 0;
    empty.hidden = rows.length > 0;
    showCount(tab, rows.length);
    changed?.(rows);
    filterRows(list, query);
  }

  return {
    elements: [list, empty, note],
    read,
    hasRead,
    open: () => hasRead() || void read(),
    search(next: string): number {
      query = next;
      return filterRows(list, query);
    },

    /** Without an id, the row is new. Throws when the backend refuses it. */
    async save(id: number | undefined, words: object): Promise<void> {
      const saved =
        id === undefined ? await apiSend("POST", path, words) : await apiSend("PUT", `${path}/${id}`, words);
      await read();
      flash(elementOf(id ?? Number(fieldsOf(saved).id)));
    },

    /** Asks the user first. */
    remove(id: number, { title, text, notDeleted }: Deletion): void {
      confirmDeletion(title, text, async () => {
        try {
          await apiSend("DELETE", `${path}/${id}`);
          elementOf(id)?.remove();
          rows = rows.filter((row) => row.id !== id);
          rowsChanged();
        } catch (error) {
          showToast(whyNot(error, notDeleted), "error");
        }
      });
    },
  };
}
