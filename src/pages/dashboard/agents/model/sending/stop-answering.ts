/** Stopping a chat's work: for good, or to send a waiting message next. */
import { productEvent } from "../../../../shared/product-events.ts";
import { spaceOfChat } from "../chats/listed-chats.ts";
import { answerWithin } from "../late-answers.ts";
import { running } from "../live/running.ts";
import { flashNote } from "../notes.ts";
import { redraw } from "../redraw.ts";
import { outbox } from "./outbox.ts";
import { refreshChatProcesses } from "./process-poll.ts";
import { findQueued, nextQueued, putFirst, stopAsking, unparkQueue } from "./queue.ts";
import { runTurns } from "./run-turns.ts";
import { endStopHold, isAnswering, processesToStop, queueFor } from "./send-state.ts";
import type { ComposerMessage } from "./unsent.ts";

/** How long the stop square stays busy for work that doesn't end, before it can be pressed again. */
const STOP_HOLD_MS = 10_000;

/** Send now: the message goes next, and the running turn is stopped for it. */
export async function steerTo(chatId: string, message: ComposerMessage): Promise<void> {
  const space = spaceOfChat(chatId);
  if (!space || outbox.steering.has(chatId) || !findQueued(chatId, message.id)) return;
  stopAsking(message);
  unparkQueue(chatId);
  putFirst(chatId, message);

  if (!isAnswering(chatId)) {
    if (nextQueued(chatId) === message) await runTurns(space, { id: chatId }, message);
    return;
  }
  outbox.steering.add(chatId);
  const stopped = await stopAnswering(chatId, "steer");
  if (stopped) productEvent("agent_message_steered", { queue_depth: queueFor(chatId).length });
}

/** Returns whether the stop went through. The main process knows what runs, also after this page was reloaded. */
export async function stopAnswering(chatId: string, intent?: "steer"): Promise<boolean> {
  const space = spaceOfChat(chatId);
  if (!space || running.stoppingChats.has(chatId)) return false;
  running.stoppingChats.add(chatId);
  redraw.composer();

  const asked = window.zpAgent.chatStop({ repoPath: space.path, chatId, intent });
  const answer = await answerWithin(STOP_HOLD_MS, asked);
  running.stoppingChats.delete(chatId);
  if (!answer?.ok) {
    outbox.steering.delete(chatId);
    flashNote(answer?.error || "Could not stop this chat's processes.", "error");
  } else if (!intent || outbox.steering.has(chatId)) holdStopping(chatId);
  redraw.composer();
  void refreshChatProcesses();
  return answer?.ok === true;
}

function holdStopping(chatId: string): void {
  endStopHold(chatId);
  if (!isAnswering(chatId) && !processesToStop(chatId)) return;
  const giveUp = () => {
    endStopHold(chatId);
    redraw.composer();
  };
  running.stopRequested.set(chatId, window.setTimeout(giveUp, STOP_HOLD_MS));
}
