/** The send arrow and the stop square. Drawn on every key, so it reads nothing but the page's own state. */

import { running } from "../model/live/running.ts";
import { isAnswering, isJobWaiting, processesToStop } from "../model/sending/send-state.ts";
import { state } from "../model/state.ts";
import { describe, part } from "./composer-elements.ts";
import { syncComposerPlaceholder } from "./placeholder.ts";
import { composerBox, composerIsEmpty } from "./take-composer.ts";

export function syncSendButton(): void {
  const chatId = state.activeChatId ?? "";
  const empty = composerIsEmpty();
  // Processes left over from a finished answer also keep the stop square on screen.
  const canStop = isAnswering(chatId) || processesToStop(chatId);
  // Tied to canStop, so a stop mark that outlasts the work can't leave the square stuck at
  // "Stopping...".
  const stopping = canStop && (running.stoppingChats.has(chatId) || running.stopRequested.has(chatId));
  // A waiting job doesn't count as queueing, since sendTaken releases the job to get the message
  // past it.
  const queueing = isAnswering(chatId) && !empty && !isJobWaiting(chatId);

  const arrow = part("agentSendBtn");
  // Words typed during an answer bring the arrow back beside the square. A paste that is still
  // saving leaves it visible but disabled.
  present(arrow, { shown: !(canStop && empty), live: !empty && !state.pastes.some(({ saving }) => saving) });
  arrow.classList.toggle("is-queueing", queueing);
  describe(arrow, queueing ? "Send. A question is answered now, a task waits its turn" : "Send");

  const square = part("agentStopBtn");
  present(square, { shown: canStop, live: !stopping });
  square.classList.toggle("is-working", !stopping);
  square.ariaBusy = String(stopping);
  describe(square, stopping ? "Stopping..." : stopTitle(chatId));

  syncComposerPlaceholder();
}

/** A button that goes or dies under the keyboard hands it to the box. */
function present(button: HTMLButtonElement, { shown, live }: { shown: boolean; live: boolean }): void {
  // Must come before the two lines below: once hidden or disabled, the button can lose the focus,
  // and this test would miss it.
  if (!(shown && live) && document.activeElement === button) composerBox().focus();
  button.hidden = !shown;
  button.disabled = !live;
}

/**
 * Jobs decide the words even during an answer. A chat without an entry counts as 0 jobs and gets
 * "Stop answering".
 */
function stopTitle(chatId: string): string {
  const jobs = running.processesByChat.get(chatId)?.jobs.length ?? 0;
  if (jobs > 1) return "Stop processes in this chat";
  return jobs === 1 ? "Stop process" : "Stop answering";
}
