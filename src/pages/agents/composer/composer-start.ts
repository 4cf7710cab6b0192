/** What the composer does once for the whole page. */

import { restoreDraft } from "../model/chats/message-box.ts";
import { redraw } from "../model/redraw.ts";
import { noteArrival } from "../model/sending/hand-over.ts";
import { PROCESS_POLL_MS, refreshChatProcesses } from "../model/sending/process-poll.ts";
import { loadQueues } from "../model/sending/queue-store.ts";
import { refreshLogins } from "../model/settings/logins.ts";
import { bindModelCatalogRefresh, loadModelCatalog } from "../model/settings/model-catalog.ts";
import { followModelPrefs } from "../model/settings/new-chat-defaults.ts";
import { state } from "../model/state.ts";
import { bindDictationState } from "./composer-dictation.ts";
import { bindComposerFocusWindow } from "./composer-focus.ts";
import { stopOnEscape } from "./composer-keys.ts";

export function bindComposerWindow(): void {
  // On the window, so that whatever else has a use for Escape comes first.
  window.addEventListener("keydown", stopOnEscape);
  setInterval(refreshChatProcesses, PROCESS_POLL_MS);
  for (const event of ["focus", "tamsel:chat-shown"]) window.addEventListener(event, refreshChatProcesses);
  window.zpAgent.onChatEvent(noteArrival);
  window.zpAgent.onLoginChanged(refreshLogins);
  window.addEventListener("tamsel:model-prefs-changed", () => {
    followModelPrefs();
    redraw.composer();
  });
  bindModelCatalogRefresh();
  bindComposerFocusWindow();
  bindDictationState();
}

/** Brings back the words that were not sent when the page last ended. */
export function loadComposerStores(): void {
  loadQueues();
  restoreDraft(state.draftChatId);
}

export async function loadModels(): Promise<void> {
  await loadModelCatalog();
  void refreshLogins();
}
