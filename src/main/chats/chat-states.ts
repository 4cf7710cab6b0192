import type { ChatEvent, ChatState, ChatStates } from "../../common/contract/records/chat-event.ts";
import { nothingStreamed, takeSaved } from "../../common/rules/chats/streamed-text.ts";

type Kind = keyof ChatStates;

/** Whether a state still holds after this event. If not, it is forgotten. */
const HOLDS: { [Name in Kind]: (state: ChatStates[Name]) => boolean } = {
  activity: ({ startedAt }) => startedAt > 0,
  streamed: () => true,
  working: ({ text }) => text !== "",
  "tool-runs": ({ running }) => running,
  "usage-live": () => true,
  "job-wait": ({ waiting }) => waiting,
  "asks-user": ({ waiting }) => waiting,
  "job-running": ({ running }) => running,
  "background-wait": ({ items }) => items.length > 0,
  "review-progress": ({ done }) => !done,
  "context-note": ({ writing }) => writing,
};
const OUTLAST_TURN: readonly Kind[] = ["job-running", "background-wait", "review-progress", "context-note"];

/**
 * The present states of all chats, such as running turns and waiting jobs. They are gathered from the events
 * that pages hear. So a page that was just opened can be told them, and knows as much as one that has heard
 * every event.
 */
export function createChatStates() {
  const chats = new Map<string, Map<string, ChatState>>();

  return {
    all: (): ChatEvent[] =>
      [...chats].flatMap(([chatId, states]) => [...states.values()].map((state) => ({ chatId, ...state }))),
    of: <Name extends Kind>(chatId: string, kind: Name) =>
      chats.get(chatId)?.get(kind) as ChatStates[Name] | undefined,

    hear({ chatId, ...news }: ChatEvent): void {
      const states = chats.get(chatId) ?? new Map<string, ChatState>();
      chats.set(chatId, states);
      const stream = states.get("streamed") as ChatStates["streamed"] | undefined;
      if (news.kind === "delta" && stream) stream[news.channel] += news.text;
      if (news.kind === "message" && news.message && stream) takeSaved(stream, news.message);
      if (isState(news)) {
        // Several tools may run at once, so each has a state of its own.
        const key = news.kind === "tool-runs" ? news.messageId : news.kind;
        if ((HOLDS[news.kind] as (state: ChatState) => boolean)(news)) states.set(key, news);
        else states.delete(key);
      }
      // A turn whose thread was lost begins a second time, and keeps what it has streamed.
      if (news.kind === "activity" && news.startedAt)
        states.set("streamed", { kind: "streamed", ...(stream ?? nothingStreamed()) });
      // A turn that was stopped before it had an agent has no `activity` event, only a `turn-end`.
      else if (news.kind === "activity" || news.kind === "turn-end")
        for (const [key, { kind }] of states) if (!OUTLAST_TURN.includes(kind)) states.delete(key);
      if (states.size === 0) chats.delete(chatId);
    },
  };
}

function isState(news: { kind: string }): news is ChatState {
  return news.kind in HOLDS;
}
