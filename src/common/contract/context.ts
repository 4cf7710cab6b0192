import type { Answer } from "./answers.ts";
import { request } from "./operations.ts";
import type { ChatAddress } from "./records/chat.ts";
import type { ContextPart } from "./records/chat-message.ts";

/** What fills a chat's context window, and the context note that outlasts the thread. */
export const contextOperations = {
  /**
   * Writes the page that shows the chat's context, and answers its path. The answer also has the context note
   * for an editor to start with.
   */
  chatContextFile: request<
    [payload: ChatAddress],
    Answer<{ path: string; note: string; noteThrough: number }>
  >(),
  chatContextNoteSave: request<
    [payload: ChatAddress & { text: string; basedOnThrough: number }],
    Answer<{ note: boolean; path: string }>
  >(),
  chatContextSummary: request<[payload: ChatAddress], Answer<ContextSummary>>(),
  chatCompactNow: request<[payload: ChatAddress], Answer<{ status: CompactStatus }>>(),
};

export interface ContextSummary {
  window: number;
  used: number;
  rows: { key: ContextPart; tokens: number; exact: boolean }[];
  measuredTurns: number;
  /** The size at which the chat moves to a fresh thread by itself. */
  compactAt: number;
  /** A note is being written. */
  writing: boolean;
  /** The next message opens a fresh thread. */
  fresh: boolean;
  canCompact: boolean;
  answering: boolean;
}

export type CompactStatus =
  | "swapped"
  | "waiting"
  | "busy"
  | "nothing"
  | "not-due"
  | "later"
  | "stopped"
  | "edited"
  | "moved"
  | "failed";
