/** A conversation is one flat list. Each message is added the moment it is complete, not when its turn is. */

import type { Answer } from "../../common/contract/answers.ts";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { sanitizeText } from "../../common/rules/answers/agent-output.ts";
import { classify, savedCategory } from "../../common/rules/chats/agent-chat-category.ts";
import { NEW_CHAT } from "../../common/rules/chats/agent-chat-name.ts";
import { isReport, opensTurn } from "../../common/rules/chats/turns.ts";
import { withinDepth } from "../../common/rules/loose-json.ts";
import type { Clock } from "../base/clock.ts";
import { CHAT_GONE } from "./chat-address.ts";
import { type MessageDraft, savedMessage } from "./chat-message-fields.ts";
import { titleFrom } from "./chat-titles.ts";
import { counted } from "./chat-totals.ts";
import type { ChatFiles } from "./disk/chat-files.ts";
import { whyNotSaved } from "./disk/disk-failures.ts";

/** How many cuts a chat's file keeps, so that no work is lost by an edit that went too far back. */
const MAX_REWINDS = 3;

/** Messages were taken out of a chat, beginning at the index `from`. */
export interface Cut {
  chat: ChatRecord;
  from: number;
  dropped: ChatMessage[];
  /** The chat's file keeps these messages. So what they stand on, such as their jobs, is still needed. */
  isKept?: true;
}

export function createMessageLog(files: ChatFiles, clock: Clock) {
  /** Null when the chat is gone. */
  function appendMessage(address: ChatAddress, draft: MessageDraft): ChatMessage | null {
    const chat = files.readChat(address);
    if (!chat) return null;
    const message = savedMessage(withinDepth(draft), clock.now());
    const fields = {
      ...(message.role === "user" && namedAfter(message, chat)),
      totals: counted(chat.totals, [message], 1),
      updatedAt: message.at,
    };
    return files.changeChat(address, { fields, append: [message] }) && message;
  }

  /**
   * Adds a message and waits until it is on disk. When the disk refuses it, it is taken out again: its sender
   * still has it, and is told.
   */
  async function appendFlushed(
    address: ChatAddress,
    draft: MessageDraft,
  ): Promise<Answer<{ message: ChatMessage }>> {
    const before = files.readChat(address);
    const message = appendMessage(address, draft);
    if (!before || !message) return CHAT_GONE;
    const failure = await files.flushOrRefuse(address);
    if (!failure) return { ok: true, message };

    const { title, category } = before;
    const messages = files.readChat(address)?.messages.filter(({ id }) => id !== message.id);
    files.updateChat(address, { title, category, messages }, { quiet: true });
    // The refused save may have left the message in the chat's second copy. This takes it out there too.
    await files.flushWords(address);
    return { ok: false, error: whyNotSaved(failure) };
  }

  /** Finishes a row that was written when something began. Null when the chat or the row is gone. */
  function updateMessage(address: ChatAddress, id: string, patch: Partial<ChatMessage>): ChatMessage | null {
    const at = files.readChat(address)?.messages.findLastIndex((message) => message.id === id) ?? -1;
    if (at < 0) return null;
    const fields = patch.text && patch.role !== "user" ? { ...patch, text: sanitizeText(patch.text) } : patch;
    const mutation = { fields: { updatedAt: clock.now() }, message: { id, fields } };
    // Lists show how many lines a chat has changed, so its row in the index has to follow.
    const change = "changes" in patch ? files.changeChat : files.changeUnlisted;
    return change(address, mutation)?.messages[at] ?? null;
  }

  /** Takes out a message and all that follow it. The chat's file keeps them in `rewound`. */
  function rewindTo(address: ChatAddress, messageId: string): Cut | null {
    const chat = files.readChat(address);
    const from = chat?.messages.findIndex((message) => message.id === messageId) ?? -1;
    if (!chat || from < 0) return null;
    const rewind = { at: clock.now(), messageId, messages: chat.messages.slice(from) };
    const rewound = [...(chat.rewound ?? []), rewind].slice(-MAX_REWINDS);
    const made = cut(address, chat, { from, count: chat.messages.length - from }, { rewound });
    return made && { ...made, isKept: true };
  }

  /** Takes out for good a message of the user's and the whole turn that is drawn under it, reports included. */
  function deleteExchange(address: ChatAddress, messageId: string): Cut | null {
    const chat = files.readChat(address);
    const from = chat?.messages.findIndex(({ id, role }) => id === messageId && role === "user") ?? -1;
    if (!chat || from < 0) return null;
    const next = chat.messages.findIndex(
      (message, at) => at > from && opensTurn(message) && !isReport(message),
    );
    const end = next < 0 ? chat.messages.length : next;
    return cut(address, chat, { from, count: end - from });
  }

  function cut(
    address: ChatAddress,
    chat: ChatRecord,
    { from, count }: { from: number; count: number },
    further: Partial<ChatRecord> = {},
  ): Cut | null {
    const dropped = chat.messages.slice(from, from + count);
    const messages = chat.messages.toSpliced(from, count);
    const fields = {
      ...further,
      ...(!messages.some(isUsers) && unnamed(chat, dropped)),
      totals: counted(chat.totals, dropped, -1),
      updatedAt: clock.now(),
    };
    const shortened = files.changeChat(address, { fields, cut: { from, count } });
    return shortened && { chat: shortened, from, dropped };
  }

  return { appendMessage, appendFlushed, updateMessage, rewindTo, deleteExchange };
}

/** The last message that the user, or the agent, has written in words. */
export function lastTextMessage(chat: ChatRecord, role: ChatMessage["role"]): ChatMessage | undefined {
  return chat.messages.findLast(
    (message) => message.role === role && message.kind === "text" && message.text.trim() !== "",
  );
}

function namedAfter(message: ChatMessage, chat: ChatRecord): Partial<ChatRecord> {
  return {
    title: chat.title === NEW_CHAT ? titleFrom(message) || NEW_CHAT : chat.title,
    category: savedCategory(chat.category) || classify((chat.messages.find(isUsers) ?? message).text),
  };
}

/** Lets the next message name the chat again, unless its title came from somewhere else. */
function unnamed(chat: ChatRecord, dropped: ChatMessage[]): Partial<ChatRecord> {
  const title = chat.title === titleFrom(dropped.find(isUsers)) ? NEW_CHAT : chat.title;
  return { title, category: undefined };
}

function isUsers(message: ChatMessage): boolean {
  return message.role === "user";
}
