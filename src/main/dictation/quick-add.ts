/** Takes what is selected in the app in front to the Dictionary, as a word to add. */

import { zpDash } from "../../common/contract/app.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import type { Backend } from "../backend/index.ts";
import type { Host } from "../base/host.ts";

/** The backend may first wait until the shortcut's own keys are up. */
const SELECTION_MS = 1800;

type QuickAddHost = Pick<Host, "account" | "flags" | "mainWindow" | "pages" | "quit">;

export interface QuickAdd {
  quickAdd(): Promise<void>;
  isUnderWay(): boolean;
}

export function createQuickAdd(
  { account, flags, mainWindow, pages, quit }: QuickAddHost,
  { backend, isDictating }: { backend: Pick<Backend, "backendRequest">; isDictating(): boolean },
): QuickAdd {
  let isUnderWay = false;

  async function takeSelection(): Promise<void> {
    // Once a window of ours is in front, nothing is selected any more.
    const { status, data } = await backend.backendRequest(
      "GET",
      "/api/context/selection",
      undefined,
      SELECTION_MS,
    );
    const selection = fieldsOf(status === 200 && data);
    await mainWindow.openDashboard("dictionary", { userAsked: true, reason: "dictionary-shortcut" });
    // If the user has to sign in or to set up first, the selection is dropped: it may be private.
    const page = account.currentUser() && flags.isOnboarded() ? mainWindow.dashboard() : null;
    if (page)
      pages.pushTo(page, zpDash.members.onDictionaryQuickAdd, {
        text: textOf(selection.text),
        truncated: selection.truncated === true,
      });
  }

  async function quickAdd(): Promise<void> {
    // Opening the window would take the focus from the field that a dictation is for.
    if (isUnderWay || quit.isQuitting() || isDictating()) return;
    isUnderWay = true;
    try {
      await takeSelection();
    } finally {
      isUnderWay = false;
    }
  }

  return { quickAdd, isUnderWay: () => isUnderWay };
}
