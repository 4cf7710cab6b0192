/** What becomes of a message that is ready: a turn of its own, a place in the queue, or a part of the running turn. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { switches } from "../../../../shared/switches.ts";
import type { ShownChat } from "../chats/selection.ts";
import { announce } from "../view-events.ts";
import { enqueue, workOf } from "../work/chat-work.ts";
import { isAnswering, isJobWaiting, isStopping, nextQueued, streamingFor } from "../work/send-state.ts";
import type { ComposerMessage } from "../work/unsent.ts";
import { askAside, canAskAside, isPlainQuestion } from "./ask-aside.ts";
import { canJoinLive, joinRunning } from "./join-turn.ts";
import { runTurns } from "./run-turns.ts";
import { sendPastJob, steerTo } from "./stop-answering.ts";

/** Sends a message to the chat on screen, or puts it in its queue. The box is left alone. */
export async function sendTaken(
  space: ProjectSpace,
  chat: NonNullable<ShownChat>,
  message: ComposerMessage,
): Promise<void> {
  // A correction that is on its way goes first.
  const isFree = !isAnswering(chat.id) && !nextQueued(chat.id) && workOf(chat.id).replacing.length === 0;
  if (isFree) return runTurns(space, chat, message);

  // Queued before anything else is tried, so an attempt that fails or hangs leaves it there.
  enqueue(chat.id, message);
  announce({ kind: "message-placed", chatId: chat.id });
  // The message is sent by itself, after those that wait already or after the turn that is being stopped.
  if (!isAnswering(chat.id) || isStopping(chat.id)) return;
  if (isJobWaiting(chat.id)) await sendPastJob(chat.id, message);
  // The turn stands still at a card, and doesn't follow what the user has chosen for this message.
  else if (streamingFor(chat.id)?.hasNewChoice && workOf(chat.id).asksUser) await steerTo(chat.id, message);
  else if (canJoinLive(chat))
    await (canAskAside(message) && isPlainQuestion(message) ? askAside : joinRunning)(space, chat, message);
  else if (switches.agentSendNow) await steerTo(chat.id, message);
  else if (canAskAside(message)) await askAside(space, chat, message);
}
