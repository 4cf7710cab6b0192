/** A change to a chat travels to the writer thread as this small record, and both sides apply it the same way. */
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";

export interface ChatMutation {
  /** Each replaces the field of its name. */
  fields?: Partial<ChatRecord>;
  /** Takes out `count` messages, the first of them at `from`, before any are appended. */
  cut?: { from: number; count: number };
  append?: ChatMessage[];
  /** Laid over the one saved message with this id. */
  message?: { id: string; fields: Partial<ChatMessage> };
}

/** Never edits what it is given: what stays the same is shared between the old value and the new. */
export function applyChatMutation(
  chat: ChatRecord,
  { fields, cut, append, message }: ChatMutation,
): ChatRecord {
  const next = { ...chat, ...fields };
  // The writer applies this to a file as it finds it, which may be one written by hand.
  if (!Array.isArray(next.messages)) next.messages = [];
  if (cut) next.messages = next.messages.toSpliced(cut.from, cut.count);
  if (append?.length) next.messages = [...next.messages, ...append];
  if (!message) return next;

  const at = next.messages.findLastIndex((saved) => saved?.id === message.id);
  if (at < 0) throw new Error(`Saved message ${message.id} was not found`);
  next.messages = next.messages.with(at, Object.assign({}, next.messages[at], message.fields));
  return next;
}
