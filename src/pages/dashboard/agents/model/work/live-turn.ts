/** What the view knows of a running turn beyond its saved messages. All of it is for display only. */

import type { StreamedText } from "../../../../../common/contract/records/chat-event.ts";
import type { ChatMessage, UserMessage } from "../../../../../common/contract/records/chat-message.ts";
import { nothingStreamed } from "../../../../../common/rules/chats/streamed-text.ts";

export interface LiveTurn extends StreamedText {
  chatId: string;
  /** The user's message as it stands in the conversation until the chat has it. */
  asked?: UserMessage;
  /** What the app does before the agent has the message; empty for nothing. */
  status: string;
  /** Only its end. */
  thinking: string;
  /** The rows of the tool calls under way, by id, with when each began; the newest last. */
  runningTools: Map<string, number>;
  inputTokens: number;
  outputTokens: number;
  startedAt: number;
  /** The last sign of life. */
  lastEventAt: number;
  /** The entrances of the notes that steps cut off, by the step's message. */
  arrivals: Map<string, Entrance>;
  /** The entrance of the note being written, from the moment it first shows. */
  replyArrival?: Entrance;
  /** How many characters of that note have been let out. */
  revealed: number;
  fade?: StreamFade;
  /** The agent itself has given a sign of life. */
  hasAgent?: boolean;
  /** The user was told that the agent has been quiet for long. */
  saidQuiet?: boolean;
}

/** Lets one entrance go on across redraws, and from the streamed words to their saved copy. Empty until it begins. */
export interface Entrance {
  at?: number;
  /** When the words came, for those that may come while nobody sees their chat. */
  cameAt?: number;
}

/** Which of the characters shown are still fading in, and since when. */
export interface StreamFade {
  shown: number;
  parts: { from: number; to: number; at: number }[];
  /** Only on a saved reply: what the stream had not let out yet. */
  rest?: { from: number; to: number; at: number };
}

export const REPLY_ARRIVAL = Symbol("reply arrival");
export const STREAM_FADE = Symbol("stream fade");
export const REVIEW_ARRIVAL = Symbol("review arrival");

/** A message as the page holds it. The marks are symbols, so copies keep them and nothing sent or stored does. */
export type ShownMessage = ChatMessage & {
  [REPLY_ARRIVAL]?: Entrance;
  [STREAM_FADE]?: StreamFade;
  [REVIEW_ARRIVAL]?: number;
};

export function newLiveTurn(chatId: string, startedAt = Date.now()): LiveTurn {
  return {
    ...nothingStreamed(),
    chatId,
    status: "",
    runningTools: new Map(),
    inputTokens: 0,
    outputTokens: 0,
    startedAt,
    lastEventAt: Date.now(),
    arrivals: new Map(),
    revealed: 0,
  };
}

/** The note being written: the words after the newest step. */
export function liveTail(live: LiveTurn): string {
  return live.text.slice(live.marks.at(-1)?.at ?? 0);
}
