/** What rewinds took out of a chat, which its file keeps so that the user can have it back. */
import type { Refusal } from "../../common/contract/answers.ts";
import type { ChatRecord, Rewind } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { exchangesIn } from "../../common/rules/chats/turns.ts";

const MAX_LARGE = 10;
const MAX_SMALL = 3;

/** The latest, the oldest first. A retry or a corrected typo takes one exchange out, and costs no larger one its place. */
export function keptRewinds(rewinds: readonly Rewind[]): Rewind[] {
  const { large = [], small = [] } = Object.groupBy(rewinds, ({ messages, isOffered }) =>
    isOffered || exchangesIn(messages) > 1 ? "large" : "small",
  );
  const kept = new Set([...large.slice(-MAX_LARGE), ...small.slice(-MAX_SMALL)]);
  return rewinds.filter((rewind) => kept.has(rewind));
}

/** The latest rewind to that message, and the index where it would come back: -1 while what it followed is out too. */
export function findRewind(chat: ChatRecord, messageId: string): { entry: Rewind; from: number } | null {
  const entry = chat.rewound?.findLast((rewind) => rewind.messageId === messageId);
  if (entry?.after === undefined) return null;
  const before = chat.messages.findIndex(({ id }) => id === entry.after);
  return { entry, from: before < 0 && entry.after ? -1 : before + 1 };
}

/** Why a rewind can't be undone yet, when the user has agreed to lose `agreed` exchanges after the one in its place. */
export function whyNotUndone(
  chat: ChatRecord | null,
  messageId: string,
  agreed: number,
): (Refusal & { later?: number }) | null {
  const found = chat && findRewind(chat, messageId);
  if (!found) return null;
  if (found.from < 0)
    return { ok: false, error: "What came before it was taken out of this chat too. Put that back first." };
  const later = exchangesIn(chat.messages.slice(found.from)) - (found.entry.isPlaceEmpty ? 0 : 1);
  return later > agreed ? { ok: false, error: "More has been said in this chat since.", later } : null;
}

/** Rewinds that followed a message which is taken out for good now follow the one before it. */
export function rewindsWithout(dropped: readonly ChatMessage[], before: string, chat: ChatRecord): Rewind[] {
  const gone = new Set(dropped.map(({ id }) => id));
  return (chat.rewound ?? []).map((rewind) => {
    if (rewind.after === before) return { ...rewind, isPlaceEmpty: true };
    return gone.has(rewind.after ?? "") ? { ...rewind, after: before } : rewind;
  });
}
