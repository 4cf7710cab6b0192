/** Expansions: short phrases that type a saved text when they are said. */
import type { Expansion } from "../../contract/records/dictation-lists.ts";
import { h } from "../../design/elements.ts";
import { menu } from "../../design/menu.ts";
import { fieldsOf } from "../../rules/loose-json.ts";
import { apiSend, getJSON } from "../shared/backend-calls.ts";
import { switchButton } from "../shared/settings-rows.ts";
import { showToast } from "../shared/toast.ts";
import { createDeveloperPack } from "./developer-pack.ts";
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

export function createExpansions(showCount: ShowCount): DictationList {
  const list = h("div", { class: "t-group dictation-rows" });
  const empty = emptyState(
    "No expansions yet",
    "Save text you type often, like your email, an address or a sign-off, and say a short phrase to get it.",
  );
  const pack = createDeveloperPack(read);
  const element = h("div", {}, pack.element, list, empty);
  let rows: Expansion[] = [];
  let hasRead = false;
  let query = "";

  /** A failure is no news: the backend may still be starting, and the next opening reads again. */
  async function read(): Promise<void> {
    const paths = ["/api/expansions", "/api/expansions/developer-pack"];
    const answers = await Promise.all(paths.map(getJSON)).catch(() => null);
    if (!answers) return;
    hasRead = true;
    pack.setSize(Number(fieldsOf(answers[1]).total));
    rows = rowsOf<Expansion>(answers[0], { texts: ["trigger", "expanded_text", "source"] });
    list.replaceChildren(...rows.map(expansionRow));
    listChanged();
  }

  function listChanged(): void {
    list.hidden = rows.length === 0;
    empty.hidden = rows.length > 0;
    pack.showFor(rows);
    showCount("expansions", rows.length);
    filterRows(list, query);
  }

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

    function openMore({ currentTarget, detail }: MouseEvent): void {
      const anchor = currentTarget as HTMLElement;
      const items = [
        { label: "Edit…", icon: "pencil" as const, act: () => openSheet(expansion) },
        "-" as const,
        {
          label: "Delete expansion…",
          icon: "trash" as const,
          danger: true,
          act: () => remove(expansion, row),
        },
      ];
      menu.toggle(anchor, () =>
        menu.open({ anchor, items, placement: "bottom-end", keyboard: detail === 0 }),
      );
    }

    draw();
    return row;
  }

  function remove({ id, trigger }: Expansion, row: HTMLElement): void {
    confirmDeletion(`Delete “${trigger}”?`, "Saying it will no longer type the saved text.", async () => {
      try {
        await apiSend("DELETE", `/api/expansions/${id}`);
        row.remove();
        rows = rows.filter((one) => one.id !== id);
        listChanged();
      } catch (error) {
        showToast(whyNot(error, "Could not delete expansion"), "error");
      }
    });
  }

  function openSheet(expansion?: Expansion): void {
    const text = h("textarea", {
      class: "t-field",
      rows: 4,
      maxlength: 10_000,
      placeholder: "ada@example.com",
    });
    text.value = expansion?.expanded_text ?? "";
    openEntrySheet({
      title: expansion ? "Edit expansion" : "Add an expansion",
      text: "Say the phrase while dictating and Tamsel types the text instead.",
      fields: [
        {
          label: "Spoken phrase",
          input: lineField(expansion?.trigger ?? "", "my email address"),
          note: "Pick a phrase you would not say by accident.",
          missing: "Enter the phrase you will say.",
        },
        { label: "Text to type", input: text, missing: "Enter the text it should expand to." },
      ],
      submit: expansion ? "Save changes" : "Add expansion",
      notSaved: "Could not save that expansion.",
      async save([trigger, expanded_text]) {
        const words = { trigger, expanded_text };
        const saved = expansion
          ? await apiSend("PUT", `/api/expansions/${expansion.id}`, words)
          : await apiSend("POST", "/api/expansions", words);
        await read();
        flash(list.querySelector<HTMLElement>(`[data-id="${expansion?.id ?? Number(fieldsOf(saved).id)}"]`));
      },
    });
  }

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
