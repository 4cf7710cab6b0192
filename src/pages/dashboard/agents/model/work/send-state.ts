/** What the view asks most about a chat's work. Several chats may be at work at the same time. */
import { chatsAtWork, runningPhase, turnOf, workOf } from "./chat-work.ts";
import type { LiveTurn } from "./live-turn.ts";
import type { ComposerMessage } from "./unsent.ts";

type ChatId = string | null | undefined;

export function isAnswering(chatId: ChatId): boolean {
  return streamingFor(chatId) !== undefined;
}

export function anyAnswering(): boolean {
  return chatsAtWork()
    .values()
    .some((work) => turnOf(work) !== undefined);
}

/** The model is idle and only a job runs, so a message goes through at once. */
export function isJobWaiting(chatId: ChatId): boolean {
  return runningPhase(workOf(chatId)).is === "waiting";
}

/** The answer itself is being written, beside whatever else runs for the chat. */
export function isWriting(chatId: ChatId): boolean {
  return isAnswering(chatId) && !isJobWaiting(chatId);
}

export function isStopping(chatId: ChatId): boolean {
  return workOf(chatId).phase.is === "stopping";
}

export function streamingFor(chatId: ChatId): LiveTurn | undefined {
  return turnOf(workOf(chatId));
}

/** The chat's queue, with the next message first. */
export function queueFor(chatId: ChatId): readonly ComposerMessage[] {
  return workOf(chatId).queue;
}

export function findQueued(chatId: string, id: string): ComposerMessage | undefined {
  return queueFor(chatId).find((message) => message.id === id);
}

/** The first message that goes by itself. */
export function nextQueued(chatId: string): ComposerMessage | undefined {
  return queueFor(chatId).find((message) => !message.parked && !message.joining);
}

/** The message stands in its chat as not sent yet. */
export function isParked({ joining, asking, parked }: ComposerMessage): boolean {
  return !joining && !asking && Boolean(parked);
}

/** The message for which the running turn is being stopped, or has just been. */
export function steeredTo(chatId: string): ComposerMessage | undefined {
  const { phase, next } = workOf(chatId);
  return phase.is === "stopping" || phase.is === "resting" ? next : undefined;
}

/**
 * Whether a turn that ends now does so to make way for a message, which appears in the chat a moment later.
 */
export function makesWay(chatId: string): boolean {
  const phase = runningPhase(workOf(chatId));
  return steeredTo(chatId) !== undefined || (phase.is === "waiting" && phase.isLetGo);
}

/** The last read of the chat's processes found a turn or a job. */
export function processesToStop(chatId: ChatId): boolean {
  const { processes } = workOf(chatId);
  return processes !== undefined && (processes.busy || processes.jobs.length > 0);
}
