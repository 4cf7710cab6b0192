/** How much of a chat a window is handed. */

import type { PageOfChat } from "../../common/contract/chats.ts";
import type { ChatRecord, OpenedChat } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { sanitizeChat } from "../../common/rules/answers/agent-output.ts";
import { scopeChatChanges } from "../../common/rules/chats/own-changes.ts";
import { opensTurn } from "../../common/rules/chats/turns.ts";

const MAX_RENDER_MESSAGES = 500;
const USUAL_EXCHANGES = 5;
const MAX_EXCHANGES = 50;

/**
 * A page begins at a message of the user's, so that answers, tools and costs stay with what they belong to. Null when
 * it is to end before a message that the chat no longer has.
 */
export function chatPage(chat: ChatRecord, request: PageOfChat): OpenedChat | null {
  const { messages } = chat;
  const indexOf = (id?: string) => (id ? messages.findLastIndex((message) => message.id === id) : -1);
  const end = request.beforeMessageId ? indexOf(request.beforeMessageId) : messages.length;
  if (end < 0) return null;

  const from = indexOf(request.fromMessageId);
  const start = from >= 0 && from < end ? from : startOfExchanges(messages, end, request.exchangeLimit);
  return {
    ...shown({ ...chat, messages: messages.slice(start, end) }),
    historyBefore: start > 0 ? messages[start]!.id : null,
  };
}

/** The chat with its newest messages, as many as a window can draw. Its file keeps all of them. */
export function renderedChat(chat: ChatRecord): ChatRecord {
  return shown({ ...chat, messages: chat.messages.slice(-MAX_RENDER_MESSAGES) });
}

function shown({ rewound: _, cuts: __, ...chat }: ChatRecord): ChatRecord {
  const keptTalks = Object.entries(chat.keptTalks ?? {}).map(([id, { name }]) => [id, { name, text: "" }]);
  return sanitizeChat({
    ...chat,
    ...(chat.keptTalks && { keptTalks: Object.fromEntries(keptTalks) }),
    messages: scopeChatChanges(chat.messages),
  });
}

function startOfExchanges(messages: ChatMessage[], end: number, limit: number | undefined): number {
  let left = Math.min(MAX_EXCHANGES, Math.max(1, Number(limit) || USUAL_EXCHANGES));
  for (let at = end - 1; at > 0; at--) if (opensTurn(messages[at]!) && --left <= 0) return at;
  return 0;
}
