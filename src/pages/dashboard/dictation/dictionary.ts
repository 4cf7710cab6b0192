/** The Dictionary: words that dictation is to know, and corrections of what it hears. */
import type { DictionaryQuickAdd } from "../../../common/contract/records/app.ts";
import type { DictionaryEntry } from "../../../common/contract/records/dictation-lists.ts";
import { listOf, textOf } from "../../../common/rules/loose-json.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { lineField, openEntrySheet } from "./entry-sheet.ts";
import { type DictationList, emptyState, rowAction, type ShowCount, searchText } from "./page-parts.ts";
import { QUICK_ADD_EVENT } from "./quick-add.ts";
import { createWordList } from "./word-list.ts";

const MAX_PHRASE = 100;
const SHORTENED = "The selection was longer than 100 characters, so it was shortened.";

export function createDictionary(showCount: ShowCount): DictationList {
  const words = createWordList<DictionaryEntry>({
    tab: "dictionary",
    texts: ["phrase", "replacement"],
    rowElement: entryRow,
    empty: emptyState(
      "No words yet",
      "Add names and terms Tamsel writes wrong, like people, products or code words.",
    ),
    showCount,
  });

  function entryRow(entry: DictionaryEntry): HTMLElement {
    const { id, phrase, replacement } = entry;
    const name = [phrase.trim(), replacement.trim()].filter(Boolean).join(" → ");
    const forms = listOf(entry.pronunciation_aliases)
      .map((form) => textOf(form).trim())
      .filter(Boolean);
    const remove = () =>
      words.remove(id, {
        title: `Delete “${name}”?`,
        text: "Tamsel stops correcting it.",
        notDeleted: "Could not delete that word. Try again.",
      });
    return h(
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
        // Other forms of the word that are corrected too.
        forms.length > 0 &&
          h(
            "div",
            { class: "dictation-row__sub" },
            `Also corrects ${forms.map((form) => `“${form}”`).join(", ")}`,
          ),
      ),
      rowAction("pencil", "Edit", `Edit “${name}”`, () => openSheet(entry)),
      rowAction("trash", "Delete", `Delete “${name}”`, remove),
    );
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
      save: ([phrase, replacement]) => words.save(entry?.id, { phrase, replacement }),
    });
  }

  window.zpBackend.onEvent(({ type }) => {
    if (type === "dictionary_learned" && words.hasRead()) void words.read();
  });

  window.addEventListener(QUICK_ADD_EVENT, (event) =>
    openSheet(undefined, (event as CustomEvent<DictionaryQuickAdd>).detail),
  );

  return {
    element: h("div", {}, ...words.elements),
    open: words.open,
    search: words.search,
    add: () => openSheet(),
  };
}
