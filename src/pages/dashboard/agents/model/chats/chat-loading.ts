import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../../../common/contract/records/chat-message.ts";
import { opensTurn } from "../../../../../common/rules/chats/turns.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { announce } from "../view-events.ts";
import { keepNewerSettings } from "./chat-settings.ts";
import { addressOf } from "./listed-chats.ts";
import { loaded } from "./loaded-chats.ts";

/** How many exchanges are read at a time. */
export const PAGE_EXCHANGES = 5;

/** The main process hands out no more at once. */
const LARGEST_PAGE = 50;

/**
 * Reads a chat's latest exchanges, and redraws the chat if a pane shows it. `live` is for a chat that is on
 * screen already: turns that did not change stay as they are. If the read fails, the messages read earlier
 * stay.
 */
export async function loadChat(chatId: string | null, { live = false } = {}): Promise<void> {
  if (!chatId) return;
  if (chatId === state.activeChatId) {
    loaded.loadingChatId = chatId;
    if (!loaded.chatById.has(chatId)) redraw.chat(chatId);
  }

  await readIntoCache(chatId, live);

  if (loaded.loadingChatId === chatId) loaded.loadingChatId = null;
  if (live) redraw.chatLive(chatId);
  else redraw.chat(chatId);
  redraw.composer();
}

/**
 * Reads the exchanges before those that are loaded, and doesn't move what the user is reading. Returns why
 * that failed, or an empty text.
 */
export async function readOlderPage(chatId: string): Promise<string> {
  const failure = await readBefore(chatId, PAGE_EXCHANGES);
  redraw.chatLive(chatId);
  return failure;
}

/** Reads back until this message is loaded, or nothing is left. Returns why that failed, or an empty text. */
export async function loadBackTo(chatId: string, messageId: string): Promise<string> {
  const isHeld = () => loaded.chatById.get(chatId)?.messages.some(({ id }) => id === messageId);
  return messageId ? readUntil(chatId, () => isHeld() === true) : "";
}

/** Reads all of the chat. Returns why that failed, or an empty text. */
export function loadWhole(chatId: string): Promise<string> {
  return readUntil(chatId, () => false);
}

/**
 * Reads in pages, since a year's chat in one piece would hold up the main process. Draws once, at the end.
 */
async function readUntil(chatId: string, isEnough: () => boolean): Promise<string> {
  let failure = "";
  while (!failure && !isEnough() && addressOf(chatId) && loaded.chatById.get(chatId)?.historyBefore)
    failure = await readBefore(chatId, LARGEST_PAGE);
  redraw.chatLive(chatId);
  return failure;
}

/**
 * Unloads what came before a chat's latest exchanges, or before the turn that the user was reading if that is
 * older. All of a long chat would be slow to draw, and scrolling up reads the rest again.
 */
export function cutToLastExchanges(chatId: string): void {
  const messages = loaded.chatById.get(chatId)?.messages ?? [];
  const oldestKept = messages.filter(opensTurn).at(-PAGE_EXCHANGES);
  const readingId = loaded.readingSpots.get(chatId)?.fromId;
  const first = oldestKept && messages.find((message) => message === oldestKept || message.id === readingId);
  if (first) letGoBefore(chatId, first.id);
}

/** Unloads what came before the message. It is read again when it is needed. */
export function letGoBefore(chatId: string, messageId: string): void {
  const body = loaded.chatById.get(chatId);
  const cut = body?.messages.findIndex(({ id }) => id === messageId) ?? -1;
  if (body && cut > 0)
    loaded.chatById.set(chatId, { ...body, messages: body.messages.slice(cut), historyBefore: messageId });
}

async function readBefore(chatId: string, exchangeLimit: number): Promise<string> {
  const address = addressOf(chatId);
  const body = loaded.chatById.get(chatId);
  if (!address || !body?.historyBefore) return "";
  const answer = await window.zpAgent
    .chatOpen({ ...address, exchangeLimit, beforeMessageId: body.historyBefore })
    .catch(() => null);

  // The chat was read again or rewound meanwhile, and what that removed must not come back.
  if (loaded.chatById.get(chatId) !== body) return "";
  if (!answer?.ok) return answer?.error || "Could not load earlier messages.";
  const held = new Set(body.messages.map(({ id }) => id));
  body.messages = [...answer.chat.messages.filter(({ id }) => !held.has(id)), ...body.messages];
  body.historyBefore = answer.chat.historyBefore;
  return "";
}

async function readIntoCache(chatId: string, live: boolean): Promise<void> {
  const address = addressOf(chatId);
  if (!address) return;
  const startedAt = Date.now();
  const before = loaded.chatById.get(chatId)?.messages ?? [];
  const known = new Set(before.map(({ id }) => id));
  const fromMessageId = before[0]?.id ?? loaded.readingSpots.get(chatId)?.fromId;
  const answer = await window.zpAgent
    .chatOpen({ ...address, exchangeLimit: PAGE_EXCHANGES, fromMessageId })
    .catch(() => null);
  if (!answer?.ok) {
    loaded.failures.set(chatId, answer?.error ?? "");
    return announce({ kind: "chat-unread", chatId });
  }
  loaded.failures.delete(chatId);
  loaded.oldIds.delete(chatId);

  const chat = keepNewerSettings(chatId, answer.chat, startedAt);
  const held = loaded.chatById.get(chatId);
  loaded.chatById.set(chatId, live && held ? withHeldMessages(chat, held, known) : chat);
}

/**
 * The chat as it was read, but with the old object for each message that did not change. A turn is drawn anew
 * as soon as one of its messages is another object.
 */
function withHeldMessages(read: OpenedChat, held: OpenedChat, known: Set<string>): OpenedChat {
  const heldById = new Map(held.messages.map((message) => [message.id, message]));
  const messages = read.messages.map((message) => {
    const twin = heldById.get(message.id);
    return twin && shownPartOf(twin) === shownPartOf(message) ? twin : message;
  });

  // What was saved, or paged in, while the read was under way is not in it.
  const readIds = new Set(messages.map(({ id }) => id));
  const isNews = ({ id }: ChatMessage) => !known.has(id) && !readIds.has(id);
  const start = Math.max(
    0,
    held.messages.findIndex(({ id }) => id === messages[0]?.id),
  );
  const earlier = held.messages.slice(0, start).filter(isNews);
  const later = held.messages.slice(start).filter(isNews);
  const { historyBefore } = earlier.length ? held : read;
  return { ...read, historyBefore, messages: [...earlier, ...messages, ...later] };
}

/** All but `memoryRetrieval`, which no page shows. It is added to a question during its turn. */
function shownPartOf(message: ChatMessage): string {
  return JSON.stringify({ ...message, memoryRetrieval: undefined });
}
