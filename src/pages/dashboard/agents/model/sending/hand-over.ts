/**
 * A message on its way to the main process stays on record until its row is seen in the chat. When no answer tells what
 * became of it (the call broke, the page was reloaded, the app died), the saved chat does.
 */
import type { ChatAddress, ChatWords } from "../../../../../common/contract/records/chat.ts";
import type { ChatEvent } from "../../../../../common/contract/records/chat-event.ts";
import type { ChatMessage } from "../../../../../common/contract/records/chat-message.ts";
import { answerWithin } from "../late-answers.ts";
import { keepChosenSettings } from "../settings/settings-changes.ts";
import { outbox } from "./outbox.ts";
import { findQueued, putFirst, returnJoined, takeJoined } from "./queue.ts";
import { saveQueues } from "./queue-store.ts";
import type { ComposerMessage } from "./unsent.ts";

const READ_TIMEOUT_MS = 10_000;
/** Whole exchanges. A read without a number ends after 500 rows, and an agent at work writes more than that. */
const EXCHANGES_READ = 50;

/** Puts the message on record, and answers what the main process is to be given. */
export function handOver(address: ChatAddress, message: ComposerMessage): ChatWords & { id: string } {
  outbox.handedOver.set(message.id, { chatId: address.chatId, message });
  saveQueues();
  const { id, body, shown, attachments, settings, connectorConnectionIds } = message;
  return { ...address, id, text: body, display: shown, attachments, settings, connectorConnectionIds };
}

/** The main process did not take the message. */
export function takeBack(chatId: string, message: ComposerMessage): void {
  outbox.handedOver.delete(message.id);
  putFirst(chatId, message);
}

export function noteArrival(event: ChatEvent): void {
  const id = event.kind === "message" && sendIdOf(event.message);
  if (!id) return;
  const sent = outbox.handedOver.get(id)?.message;
  if (sent && !sent.joining) keepChosenSettings(event.chatId, sent.settings);
  takeJoined(event.chatId, id);
}

export function unconfirmed(chatId: string): ComposerMessage[] {
  return [...outbox.handedOver.values()]
    .filter((entry) => entry.chatId === chatId)
    .map((entry) => entry.message);
}

/** Forgets those of the messages that the saved chat holds. Returns false when it could not be read. */
export async function confirmArrivals(address: ChatAddress, messages: ComposerMessage[]): Promise<boolean> {
  if (!messages.length) return true;
  const asked = window.zpAgent.chatOpen({ ...address, exchangeLimit: EXCHANGES_READ });
  const answer = await answerWithin(READ_TIMEOUT_MS, asked);
  const saved = new Set(answer?.ok ? answer.chat.messages.map(sendIdOf) : []);
  for (const { id } of messages) if (saved.has(id)) takeJoined(address.chatId, id);
  return answer?.ok === true;
}

/** For messages that can no longer arrive: each is in the chat, or goes back into the queue. */
export async function settleHandOvers(address: ChatAddress, messages: ComposerMessage[]): Promise<void> {
  const { chatId } = address;
  const isOpen = (message: ComposerMessage) => outbox.handedOver.has(message.id);
  const wasRead = await confirmArrivals(address, messages.filter(isOpen));
  for (const message of messages.filter(isOpen)) {
    const joined = findQueued(chatId, message.id);
    // It may be in the chat after all, so only the user sends it again.
    if (!wasRead) (joined ?? message).parked = true;
    if (joined) returnJoined(chatId, message.id);
    else takeBack(chatId, message);
  }
}

function sendIdOf(row: ChatMessage | null): string | undefined {
  return row?.role === "user" ? row.sendId : undefined;
}
