/** What rewinds took out of a chat, which its file keeps so that the user can have it back. */
import type { ChatRecord, Rewind } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { isReport, opensTurn } from "../../common/rules/chats/turns.ts";

const MAX_LARGE = 10;
const MAX_SMALL = 3;

/** The latest, the oldest first. A retry or a corrected typo takes one exchange out, and costs no larger one its place. */
export function keptRewinds(rewinds: readonly Rewind[]): Rewind[] {
  const { large = [], small = [] } = Object.groupBy(rewinds, ({ messages }) =>
    messages.filter((message) => opensTurn(message) && !isReport(message)).length > 1 ? "large" : "small",
  );
  const kept = new Set([...large.slice(-MAX_LARGE), ...small.slice(-MAX_SMALL)]);
  return rewinds.filter((rewind) => kept.has(rewind));
}

/** Rewinds that followed a message which is taken out for good now follow the one before it. */
export function rewindsWithout(dropped: readonly ChatMessage[], before: string, chat: ChatRecord): Rewind[] {
  const gone = new Set(dropped.map(({ id }) => id));
  return (chat.rewound ?? []).map((rewind) =>
    gone.has(rewind.after ?? "") ? { ...rewind, after: before } : rewind,
  );
}
