/** What becomes of a chat whose file somebody else has written while this copy of the app had changes for it. */
import type { ChatRecord, ChatTotals } from "../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import { revivedChat } from "../chat-record.ts";
import type { FileKind, Versions } from "./agent-chat-persistence.ts";

export const CHAT_FILE: FileKind<ChatRecord> = { revive: revivedChat, merge: mergedChat };

/** Their chat with our changes laid over it. Null when it was deleted, and we have nothing that is worth a file. */
function mergedChat({ base, ours, theirs, isKept }: Versions<ChatRecord>): ChatRecord | null {
  if (!theirs) return isKept || !base || hasOtherWords(ours, base) ? ours : null;
  if (base && !(isKept && lacksMessages(theirs, base))) return withChanges(theirs, base, ours);

  // No other copy cuts a chat that is locked, so its agent has put an older file there. Only new messages count.
  const ourIds = idsOf(ours.messages);
  return { ...ours, messages: [...ours.messages, ...theirs.messages.filter(({ id }) => !ourIds.has(id))] };
}

/** Words are what the user would miss: messages and notes, unlike a read mark or a setting. */
export function hasOtherWords(chat: ChatRecord, other: ChatRecord | null): boolean {
  return chat.messages.at(-1)?.id !== other?.messages.at(-1)?.id || chat.notes !== other?.notes;
}

/** Values are never edited, so whatever is the very same in `base` and `ours` is what we left alone. */
function withChanges(theirs: ChatRecord, base: ChatRecord, ours: ChatRecord): ChatRecord {
  const changed = Object.entries(ours).filter(([name, value]) => value !== base[name as keyof ChatRecord]);
  const total = (name: keyof ChatTotals) =>
    Math.max(0, theirs.totals[name] + ours.totals[name] - base.totals[name]);
  return {
    ...theirs,
    ...Object.fromEntries(changed),
    threads: withChangedKeys(theirs.threads, base.threads, ours.threads),
    knowledge: withChangedKeys(theirs.knowledge, base.knowledge, ours.knowledge),
    sentContext: withChangedKeys(theirs.sentContext, base.sentContext, ours.sentContext),
    updatedAt: Math.max(theirs.updatedAt, ours.updatedAt),
    messages: withChangedMessages(theirs.messages, base.messages, ours.messages),
    totals: {
      input: total("input"),
      output: total("output"),
      costUsd: total("costUsd"),
      turns: total("turns"),
    },
  };
}

function withChangedMessages(theirs: ChatMessage[], base: ChatMessage[], ours: ChatMessage[]): ChatMessage[] {
  const [before, now, theirIds] = [byId(base), byId(ours), idsOf(theirs)];
  const updated = theirs.flatMap((message) =>
    now.get(message.id) === before.get(message.id) ? message : (now.get(message.id) ?? []),
  );
  return [...updated, ...ours.filter(({ id }) => !before.has(id) && !theirIds.has(id))];
}

/** Each copy may have talked to another agent, and what is kept of its thread must not cost the other's. */
function withChangedKeys<Value>(
  theirs: Record<string, Value> = {},
  base: Record<string, Value> = {},
  ours: Record<string, Value> = {},
): Record<string, Value> {
  const entries = Object.keys({ ...theirs, ...ours }).map((key) => {
    const from = ours[key] === base[key] ? theirs : ours;
    return [key, from[key]] as const;
  });
  return Object.fromEntries(entries.filter((entry): entry is [string, Value] => entry[1] !== undefined));
}

function lacksMessages(chat: ChatRecord, earlier: ChatRecord): boolean {
  const ids = idsOf(chat.messages);
  return earlier.messages.some(({ id }) => !ids.has(id));
}

function byId(messages: ChatMessage[]): Map<string, ChatMessage> {
  return new Map(messages.map((message) => [message.id, message]));
}

function idsOf(messages: ChatMessage[]): Set<string> {
  return new Set(messages.map(({ id }) => id));
}
