/** The card that adds the ready-made expansions for coding, and takes them away again. */
import type { Expansion } from "../../../common/contract/records/dictation-lists.ts";
import { fieldsOf, listOf, numberOf } from "../../../common/rules/loose-json.ts";
import { h, setText } from "../../design/elements.ts";
import { inlineResult } from "../../design/hud.ts";
import { iconElement } from "../../design/icons.ts";
import { apiSend, getJSON } from "../../shared/backend-calls.ts";
import { countLabel } from "../../shared/formats.ts";
import { rowButton } from "../../shared/settings-rows.ts";
import { whyNot } from "./page-parts.ts";

const PATH = "/api/expansions/developer-pack";
const ABOUT = "Ready-made shortcuts for coding.";

export interface DeveloperPackCard {
  element: HTMLElement;
  /** Shows the button that fits the expansions that were last read. */
  showFor(expansions: readonly Expansion[]): void;
}

export function createDeveloperPack(readAgain: () => Promise<void>): DeveloperPackCard {
  const line = h("div", { class: "dictation-row__sub" }, ABOUT);
  const result = h("span", {});
  const add = rowButton("Add pack", () => run(add, "POST", "Could not add the developer pack", addedWords));
  const remove = rowButton("Remove pack", () =>
    run(remove, "DELETE", "Could not remove the developer pack", removedWords),
  );
  let hasSize = false;
  add.hidden = true;
  remove.hidden = true;

  async function run(
    button: HTMLButtonElement,
    method: "POST" | "DELETE",
    otherwise: string,
    words: (answer: unknown) => string,
  ): Promise<void> {
    button.disabled = true;
    try {
      const answer = await apiSend(method, PATH);
      await readAgain();
      inlineResult(result, words(answer));
    } catch (error) {
      inlineResult(result, whyNot(error, otherwise), { error: true });
    }
    button.disabled = false;
  }

  /** Adds the number of expansions to the line, if the backend tells it. */
  async function readSize(): Promise<void> {
    const total = numberOf(fieldsOf(await getJSON(PATH).catch(() => null)).total);
    hasSize = total > 0;
    if (hasSize) setText(line, `${ABOUT} Adds ${total} expansions you can edit or delete like any other.`);
  }

  return {
    element: h(
      "div",
      { class: "t-group dictation-pack" },
      iconElement("terminal"),
      h(
        "div",
        { class: "dictation-row__text" },
        h("div", { class: "dictation-row__title" }, "Developer pack"),
        line,
      ),
      result,
      add,
      remove,
    ),
    showFor(expansions) {
      const hasPack = expansions.some(({ source }) => source?.startsWith("devpack"));
      add.hidden = hasPack;
      remove.hidden = !hasPack;
      if (!hasSize) void readSize();
    },
  };
}

function addedWords(answer: unknown): string {
  const { added, skipped } = fieldsOf(answer);
  const words = `Added ${countLabel(listOf(added).length, "expansion")}`;
  return numberOf(skipped) > 0 ? `${words} (${numberOf(skipped)} already existed)` : words;
}

function removedWords(answer: unknown): string {
  return `Removed ${countLabel(numberOf(fieldsOf(answer).deleted), "pack expansion")}`;
}
