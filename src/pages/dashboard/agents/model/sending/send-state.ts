/** What each chat is doing, as far as sending cares. Any number of chats answer at once. */

import type { LiveTurn } from "../live/live-turn.ts";
import { running } from "../live/running.ts";
import { redraw } from "../redraw.ts";
import { outbox } from "./outbox.ts";
import type { ComposerMessage } from "./unsent.ts";

type ChatId = string | null | undefined;

export function isAnswering(chatId: ChatId): boolean {
  return running.answering.has(chatId ?? "");
}

export function anyAnswering(): boolean {
  return running.answering.size > 0;
}

export function isJobWaiting(chatId: ChatId): boolean {
  return running.jobWaiting.has(chatId ?? "");
}

export function streamingFor(chatId: ChatId): LiveTurn | undefined {
  return running.streamingByChat.get(chatId ?? "");
}

/** Oldest first. Only queue.ts changes it, because the stored copy has to follow. */
export function queueFor(chatId: ChatId): readonly ComposerMessage[] {
  return outbox.queued.get(chatId ?? "") ?? [];
}

/** Nothing is under way that would send the chat's waiting messages by itself. */
export function queueIsHeld(chatId: string): boolean {
  const { answering, sendsInFlight } = running;
  const { steering, completedQueues, betweenTurns } = outbox;
  return ![answering, sendsInFlight, steering, completedQueues, betweenTurns].some((chats) =>
    chats.has(chatId),
  );
}

/** The last read of the chat's processes found a turn or a job. */
export function processesToStop(chatId: ChatId): boolean {
  const processes = running.processesByChat.get(chatId ?? "");
  return processes !== undefined && (processes.busy || processes.jobs.length > 0);
}

export function setSending(sending: boolean, chatId: string): void {
  if (!chatId) return;
  if (sending) running.answering.add(chatId);
  else {
    running.answering.delete(chatId);
    endStopHold(chatId);
    // Read during the turn, the report would keep the stop square up until the next poll.
    const processes = running.processesByChat.get(chatId);
    if (processes) processes.busy = false;
  }
  redraw.composer();
  redraw.lists();
}

export function endStopHold(chatId: string): void {
  clearTimeout(running.stopRequested.get(chatId));
  running.stopRequested.delete(chatId);
}
