/**
 * A message that is given to the main process stays in `handedOver` until its row is seen in the chat. If the
 * call breaks, the page is reloaded or the app dies, no answer tells what became of the message. The saved
 * chat is then read to find out.
 */
import type { ChatAddress, ChatWords } from "../../../../../common/contract/records/chat.ts";
import type { ChatEvent } from "../../../../../common/contract/records/chat-event.ts";
import type { ChatMessage, UserMessage } from "../../../../../common/contract/records/chat-message.ts";
import { isContextCommand } from "../../../../../common/rules/chats/context-command.ts";
import { answerWithin } from "../late-answers.ts";
import { keepChosenSettings } from "../settings/settings-changes.ts";
import { arrived, hold, messageRefused, returnJoined, workOf } from "../work/chat-work.ts";
import { findQueued } from "../work/send-state.ts";
import type { ComposerMessage } from "../work/unsent.ts";

const READ_TIMEOUT_MS = 10_000;
/** Without this number, a read ends after 500 rows. An agent can write more than that in one exchange. */
const EXCHANGES_READ = 50;

/** How a message that is sent stands in the conversation until the main process has saved it. */
export function rowOnItsWay({ id, body, shown, attachments }: ComposerMessage): UserMessage | undefined {
  if (isContextCommand(body)) return undefined;
  return { id, sendId: id, at: Date.now(), role: "user", kind: "text", text: shown, attachments };
}

/** What the main process is given of a message. */
export function wordsOf(address: ChatAddress, message: ComposerMessage): ChatWords & { id: string } {
  const { id, body, shown, attachments, settings, connectorConnectionIds } = message;
  return { ...address, id, text: body, display: shown, attachments, settings, connectorConnectionIds };
}

export function noteArrival(event: ChatEvent): void {
  const id = event.kind === "message" && sendIdOf(event.message);
  if (!id) return;
  const sent = workOf(event.chatId).handedOver.find((message) => message.id === id);
  if (sent && !sent.joining) keepChosenSettings(event.chatId, sent.settings);
  arrived(event.chatId, id);
}

/** Reads the chat, and takes note of the messages that are saved in it. Returns whether it could be read. */
export async function confirmArrivals(
  address: ChatAddress,
  messages: readonly ComposerMessage[],
): Promise<boolean> {
  if (!messages.length) return true;
  const asked = window.zpAgent.chatOpen({ ...address, exchangeLimit: EXCHANGES_READ });
  const answer = await answerWithin(READ_TIMEOUT_MS, asked);
  const saved = new Set(answer?.ok ? answer.chat.messages.map(sendIdOf) : []);
  for (const { id } of messages) if (saved.has(id)) arrived(address.chatId, id);
  return answer?.ok === true;
}

/**
 * Settles messages that nobody will save any more: each is in the chat already, or goes back into the queue.
 */
export async function settleHandOvers(
  address: ChatAddress,
  messages: readonly ComposerMessage[],
): Promise<void> {
  const { chatId } = address;
  const open = () =>
    messages.filter(({ id }) => workOf(chatId).handedOver.some((message) => message.id === id));
  const wasRead = await confirmArrivals(address, open());
  for (const message of open()) {
    const joined = findQueued(chatId, message.id);
    // The chat could not be read, and may hold the message after all. So only the user sends it again.
    if (joined && !wasRead) hold(joined);
    if (joined) returnJoined(chatId, message.id);
    else messageRefused(chatId, message);
  }
}

export function sendIdOf(row: ChatMessage | null): string | undefined {
  return row?.role === "user" ? row.sendId : undefined;
}
