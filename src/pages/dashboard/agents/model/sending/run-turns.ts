/**
 * One chat's turns, one after another: the message given, then what has queued up behind it. At every step a message is
 * in the queue, handed over or in its chat, so that none is lost. What the user sees of this is left to the parts
 * that hear it announced.
 */
import type { ChatAddress, TurnOutcome } from "../../../../../common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { refreshChats } from "../chats/chat-list-loading.ts";
import { loadChat } from "../chats/chat-loading.ts";
import { findChat } from "../chats/listed-chats.ts";
import { chatIsWatched, markChatRead } from "../chats/read-marks.ts";
import { tabIsClosed } from "../chats/tab-memory.ts";
import { answerWithin } from "../late-answers.ts";
import { newLiveTurn } from "../live/live-turn.ts";
import { running } from "../live/running.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { announce } from "../view-events.ts";
import { hasAudio } from "./composer-message.ts";
import { handOver, settleHandOvers, takeBack } from "./hand-over.ts";
import { outbox } from "./outbox.ts";
import { editQueued, leaveQueue, nextQueued, putFirst, takeJoined } from "./queue.ts";
import { isAnswering, queueFor, setSending, streamingFor } from "./send-state.ts";
import type { ComposerMessage } from "./unsent.ts";

type Outcome = TurnOutcome & { lost?: true };

const LOST: Outcome = {
  ok: false,
  lost: true,
  error: "Tamsel lost track of this turn. The agent is no longer running. Send a message to carry on.",
};

const READ_TIMEOUT_MS = 15_000;

export async function runTurns(
  space: ProjectSpace,
  { id: chatId }: { id: string },
  first: ComposerMessage,
): Promise<void> {
  if (isAnswering(chatId)) return putFirst(chatId, first);

  const address = { repoPath: space.path, chatId };
  let message: ComposerMessage | undefined = first;
  while (message) {
    const outcome = await sendTurn(address, message);
    if (outcome.refused) return refuse(chatId, message, outcome);
    message = await finishTurn(address, message, outcome);
  }
  announce({ kind: "sends-over", chatId });
}

async function sendTurn(address: ChatAddress, message: ComposerMessage): Promise<Outcome> {
  const { chatId } = address;
  const live = { ...newLiveTurn(chatId), status: hasAudio(message.attachments) ? "Transcribing audio" : "" };
  running.streamingByChat.set(chatId, live);
  setSending(true, chatId);
  announce({ kind: "message-placed", chatId });

  const request = { ...handOver(address, message), suggested: message.suggested };
  leaveQueue(chatId, message.id);
  countSends(chatId, 1);
  const outcome = await window.zpAgent.chatSend(request).catch(() => LOST);
  countSends(chatId, -1);

  // The working line now stands for the turn that made the chat busy, or already for a later one.
  if (outcome.busy || (streamingFor(chatId) ?? live) !== live) return outcome;
  running.streamingByChat.delete(chatId);
  running.jobWaiting.delete(chatId);
  setSending(false, chatId);
  redraw.chatLive(chatId);
  return outcome;
}

async function refuse(chatId: string, message: ComposerMessage, outcome: Outcome): Promise<void> {
  const { error } = outcome;
  takeBack(chatId, message);
  announce({ kind: "send-refused", chatId, error, keptIn: "queue" });
  if (outcome.busy) {
    // The end of that turn may have been told already, or never be.
    outbox.completedQueues.add(chatId);
    return;
  }

  outbox.steering.delete(chatId);
  announce({ kind: "steer-dropped", chatId });
  await readFinishedChat(chatId);
  if (findChat(chatId)) return;
  // Nobody can see the queue of a chat that is gone.
  for (const orphan of queueFor(chatId)) editQueued(chatId, orphan, state.activeChatId ?? "");
  announce({ kind: "send-refused", chatId, error, keptIn: "box" });
}

/** Returns the message that goes next, if one does. */
async function finishTurn(
  address: ChatAddress,
  sent: ComposerMessage,
  outcome: Outcome,
): Promise<ComposerMessage | undefined> {
  const { chatId } = address;
  // Claimed before anything is awaited, or the poll could find the chat idle and hand the same queue on.
  const steeredTo = outbox.steering.delete(chatId) ? queueFor(chatId)[0] : undefined;
  const isAnswered = outcome.ok && !outcome.waitingForUser;
  const goesOn = () =>
    !tabIsClosed(chatId) &&
    (isAnswered || Boolean(outcome.stopped && steeredTo && queueFor(chatId).includes(steeredTo)));
  const hasRow = !outcome.lost && !outbox.handedOver.has(sent.id);
  announce({ kind: "send-ended", chatId, outcome, hasRow });

  if (goesOn() && nextQueued(chatId)) outbox.betweenTurns.add(chatId);
  if (outcome.ok) takeJoined(chatId, sent.id);
  else await settleHandOvers(address, [sent]);
  await readFinishedChat(chatId);
  // One that was still on its way into the turn has missed it.
  await settleHandOvers(
    address,
    queueFor(chatId).filter(({ joining }) => joining),
  );
  outbox.betweenTurns.delete(chatId);
  redraw.composer();

  // A turn that began during the reads takes the queue over.
  if (isAnswering(chatId)) return undefined;
  if (goesOn()) return nextQueued(chatId);
  announce({ kind: "queue-held", chatId, waiting: queueFor(chatId).length });
  return undefined;
}

/** Never fails and never hangs: the queue must go on whatever becomes of the reads. */
async function readFinishedChat(chatId: string): Promise<void> {
  const activeChatId = state.activeChatId;
  await answerWithin(READ_TIMEOUT_MS, loadChat(chatId, { live: true }));
  await answerWithin(READ_TIMEOUT_MS, refreshChats());
  if (chatIsWatched(chatId)) void markChatRead(chatId);
  if (state.activeChatId !== activeChatId) redraw.all();
  redraw.chatLive(chatId);
  redraw.lists();
}

function countSends(chatId: string, change: 1 | -1): void {
  const count = (running.sendsInFlight.get(chatId) ?? 0) + change;
  if (count > 0) running.sendsInFlight.set(chatId, count);
  else running.sendsInFlight.delete(chatId);
}
