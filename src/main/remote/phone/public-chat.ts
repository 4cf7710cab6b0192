/** A chat as a phone sees it. A field that isn't named here never leaves this computer. */
import type { ChatIndexRow, ChatRecord } from "../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import type { PhoneChat, PhoneMessage } from "../../../common/contract/records/remote.ts";
import { sanitizeMessage } from "../../../common/rules/answers/agent-output.ts";
import { chatCategory } from "../../../common/rules/chats/agent-chat-category.ts";
import { turnInOrder } from "../../../common/rules/chats/turn-order.ts";
import { opensTurn } from "../../../common/rules/chats/turns.ts";
import { textOf } from "../../../common/rules/loose-json.ts";

/** What a relay's answer may carry of a conversation, in characters. */
export const RELAY_HISTORY_CHARS = 96_000;
export const LOCAL_HISTORY_CHARS = 256_000;
const MOST_MESSAGES = 150;
const LONGEST_MESSAGE = 40_000;

const CHAT_KEYS = [
  "id",
  "title",
  "agentName",
  "coderChoiceId",
  "reviewerChoiceId",
  "effort",
  "mode",
  "updatedAt",
] as const;

type Chat = ChatIndexRow | ChatRecord;

export function chatFacts(chat: Chat) {
  const facts = Object.fromEntries(
    CHAT_KEYS.flatMap((key) => (chat[key] === undefined ? [] : [[key, chat[key]]])),
  ) as Pick<Chat, (typeof CHAT_KEYS)[number]>;
  const worktreeId = chat.worktreeId || chat.workspaceId || "";
  return { ...facts, category: chatCategory(chat), worktreeId, workspaceId: worktreeId };
}

/** Puts each turn in order: when a failure cuts an answer off, its words are saved after the failure. */
function asItHappened(messages: readonly ChatMessage[]): ChatMessage[] {
  const turns: ChatMessage[][] = [];
  for (const message of messages) {
    if (opensTurn(message) || turns.length === 0) turns.push([]);
    turns.at(-1)!.push(message);
  }
  return turns.flatMap(([first, ...rest]) => [first!, ...turnInOrder(rest)]);
}

/** The newest messages that fit into `limit` characters. */
export function publicChat(chat: Chat, limit: number): PhoneChat {
  const saved = "messages" in chat ? chat.messages : [];
  const all = saved.filter((message) => message.kind !== "error" || !message.resolved);
  const messages: PhoneMessage[] = [];
  let left = limit;
  for (const message of asItHappened(all.slice(-MOST_MESSAGES)).reverse()) {
    if (left <= 0) break;
    const { id, role, kind } = message;
    const text = textOf(sanitizeMessage(message).text).slice(0, Math.min(LONGEST_MESSAGE, left));
    left -= text.length;
    messages.unshift({ ...(id && { id }), ...(role && { role }), ...(kind && { kind }), text });
  }
  const isCut = ({ text }: PhoneMessage) => textOf(text).length > LONGEST_MESSAGE;
  return {
    ...chatFacts(chat),
    messages,
    historyLimited: all.length > messages.length || all.some(isCut),
  };
}
