/** The Dictionary: words that dictation is to know, and corrections of what it hears. */
import type { DictionaryQuickAdd } from "../../contract/records/app.ts";
import type { DictionaryEntry } from "../../contract/records/dictation-lists.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { fieldsOf, listOf, textOf } from "../../rules/loose-json.ts";
import { apiSend, getJSON } from "../shared/backend-calls.ts";
import { showToast } from "../shared/toast.ts";
import { lineField, openEntrySheet } from "./entry-sheet.ts";
import {
  confirmDeletion,
  type DictationList,
  emptyState,
  filterRows,
  flash,
  rowAction,
  rowsOf,
  type ShowCount,
  searchText,
  whyNot,
} from "./page-parts.ts";
import { QUICK_ADD_EVENT } from "./quick-add.ts";

const MAX_PHRASE = 100;
const SHORTENED = "The selection was longer than 100 characters, so it was shortened.";

export function createDictionary(showCount: ShowCount): DictationList {
  const list = h("div", { class: "t-group dictation-rows" });
  const empty = emptyState(
    "No words yet",
    "Add names and terms Tamsel writes wrong, like people, products or code words.",
  );
  const element = h("div", {}, list, empty);
  let hasRead = false;
  let query = "";

  /** A failure is no news: the backend may still be starting, and the next opening reads again. */
  async function read(): Promise<void> {
    const answer = await getJSON("/api/dictionary").catch(() => null);
    if (answer === null) return;
    hasRead = true;
    const entries = rowsOf<DictionaryEntry>(answer, { texts: ["phrase", "replacement"] });
    list.replaceChildren(...entries.map(entryRow));
    listChanged();
  }

  function listChanged(): void {
    const count = list.querySelectorAll("[data-search]").length;
    list.hidden = count === 0;
    empty.hidden = count > 0;
    showCount("dictionary", count);
    filterRows(list, query);
  }

  function entryRow(entry: DictionaryEntry): HTMLElement {
    const { id, phrase, replacement } = entry;
    const name = nameOf(entry);
    const forms = listOf(entry.pronunciation_aliases)
      .map((form) => textOf(form).trim())
      .filter(Boolean);
    const row: HTMLElement = h(
      "div",
      { class: "dictation-row", "data-id": id, "data-search": searchText(phrase, replacement) },
      h(
        "div",
        { class: "dictation-row__text" },
        h(
          "div",
          { class: "dictation-row__title" },
          h("span", { class: replacement !== "" && "is-heard" }, phrase),
          ...(replacement
            ? [iconElement("chevron-right", 12), h("span", {}, replacement)]
            : [h("span", { class: "t-badge" }, "Vocabulary")]),
        ),
        // These forms still correct the text, so the row names them.
        forms.length > 0 &&
          h(
            "div",
            { class: "dictation-row__sub" },
            `Also corrects ${forms.map((form) => `“${form}”`).join(", ")}`,
          ),
      ),
      rowAction("pencil", "Edit", `Edit “${name}”`, () => openSheet(entry)),
      rowAction("trash", "Delete", `Delete “${name}”`, () => remove(id, name, row)),
    );
    return row;
  }

  function remove(id: number, name: string, row: HTMLElement): void {
    confirmDeletion(`Delete “${name}”?`, "Tamsel stops correcting it.", async () => {
      try {
        await apiSend("DELETE", `/api/dictionary/${id}`);
        row.remove();
        listChanged();
      } catch (error) {
        showToast(whyNot(error, "Could not delete that word. Try again."), "error");
      }
    });
  }

  function openSheet(entry?: DictionaryEntry, selection?: DictionaryQuickAdd): void {
    const prefill = [...(selection?.text ?? "")].slice(0, MAX_PHRASE).join("");
    openEntrySheet({
      title: entry ? "Edit word" : "Add a word",
      text: "Tamsel writes it your way from now on.",
      fields: [
        {
          label: "What Tamsel hears",
          input: lineField(entry?.phrase ?? prefill, "Mac book"),
          missing: "Enter a word or phrase.",
        },
        {
          label: "Write it as (optional)",
          input: lineField(entry?.replacement ?? "", "MacBook"),
          note: "Leave it empty to teach Tamsel the word as it is spelled.",
        },
      ],
      submit: entry ? "Save changes" : "Add word",
      problem: selection?.truncated ? SHORTENED : "",
      notSaved: "Could not save that word.",
      async save([phrase, replacement]) {
        const words = { phrase, replacement };
        const saved = entry
          ? await apiSend("PUT", `/api/dictionary/${entry.id}`, words)
          : await apiSend("POST", "/api/dictionary", words);
        await read();
        flash(list.querySelector<HTMLElement>(`[data-id="${entry?.id ?? Number(fieldsOf(saved).id)}"]`));
      },
    });
  }

  window.zpBackend.onEvent(({ type }) => {
    if (type === "dictionary_learned" && hasRead) void read();
  });

  window.addEventListener(QUICK_ADD_EVENT, (event) =>
    openSheet(undefined, (event as CustomEvent<DictionaryQuickAdd>).detail),
  );

  return {
    element,
    open: () => hasRead || void read(),
    search(next) {
      query = next;
      return filterRows(list, query);
    },
    add: () => openSheet(),
  };
}

function nameOf({ phrase, replacement }: DictionaryEntry): string {
  return [phrase.trim(), replacement.trim()].filter(Boolean).join(" → ");
}
