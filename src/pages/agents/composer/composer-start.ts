/** What the composer does once for the whole page. */
import { redraw } from "../redraw.ts";
import { state } from "../shell/state.ts";
import { restoreDraft } from "../sidebar/message-box.ts";
import { bindDictationState } from "./composer-dictation.ts";
import { bindComposerFocusWindow } from "./composer-focus.ts";
import { stopOnEscape } from "./composer-keys.ts";
import { bindModelCatalogRefresh, loadModelCatalog } from "./models/model-catalog.ts";
import { noteArrival } from "./sending/hand-over.ts";
import { PROCESS_POLL_MS, refreshChatProcesses } from "./sending/process-poll.ts";
import { loadQueues } from "./sending/queue-store.ts";
import { refreshLogins } from "./settings/composer-logins.ts";
import { followModelPrefs } from "./settings/new-chat-defaults.ts";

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
