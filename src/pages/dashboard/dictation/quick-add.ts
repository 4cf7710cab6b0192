import type { Dashboard } from "../../shared/screen.ts";

/** Carries a `DictionaryQuickAdd`. It is sent once the Dictation screen is there to hear it. */
export const QUICK_ADD_EVENT = "tamsel:dictionary-quick-add";

/** A word that was selected in any app, with the key for it, is offered to the Dictionary. */
export function followQuickAdd({ showView }: Pick<Dashboard, "showView">): void {
  window.zpDash.onDictionaryQuickAdd(async (selection) => {
    await showView("dictionary");
    window.dispatchEvent(new CustomEvent(QUICK_ADD_EVENT, { detail: selection }));
  });
}
