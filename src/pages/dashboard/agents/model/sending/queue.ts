/** Each chat's messages that wait for its agent. */
import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import { type AgentCli, cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { productEvent } from "../../../../shared/product-events.ts";
import { rememberComposer } from "../chats/draft-edits.ts";
import { draftOf, focusComposer, readComposer, replaceDraft } from "../chats/message-box.ts";
import { running } from "../live/running.ts";
import { paneForChat } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { announce } from "../view-events.ts";
import { paragraphs } from "./composer-message.ts";
import { outbox } from "./outbox.ts";
import { saveQueues } from "./queue-store.ts";
import { queueFor } from "./send-state.ts";
import type { ComposerMessage } from "./unsent.ts";

export function enqueue(chatId: string, message: ComposerMessage): void {
  setQueue(chatId, [...queueFor(chatId), message]);
  productEvent("agent_message_queued", { queue_depth: queueFor(chatId).length });
}

/** Makes the message the one that goes next, whether it was in the queue or not. */
export function putFirst(chatId: string, message: ComposerMessage): void {
  setQueue(chatId, [message, ...without(chatId, message.id)]);
}

/** The first message that may go by itself. */
export function nextQueued(chatId: string): ComposerMessage | undefined {
  return queueFor(chatId).find((message) => !message.parked && !message.joining);
}

export function findQueued(chatId: string, id: string): ComposerMessage | undefined {
  return queueFor(chatId).find((message) => message.id === id);
}

export function leaveQueue(chatId: string, id: string): void {
  setQueue(chatId, without(chatId, id));
}

/** The user takes a message back. False when it is gone already. */
export function removeQueued(chatId: string, message: ComposerMessage): boolean {
  const place = queueFor(chatId).indexOf(message);
  if (place < 0) return false;
  if (place === 0 && outbox.steering.delete(chatId)) announce({ kind: "steer-dropped", chatId });
  leaveQueue(chatId, message.id);
  return true;
}

/** Moves a waiting message into a chat's draft, after what is there already. */
export function editQueued(chatId: string, message: ComposerMessage, intoChatId = chatId): void {
  if (!removeQueued(chatId, message)) return;
  const pane = paneForChat(intoChatId);
  const { text, attachments, pastes } = pane ? readComposer(pane) : draftOf(intoChatId);
  if (pane) rememberComposer(pane);
  replaceDraft(intoChatId, {
    text: paragraphs(text.trim(), message.text),
    attachments: [...attachments, ...message.attachments],
    pastes: [...pastes, ...message.pastes],
  });
  // The user may have moved on while the agent gave the message back.
  if (pane?.isFocused) focusComposer();
}

/** From now on the queue drains as if it had been written in this run of the app. */
export function unparkQueue(chatId: string): void {
  for (const message of queueFor(chatId)) message.parked = false;
  saveQueues();
}

/** The messages that wait for one agent go to another. Each keeps its mode. */
export function redirectQueue(chatId: string, from: AgentCli, settings: Partial<ComposerSettings>): void {
  for (const message of queueFor(chatId)) {
    const { coderChoiceId, mode } = message.settings;
    if (cliOf(coderChoiceId ?? "") === from) message.settings = { ...settings, ...(mode && { mode }) };
  }
  saveQueues();
}

/** The message is saved in its chat: the agent read it in mid-turn, or its own turn began. */
export function takeJoined(chatId: string, id: string): void {
  outbox.handedOver.delete(id);
  leaveQueue(chatId, id);
}

/** The running turn did not take the message. It waits for one of its own. */
export function returnJoined(chatId: string, id: string): void {
  const message = findQueued(chatId, id);
  if (!message) return;
  message.joining = false;
  outbox.handedOver.delete(id);
  saveQueues();
  redraw.composer();
}

/** A turn that no loop of this window stands behind needs its queue handed on. */
export function noteTurnEnd(chatId: string, goesOn: boolean): void {
  const due =
    goesOn && !running.sendsInFlight.has(chatId) && queueFor(chatId).some((message) => !message.parked);
  if (due) outbox.completedQueues.add(chatId);
  else outbox.completedQueues.delete(chatId);
}

/** Drops all unsent messages of a chat that was deleted. */
export function forgetQueue(chatId: string): void {
  const { handedOver } = outbox;
  for (const [id, entry] of handedOver) if (entry.chatId === chatId) handedOver.delete(id);
  setQueue(chatId, []);
}

/** The message goes another way, so its side run is not needed. */
export function stopAsking(message: ComposerMessage): void {
  if (!message.asking) return;
  message.asking = false;
  window.zpAgent.chatSideCancel({ askId: message.id }).catch(() => {});
}

function without(chatId: string, id: string): ComposerMessage[] {
  return queueFor(chatId).filter((message) => message.id !== id);
}

function setQueue(chatId: string, messages: ComposerMessage[]): void {
  for (const message of queueFor(chatId)) if (!messages.includes(message)) stopAsking(message);
  if (messages.length) outbox.queued.set(chatId, messages);
  else outbox.queued.delete(chatId);
  saveQueues();
  redraw.composer();
  // In an empty chat the queue takes the welcome's place.
  redraw.chatLive(chatId);
}
