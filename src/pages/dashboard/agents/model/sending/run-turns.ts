/**
 * Runs one chat's turns, one after another: first the given message, then those that have queued up. At every
 * step, a message is in the queue, in `handedOver` or in its chat, so that none is lost. What the user is
 * told is left to the parts of the view, which hear each step announced.
 */
import type { ChatAddress, TurnOutcome } from "../../../../../common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { refreshChatsBeside } from "../chats/chat-list-loading.ts";
import { loadChat } from "../chats/chat-loading.ts";
import { findChat } from "../chats/listed-chats.ts";
import { draftIdOf } from "../chats/message-box.ts";
import { chatIsWatched, markChatRead } from "../chats/read-marks.ts";
import { tabIsClosed } from "../chats/tab-memory.ts";
import { answerWithin } from "../late-answers.ts";
import { focusedPane } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { announce } from "../view-events.ts";
import {
  arrived,
  beginSending,
  leaveQueue,
  messageHandedOver,
  messageRefused,
  otherTurnRuns,
  parkQueue,
  putFirst,
  sendNext,
  turnEnded,
  turnSent,
  workOf,
} from "../work/chat-work.ts";
import { newLiveTurn } from "../work/live-turn.ts";
import { isAnswering, nextQueued, queueFor, streamingFor } from "../work/send-state.ts";
import type { ComposerMessage } from "../work/unsent.ts";
import { hasAudio } from "./composer-message.ts";
import { askAboutSettings } from "./folder-settings.ts";
import { rowOnItsWay, settleHandOvers, wordsOf } from "./hand-over.ts";
import { editQueued } from "./queue.ts";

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
  const endSending = beginSending(chatId);
  try {
    let message: ComposerMessage | undefined = first;
    while (message) {
      const outcome = await sendTurn(address, message);
      if (outcome.brings) {
        messageRefused(chatId, message);
        if (!(await askAboutSettings(outcome.brings))) return parkQueue(chatId, "held");
        // A schedule may have begun a turn meanwhile.
        if (isAnswering(chatId)) return sendNext(chatId, message);
        continue;
      }
      if (outcome.refused) return await refuse(chatId, message, outcome);
      await finishTurn(address, message, outcome);
      // Chosen only now: another loop may have waited for the same reads, and may have sent what was next.
      message = goesOn(chatId, outcome) ? nextQueued(chatId) : undefined;
    }
  } finally {
    endSending();
  }
  announce({ kind: "sends-over", chatId });
}

async function sendTurn(address: ChatAddress, message: ComposerMessage): Promise<Outcome> {
  const { chatId } = address;
  const asked = rowOnItsWay(message);
  const status = hasAudio(message.attachments) ? "Transcribing audio" : "";
  const live = { ...newLiveTurn(chatId), asked, status };
  turnSent(chatId, live);
  announce({ kind: "message-placed", chatId, asked });

  messageHandedOver(chatId, message);
  leaveQueue(chatId, message.id);
  const request = { ...wordsOf(address, message), suggested: message.suggested };
  const sending = window.zpAgent.chatSend(request);
  // The message leaves the page when this task ends. What it looks like is drawn while the main process works.
  void scheduler.postTask(redraw.now, { priority: "user-blocking" });
  const outcome = await sending.catch(() => LOST);

  if (outcome.busy) otherTurnRuns(chatId);
  // The turn's end may have been told already. What runs now may then be a later turn.
  else if (streamingFor(chatId) === live) turnEnded(chatId, outcome.ok && !outcome.waitingForUser);
  redraw.chatLive(chatId);
  return outcome;
}

async function refuse(chatId: string, message: ComposerMessage, outcome: Outcome): Promise<void> {
  const { error } = outcome;
  messageRefused(chatId, message);
  announce({ kind: "send-refused", chatId, error, keptIn: "queue" });
  // The other turn's end may have been told already, or never be, so the process poll sends the message.
  if (outcome.busy) return sendNext(chatId, message);

  parkQueue(chatId, "held");
  announce({ kind: "steer-dropped", chatId });
  await readFinishedChat(chatId);
  if (findChat(chatId)) return;
  // Nobody can see the queue of a chat that is gone.
  for (const orphan of queueFor(chatId)) editQueued(chatId, orphan, draftIdOf(focusedPane()));
  announce({ kind: "send-refused", chatId, error, keptIn: "box" });
}

async function finishTurn(address: ChatAddress, sent: ComposerMessage, outcome: Outcome): Promise<void> {
  const { chatId } = address;
  // What made this turn fail would most likely make the next one fail too.
  if (!outcome.ok && !outcome.stopped && !isAnswering(chatId)) parkQueue(chatId, "paused");
  const hasRow = !outcome.lost && !workOf(chatId).handedOver.includes(sent);
  announce({ kind: "send-ended", chatId, outcome, hasRow });

  // These messages were to join the turn, and came too late. Listed now: the next turn may begin during the
  // reads below, and messages that join that one are in time.
  const late = queueFor(chatId).filter(({ joining }) => joining);
  if (outcome.ok) arrived(chatId, sent.id);
  else await settleHandOvers(address, [sent]);
  await readFinishedChat(chatId);
  await settleHandOvers(address, late);
}

/**
 * Whether the loop sends the next message. If another turn has begun meanwhile, the queue waits for that one.
 */
function goesOn(chatId: string, { ok, waitingForUser }: Outcome): boolean {
  if (isAnswering(chatId)) return false;
  const endedWell = ok && !waitingForUser;
  if ((endedWell || nextQueued(chatId)) && !tabIsClosed(chatId)) return true;
  announce({ kind: "queue-held", chatId, waiting: queueFor(chatId).length });
  return false;
}

/** Never fails and never hangs: the queue must go on whatever becomes of the reads. */
async function readFinishedChat(chatId: string): Promise<void> {
  const activeChatId = state.activeChatId;
  await answerWithin(READ_TIMEOUT_MS, loadChat(chatId, { live: true }));
  await answerWithin(READ_TIMEOUT_MS, refreshChatsBeside(chatId));
  if (chatIsWatched(chatId)) void markChatRead(chatId);
  if (state.activeChatId !== activeChatId) redraw.all();
  redraw.chatLive(chatId);
  redraw.lists();
}
