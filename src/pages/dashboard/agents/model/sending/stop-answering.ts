/** Stopping a chat's work: for good, or to send a waiting message next. */
import type { StopScope } from "../../../../../common/contract/turns.ts";
import { productEvent } from "../../../../shared/product-events.ts";
import { spaceOfChat } from "../chats/listed-chats.ts";
import { tabIsClosed } from "../chats/tab-memory.ts";
import { answerWithin } from "../late-answers.ts";
import { flashNote } from "../notes.ts";
import { announce } from "../view-events.ts";
import {
  chatsAtWork,
  letJobGo,
  parkQueue,
  putFirst,
  STOP_HOLD_MS,
  sendNext,
  stopAsked,
  stopAsking,
  stopFailed,
  stopTaken,
  takeUpQueue,
  unparkFrom,
} from "../work/chat-work.ts";
import {
  findQueued,
  isAnswering,
  isJobWaiting,
  nextQueued,
  queueFor,
  steeredTo,
} from "../work/send-state.ts";
import type { ComposerMessage } from "../work/unsent.ts";
import { refreshChatProcesses } from "./process-poll.ts";
import { runTurns } from "./run-turns.ts";

/** Send now: the message goes next, and the running turn is stopped for it, unless it only waits for a job. */
export async function steerTo(chatId: string, message: ComposerMessage): Promise<void> {
  const space = spaceOfChat(chatId);
  if (!space || steeredTo(chatId) || !findQueued(chatId, message.id)) return;
  stopAsking(message);
  if (message.parked) unparkFrom(chatId, message);
  putFirst(chatId, message);

  if (!isAnswering(chatId)) {
    if (nextQueued(chatId) === message) await runTurns(space, { id: chatId }, message);
    return;
  }
  if (isJobWaiting(chatId)) return sendPastJob(chatId, message);
  sendNext(chatId, message);
  const stopped = await stopAnswering(chatId, "answer", { forMessage: true });
  if (stopped) productEvent("agent_message_steered", { queue_depth: queueFor(chatId).length });
}

/** Sends the next queued message if the chat's turn only waits for a job. */
export function sendNextPastJob(chatId: string): void {
  const next = nextQueued(chatId);
  if (!isJobWaiting(chatId) || !next) return;
  if (tabIsClosed(chatId)) parkQueue(chatId, "held");
  else void sendPastJob(chatId, next);
}

/** For a page that was just loaded. Messages that wait for a turn are sent after it, if it still runs. */
export function takeUpQueues(): void {
  for (const chatId of chatsAtWork().keys()) {
    takeUpQueue(chatId, { goesOn: isAnswering(chatId) });
    sendNextPastJob(chatId);
  }
}

/**
 * Sends a queued message while its chat only waits for a job. The waiting turn is ended, and the job runs on.
 */
export async function sendPastJob(chatId: string, message: ComposerMessage): Promise<void> {
  const space = spaceOfChat(chatId);
  if (!space) return;
  letJobGo(chatId, true);
  announce({ kind: "job-send", chatId });
  await window.zpAgent.chatRelease({ chatId }).catch(() => {});
  letJobGo(chatId, false);
  if (!findQueued(chatId, message.id)) return;
  // Stop may have come meanwhile.
  if (isAnswering(chatId) || message.parked) announce({ kind: "steer-dropped", chatId });
  else await runTurns(space, { id: chatId }, message);
}

/**
 * Returns whether the stop went through. What it ends is up to the main process, which knows what runs even
 * after this page was reloaded. While an answer is being written, only that is ended.
 */
export async function stopAnswering(
  chatId: string,
  ends: StopScope,
  { forMessage = false } = {},
): Promise<boolean> {
  const space = spaceOfChat(chatId);
  const stop = space && stopAsked(chatId, { forMessage });
  if (!stop) return false;

  const asked = window.zpAgent.chatStop({ repoPath: space.path, chatId, ends });
  const answer = await answerWithin(STOP_HOLD_MS, asked);
  if (answer?.ok) stopTaken(chatId, stop, { endsJobs: Boolean(answer.cancelling) });
  else {
    stopFailed(chatId, stop);
    flashNote(answer?.error || "Could not stop this chat's processes.", "error");
  }
  void refreshChatProcesses();
  return answer?.ok === true;
}
