/** What becomes of the words in the box: the first message of a new chat, a queued message, or a turn of its own. */
import type { ProjectSpace } from "../../../contract/records/project.ts";
import { switches } from "../../shared/switches.ts";
import { createUntitledAgent } from "../model/chats/new-chat.ts";
import { activeChatRecord, activeSpace, type ShownChat } from "../model/chats/selection.ts";
import { NO_CHAT, refuseWithoutAgent } from "../model/chats/start-chat.ts";
import { TamselConnectors } from "../model/connectors.ts";
import { ownState } from "../model/own-state.ts";
import { focusedPane } from "../model/panes.ts";
import { askAside, canAskAside, isPlainQuestion } from "../model/sending/ask-aside.ts";
import { canJoinLive, joinRunning } from "../model/sending/join-turn.ts";
import { outbox } from "../model/sending/outbox.ts";
import { enqueue, findQueued, nextQueued } from "../model/sending/queue.ts";
import { runTurns } from "../model/sending/run-turns.ts";
import { isAnswering, isJobWaiting, queueIsHeld } from "../model/sending/send-state.ts";
import { steerTo } from "../model/sending/stop-answering.ts";
import type { ComposerMessage } from "../model/sending/unsent.ts";
import { catalog } from "../model/settings/model-choices.ts";
import { state } from "../model/state.ts";
import { announce } from "../model/view-events.ts";
import { composerIsEmpty, takeComposer } from "./take-composer.ts";

export const sends = ownState(() => ({
  /** Chats (the empty id for one not made yet) whose send is waiting to take the box. */
  preparing: new Set<string>(),
}));

/** Resolves once the message is queued or refused, or its chat's turns are over. */
export async function sendMessage(): Promise<void> {
  const space = activeSpace();
  const pressedIn = state.activeChatId ?? NO_CHAT;
  const { preparing } = sends;
  // A first chat comes on screen before the send that makes it is done.
  if (!space || composerIsEmpty(focusedPane()) || preparing.has(pressedIn) || preparing.has(NO_CHAT)) return;

  preparing.add(pressedIn);
  const chatId = await chatToSendTo(space, pressedIn).finally(() => preparing.delete(pressedIn));
  const chat = activeChatRecord();
  // The box belongs to whichever chat is on screen after the waits.
  if (!chat || chat.id !== chatId) return;
  const message = takeComposer();
  if (message) await sendTaken(space, chat, message);
}

/** Sends a message to the chat on screen, or puts it in its queue. The box is left alone. */
export async function sendTaken(
  space: ProjectSpace,
  chat: NonNullable<ShownChat>,
  message: ComposerMessage,
): Promise<void> {
  const othersGoFirst = nextQueued(chat.id) && !queueIsHeld(chat.id);
  if (!isAnswering(chat.id) && !othersGoFirst) return runTurns(space, chat, message);

  // Queued before anything else is tried, so an attempt that fails or hangs leaves it there.
  enqueue(chat.id, message);
  announce({ kind: "message-placed", chatId: chat.id });
  if (!isAnswering(chat.id)) return;
  if (isJobWaiting(chat.id)) await sendPastJob(space, chat, message);
  else if (canJoinLive(chat))
    await (canAskAside(message) && isPlainQuestion(message) ? askAside : joinRunning)(space, chat, message);
  else if (switches.agentSendNow) await steerTo(chat.id, message);
  else if (canAskAside(message)) await askAside(space, chat, message);
}

async function chatToSendTo(space: ProjectSpace, pressedIn: string): Promise<string | undefined> {
  if (!catalog.choices.length) await catalog.request;
  const moved = state.activeSpaceId !== space.id || (state.activeChatId ?? NO_CHAT) !== pressedIn;
  if (moved || refuseWithoutAgent()) return undefined;
  const chatId = pressedIn || (await createUntitledAgent())?.id;
  // An account that was turned on a moment ago goes with the message.
  await TamselConnectors.settled();
  return chatId;
}

/** The job keeps running; only the turn that waits on it ends. */
async function sendPastJob(
  space: ProjectSpace,
  chat: { id: string },
  message: ComposerMessage,
): Promise<void> {
  outbox.jobSending.add(chat.id);
  announce({ kind: "job-send", chatId: chat.id });
  await window.zpAgent.chatRelease({ chatId: chat.id }).catch(() => {});
  outbox.jobSending.delete(chat.id);
  if (!findQueued(chat.id, message.id)) return;
  if (isAnswering(chat.id)) announce({ kind: "steer-dropped", chatId: chat.id });
  else await runTurns(space, chat, message);
}
