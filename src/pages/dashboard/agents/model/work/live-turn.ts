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
  /** The end of the agent's thinking so far. */
  thinking: string;
  /** The rows of the tool calls under way, by id, with when each began; the newest last. */
  runningTools: Map<string, number>;
  inputTokens: number;
  outputTokens: number;
  startedAt: number;
  /** When the turn last gave a sign of life. */
  lastEventAt: number;
  /** The entrances of notes that are complete because a step followed, by the id of the step's message. */
  arrivals: Map<string, Entrance>;
  /** The entrance of the note being written, from the moment it first shows. */
  replyArrival?: Entrance;
  /** How many characters of the note being written are shown so far. */
  revealed: number;
  fade?: StreamFade;
  /** The agent itself has given a sign of life. */
  hasAgent?: boolean;
  /** The user has chosen another mode or approval level since the turn began. It counts from their next message. */
  hasNewChoice?: boolean;
  /** The user was told that the agent has been quiet for long. */
  saidQuiet?: boolean;
}

/**
 * When a text's entrance animation began, or nothing before that. Streamed words hand it to their saved copy,
 * so that the animation goes on across redraws.
 */
export interface Entrance {
  at?: number;
  /** When the text came. If its chat was out of sight then, the text is drawn without an animation. */
  cameAt?: number;
}

/** Which of the characters shown are still fading in, and since when. */
export interface StreamFade {
  shown: number;
  parts: { from: number; to: number; at: number }[];
  /** Only on a saved reply: the characters that the stream had not shown yet. */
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
