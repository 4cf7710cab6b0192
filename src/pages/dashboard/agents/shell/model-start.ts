/** How the model comes to know what is stored, and stays current. */

import { slowerAtRest } from "../../../design/resting-motion.ts";
import { restoreDraft } from "../model/chats/message-box.ts";
import { applyChatEvent } from "../model/live/chat-events.ts";
import { focusedPane } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import { PROCESS_POLL_MS, processPoll, refreshChatProcesses } from "../model/sending/process-poll.ts";
import { refreshLogins, takeLogins } from "../model/settings/logins.ts";
import { bindModelCatalogRefresh, loadModelCatalog } from "../model/settings/model-catalog.ts";
import { followModelPrefs } from "../model/settings/new-chat-defaults.ts";
import { loadQueues } from "../model/work/chat-work.ts";

const RESTING_TICKS = 3;

export function keepModelCurrent(): void {
  const poll = () => processPoll.pending || refreshChatProcesses();
  setInterval(slowerAtRest(RESTING_TICKS, poll), PROCESS_POLL_MS);
  for (const event of ["focus", "tamsel:chat-shown"]) window.addEventListener(event, refreshChatProcesses);
  window.zpAgent.onChatEvent(applyChatEvent);
  window.zpAgent.onLoginChanged(refreshLogins);
  // Settings has read them, after a login was added, signed in or removed.
  window.addEventListener("tamsel:agent-logins", (event) => takeLogins((event as CustomEvent).detail.agents));
  window.addEventListener("tamsel:model-prefs-changed", () => {
    followModelPrefs();
    redraw.composer();
  });
  bindModelCatalogRefresh();
}

/** Brings back the words that were not sent when the page last ended. */
export function loadUnsent(): void {
  loadQueues();
  restoreDraft(focusedPane());
}

export async function loadModels(): Promise<void> {
  await loadModelCatalog();
  void refreshLogins();
}
