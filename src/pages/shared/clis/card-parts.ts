/** What the two cards about agents share. */
import "./cards.css";
import { type ModelPrefs, read, update } from "../../../common/rules/clis/agent-model-prefs.ts";
import { h } from "../../design/elements.ts";
import { readStored, writeStored } from "../page-store.ts";
import { group } from "../settings-rows.ts";

export const PREFS_CHANGED = "tamsel:model-prefs-changed";

const STORE = { getItem: readStored, setItem: writeStored };

export const readPrefs = () => read(STORE);

export function changePrefs(change: (prefs: ModelPrefs) => void): void {
  window.dispatchEvent(new CustomEvent(PREFS_CHANGED, { detail: { prefs: update(STORE, change) } }));
}

/** A group with buttons on its title's line, and a sentence at its top. */
export function groupWithTools(
  head: { title: string; words: string; intro: string },
  tools: HTMLElement[],
  content: HTMLElement,
): HTMLElement {
  const element = group(head, h("p", { class: "agent-card-intro" }, head.intro), content);
  element.classList.add("agent-card");
  element.firstElementChild!.after(h("div", { class: "agent-card-tools" }, ...tools));
  return element;
}
