/** Expansions: short phrases that type a saved text when they are said. */
import type { Expansion } from "../../../common/contract/records/dictation-lists.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { h } from "../../design/elements.ts";
import { menu } from "../../design/menu.ts";
import { apiSend } from "../../shared/backend-calls.ts";
import { keepTyped } from "../../shared/kept-fields.ts";
import { switchButton } from "../../shared/settings-rows.ts";
import { showToast } from "../../shared/toast.ts";
import { createDeveloperPack } from "./developer-pack.ts";
import { lineField, openEntrySheet } from "./entry-sheet.ts";
import {
  type DictationList,
  emptyState,
  rowAction,
  type ShowCount,
  searchText,
  whyNot,
} from "./page-parts.ts";
import { createWordList } from "./word-list.ts";

export function createExpansions(showCount: ShowCount): DictationList {
  const pack = createDeveloperPack(() => phrases.read());
  const phrases = createWordList<Expansion>({
    tab: "expansions",
    texts: ["trigger", "expanded_text", "source"],
    rowElement: expansionRow,
    empty: emptyState(
      "No expansions yet",
      "Save text you type often, like your email, an address or a sign-off, and say a short phrase to get it.",
    ),
    showCount,
    changed: pack.showFor,
  });

  function expansionRow(expansion: Expansion): HTMLElement {
    const { id, trigger, expanded_text } = expansion;
    const [first, ...others] = expanded_text.split("\n");
    const off = h("span", { class: "t-badge" }, "Off");
    const toggle = switchButton(`Use “${trigger}”`, expansion.enabled === 1, turn);
    const row = h(
      "div",
      { class: "dictation-row", "data-id": id, "data-search": searchText(trigger, expanded_text) },
      h(
        "div",
        { class: "dictation-row__text" },
        h("div", { class: "dictation-row__title" }, h("span", {}, `“${trigger}”`), off),
        h("div", { class: "dictation-row__sub" }, others.length > 0 ? `${first}…` : first),
      ),
      h(
        "span",
        { class: "dictation-row__tools" },
        rowAction("pencil", "Edit", `Edit “${trigger}”`, () => openSheet(expansion)),
        rowAction("more", "More", `More for “${trigger}”`, (event) => openMore(event)),
      ),
      toggle,
    );

    function draw(): void {
      const isOn = Boolean(expansion.enabled);
      toggle.ariaChecked = String(isOn);
      off.hidden = isOn;
      row.classList.toggle("is-off", !isOn);
    }

    async function turn(isOn: boolean): Promise<void> {
      toggle.ariaChecked = String(isOn);
      toggle.disabled = true;
      try {
        const saved = fieldsOf(await apiSend("PUT", `/api/expansions/${id}`, { enabled: isOn }));
        expansion.enabled = saved.enabled ? 1 : 0;
      } catch (error) {
        showToast(whyNot(error, "Could not update expansion"), "error");
      }
      toggle.disabled = false;
      draw();
    }

    const remove = () =>
      phrases.remove(id, {
        title: `Delete “${trigger}”?`,
        text: "Saying it will no longer type the saved text.",
        notDeleted: "Could not delete expansion",
      });

    function openMore({ currentTarget, detail }: MouseEvent): void {
      const anchor = currentTarget as HTMLElement;
      const items = [
        { label: "Edit…", icon: "pencil" as const, act: () => openSheet(expansion) },
        "-" as const,
        {
          label: "Delete expansion…",
          icon: "trash" as const,
          danger: true,
          act: remove,
        },
      ];
      menu.toggle(anchor, () =>
        menu.open({ anchor, items, placement: "bottom-end", keyboard: detail === 0 }),
      );
    }

    draw();
    return row;
  }

  function openSheet(expansion?: Expansion): void {
    const phrase = lineField(expansion?.trigger ?? "", "my email address");
    const text = h("textarea", {
      class: "t-field",
      rows: 4,
      maxlength: 10_000,
      placeholder: "ada@example.com",
    });
    text.value = expansion?.expanded_text ?? "";
    const forget = expansion ? undefined : keepTyped("tamsel_expansion_unsaved", phrase, text);
    openEntrySheet({
      title: expansion ? "Edit expansion" : "Add an expansion",
      text: "Say the phrase while dictating and Tamsel types the text instead.",
      fields: [
        {
          label: "Spoken phrase",
          input: phrase,
          note: "Pick a phrase you would not say by accident.",
          missing: "Enter the phrase you will say.",
        },
        { label: "Text to type", input: text, missing: "Enter the text it should expand to." },
      ],
      submit: expansion ? "Save changes" : "Add expansion",
      notSaved: "Could not save that expansion.",
      async save([trigger, expanded_text]) {
        await phrases.save(expansion?.id, { trigger, expanded_text });
        forget?.();
      },
    });
  }

  return {
    element: h("div", {}, pack.element, ...phrases.elements),
    open: phrases.open,
    search: phrases.search,
    add: () => openSheet(),
  };
}
