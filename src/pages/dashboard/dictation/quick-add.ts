import type { Dashboard } from "../../shared/screen.ts";

/** The event's detail is a `DictionaryQuickAdd`. It is sent when the Dictation screen is there to hear it. */
export const QUICK_ADD_EVENT = "tamsel:dictionary-quick-add";

/** Offers a word to the Dictionary that the user selected in any app before pressing the key for it. */
export function followQuickAdd({ showView }: Pick<Dashboard, "showView">): void {
  window.zpDash.onDictionaryQuickAdd(async (selection) => {
    await showView("dictionary");
    window.dispatchEvent(new CustomEvent(QUICK_ADD_EVENT, { detail: selection }));
  });
}
