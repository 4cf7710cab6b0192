import type { ComposerSettings } from "./chat.ts";
import type { ChatMessage, ReviewLog, ReviewScope } from "./chat-message.ts";
import type { WaitItem } from "./chat-work.ts";

/**
 * What a chat is doing. Each state holds until the next event of its kind, and most end with the turn. A page
 * that begins to listen is told all of them (`main/chats/chat-states.ts`).
 */
export interface ChatStates {
  /** When the running turn began, or 0 once it has ended. */
  activity: { startedAt: number };
  /**
   * All text that the running turn has streamed and not yet saved. It replaces what a page has gathered from
   * `delta` events.
   */
  streamed: StreamedText;
  /** What the app does before the agent runs; empty when that is over. */
  working: { text: string };
  /** Whether this row's tool call is running. Sent only for CLIs that tell both its beginning and its end. */
  "tool-runs": { messageId: string; running: boolean };
  /** The turn's running totals. */
  "usage-live": { input: number; output: number };
  /** Whether the model is idle because the turn only waits for a job. */
  "job-wait": { waiting: boolean };
  /** Whether the chat's agent waits for the user's answer to a card. */
  "asks-user": { waiting: boolean };
  /** Whether a job is still running that the chat's turn has left behind. */
  "job-running": { running: boolean };
  "background-wait": { items: WaitItem[] };
  /** `anchorId` is the closing message of the turn under review. */
  "review-progress": ({ anchorId: string; done?: undefined } & LiveReview) | { anchorId: string; done: true };
  "context-note": { writing: boolean };
}

/** What happens in a chat once, by kind. */
interface ChatHappenings {
  /** A row was saved; null when the chat is gone. `joinId` names the queued message that the agent just read. */
  message: { message: ChatMessage | null; joinId?: string };
  /** A saved row changed. The whole row follows. */
  "message-update": { message: ChatMessage };
  /** A fragment for live typing. The whole block follows as a message. */
  delta: { channel: "text" | "thinking"; text: string };
  titled: { title: string };
  renamed: { agentName: string };
  /**
   * Some of the settings were chosen on a phone. A page must take them over: with the next message it would
   * otherwise send its own, and undo the choice.
   */
  "settings-chosen": { settings: ComposerSettings };
  /** A line under the composer. With `until`, a time, it is about the chat's login and not only about this message. */
  note: { text: string; until?: number };
  "notes-sent": { messageId: string };
  context: { tokens: number; window: number };
  /** Comes once per turn, when everything the turn wrote is on disk. A stopped one is not ok. */
  "turn-end": { ok: boolean; stopped?: true; waitingForUser?: true };
  /** A joined message came back unread, to be sent as a turn of its own. */
  "join-returned": { id: string; reason: "ended" | "stopped" | "closed" | "unread" };
  /** A helper agent's step or remark. */
  "agent-delta": {
    messageId: string;
    text: string;
    at: number;
    tools: number;
    tool?: string;
    detail?: string;
    stepsTotal?: number;
  };
  /** A next message the user may want to send. */
  suggestion: { text: string; afterMessageId: string };
  /** A schedule made this chat for its run. */
  "schedule-chat": { repoPath: string; scheduleId: string };
  "repeat-changed": object;
  /** A note to a helper agent changed; `messageId` is the helper's row. */
  "helper-mailbox": { messageId: string };
  "save-error": { text: string };
  /** Why the latest words are in memory alone. Empty once they are on disk. */
  unsaved: { text: string };
}

/** What a running turn has streamed and no saved message holds yet. */
export interface StreamedText {
  /** The words, with a blank line at each step. */
  text: string;
  thinking: string;
  /** Where each step cut the words: the step's message and the length of `text` then. */
  marks: { id: string; at: number }[];
}

export interface LiveReview extends ReviewLog, ReviewScope {
  reviewer: string;
  startedAt: number;
  /** When the log last grew. */
  lastAt: number;
}

type NewsOf<All> = { [Kind in keyof All]: { kind: Kind } & All[Kind] }[keyof All];

export type ChatState = NewsOf<ChatStates>;

/** Something that happened in a chat which the listener knows already. */
export type ChatNews = ChatState | NewsOf<ChatHappenings>;

export type ChatEvent = { chatId: string } & ChatNews;
