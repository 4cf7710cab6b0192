/** What becomes of a chat of which there are two versions: this computer's, and what its file holds by now. */
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import { opensTurn } from "../../../common/rules/chats/turns.ts";
import { revivedChat } from "../chat-record.ts";
import { counted } from "../chat-totals.ts";
import type { FileKind } from "./agent-chat-persistence.ts";
import { goesOnFrom, saysMore, unitedCuts, unitedEntries } from "./chat-versions.ts";

export const CHAT_KIND: FileKind<ChatRecord> = {
  revive: revivedChat,
  merge({ base, ours, theirs, isKept }) {
    if (theirs) return mergedChat(base, ours, theirs);
    return isKept || !base || hasOtherWords(ours, base) ? ours : null;
  },
};

/** Merges two versions of a chat. Returns `theirs` itself if that has everything already. */
function mergedChat(base: ChatRecord | null, ours: ChatRecord, theirs: ChatRecord): ChatRecord {
  const cuts = unitedCuts(theirs.cuts, ours.cuts);
  const goesOn = base !== null && goesOnFrom(theirs, base, cuts);
  const [first, second] = goesOn ? [theirs, ours] : [ours, theirs];
  const entries = unitedEntries(first, second, cuts);
  const hasMore = cuts !== theirs.cuts || hasOtherWords({ ...theirs, ...entries }, theirs);
  if (goesOn && ours === base && !hasMore) return theirs;

  const [had, has] = [idsOf(first.messages), idsOf(entries.messages)];
  const added = entries.messages.filter(({ id }) => !had.has(id));
  const left = first.messages.filter(({ id }) => !has.has(id));
  return {
    ...(goesOn ? withChanges(theirs, base, ours) : ours),
    ...entries,
    // A turn that is running here goes on at the end.
    ...(goesOn && ours !== base && { messages: withTurnLast(entries.messages, ours.messages) }),
    ...(cuts && { cuts }),
    updatedAt: Math.max(theirs.updatedAt, ours.updatedAt),
    totals: counted(counted(first.totals, left, -1), added, 1),
  };
}

/**
 * Whether one of two versions has words that the other lacks. Words are what the user would miss: messages
 * and notes, unlike a read mark or a setting.
 */
export function hasOtherWords(chat: ChatRecord, other: ChatRecord | null): boolean {
  return chat !== other && (saysMore(chat, other) || saysMore(other, chat));
}

/**
 * Their version with the fields that we have changed. Values are never edited, so a field that is the very
 * same in `base` and `ours` was left alone.
 */
function withChanges(theirs: ChatRecord, base: ChatRecord, ours: ChatRecord): ChatRecord {
  const changed = Object.entries(ours).filter(([name, value]) => value !== base[name as keyof ChatRecord]);
  return {
    ...theirs,
    ...Object.fromEntries(changed),
    threads: withChangedKeys(theirs.threads, base.threads, ours.threads),
    knowledge: withChangedKeys(theirs.knowledge, base.knowledge, ours.knowledge),
    sentContext: withChangedKeys(theirs.sentContext, base.sentContext, ours.sentContext),
  };
}

/**
 * The same for a record with one entry for each thread: two copies of the app may have talked to different
 * agents, and both threads count.
 */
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

function withTurnLast(messages: ChatMessage[], ours: readonly ChatMessage[]): ChatMessage[] {
  const opening = ours.findLast(opensTurn)?.id;
  const from = messages.findIndex(({ id }) => id === opening);
  const next = messages.findIndex((message, at) => at > from && opensTurn(message));
  if (from < 0 || next < 0) return messages;
  return [...messages.slice(0, from), ...messages.slice(next), ...messages.slice(from, next)];
}

const idsOf = (messages: readonly ChatMessage[]) => new Set(messages.map(({ id }) => id));
