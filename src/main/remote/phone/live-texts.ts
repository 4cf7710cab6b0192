/** What running turns are writing, for phones: the last part of each chat's words, and what its agent is doing. */
import type { ChatEvent } from "../../../common/contract/records/chat-event.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import type { LiveText } from "../../../common/contract/records/remote.ts";
import { sanitizeText } from "../../../common/rules/answers/agent-output.ts";

const MOST_CHATS = 100;
const LIVE_TAIL_CHARS = 8000;

/** Places are counted from the turn's first character, so they hold while the front of the text is let go. */
interface LiveRow {
  text: string;
  /** The place of the text's first character. */
  start: number;
  /** Up to here the words are in saved messages too. */
  saved: number;
  activity: string;
  seq: number;
  ended: boolean;
}

/** How far a phone has followed a chat. */
export interface Follower {
  readonly chatId: string;
  /** The phone got everything before this place as saved messages. */
  from: number;
  /** The text as it was last shown there, from the place `at` on. */
  shown: string;
  at: number;
}

export interface LiveDelta {
  chatId: string;
  activity: string;
  seq: number;
  /** To be added after the text that the phone has. */
  append?: string;
  /** `text` replaces all that the phone has. */
  reset?: true;
  text?: string;
  /** The turn is over. */
  done?: true;
}

export type LiveTexts = ReturnType<typeof createLiveTexts>;

export function createLiveTexts() {
  const rows = new Map<string, LiveRow>();

  function rowOf(chatId: string): LiveRow {
    const found = rows.get(chatId);
    if (found) return found;
    const row = { text: "", start: 0, saved: 0, activity: "", seq: 0, ended: false };
    rows.set(chatId, row);
    if (rows.size > MOST_CHATS) rows.delete(rows.keys().next().value!);
    return row;
  }

  return {
    /** Whether phones that watch the chat have something to hear. */
    publish(event: ChatEvent): boolean {
      if (!HEARD.has(event.kind)) return false;
      const row = rowOf(event.chatId);
      take(row, event);
      row.seq++;
      return true;
    },

    /** What the chat's saved messages don't hold yet. */
    live(chatId: string): LiveText | null {
      const row = rows.get(chatId);
      return row ? { text: textFrom(row, row.saved), activity: row.activity } : null;
    },

    /** Called when a phone is given the saved messages. Its first delta is the whole text since those. */
    follow: (chatId: string): Follower => ({ chatId, from: rows.get(chatId)?.saved ?? 0, at: -1, shown: "" }),

    /** What has changed for the follower. The caller forgets the end with `endSeen` when all of them have heard it. */
    deltaFor(follower: Follower): LiveDelta | null {
      const row = rows.get(follower.chatId);
      if (!row) return null;
      if (row.ended) follower.from = 0;
      const text = textFrom(row, follower.from);
      const at = firstPlace(row, follower.from);
      // Cleaning may have changed earlier words, and a burst may have pushed out some that were never sent.
      // Then the phone gets the whole text again.
      const gone = at - follower.at;
      const known = follower.shown.slice(Math.max(0, gone));
      const continues = !row.ended && gone >= 0 && gone <= follower.shown.length && text.startsWith(known);
      Object.assign(follower, { shown: text, at });
      return {
        chatId: follower.chatId,
        activity: row.activity,
        seq: row.seq,
        ...(continues ? { append: text.slice(known.length) } : { reset: true, text }),
        ...(row.ended && { done: true }),
      };
    },

    endSeen(chatId: string): void {
      const row = rows.get(chatId);
      if (row) row.ended = false;
    },
  };
}

const HEARD: ReadonlySet<string> = new Set<ChatEvent["kind"]>([
  "delta",
  "turn-end",
  "message",
  "message-update",
  "agent-delta",
  "working",
]);

function take(row: LiveRow, event: ChatEvent): void {
  if (event.kind === "turn-end")
    return void Object.assign(row, { text: "", start: 0, saved: 0, activity: "", ended: true });
  if (event.kind === "agent-delta") row.activity = event.tool ? "Using a tool" : "Subagent working";
  if (event.kind === "message" && event.message) takeMessage(row, event.message);
  if (event.kind !== "delta") return;
  row.activity = event.channel === "thinking" ? "Thinking" : "Writing response";
  if (event.channel === "text") write(row, event.text);
}

function takeMessage(row: LiveRow, { role, kind }: ChatMessage): void {
  if (role !== "assistant") return;
  row.activity = ACTIVITIES[kind] ?? row.activity;
  // This message holds all words so far, so a phone that reads the saved chat now has them already.
  if (kind === "text") row.saved = row.start + row.text.length;
}

const ACTIVITIES: Partial<Record<ChatMessage["kind"], string>> = {
  tool: "Using a tool",
  thinking: "Thinking",
  agent: "Running subagent",
  text: "Writing response",
};

function write(row: LiveRow, words: string): void {
  const end = row.start + row.text.length;
  const isNextBlock = row.saved === end && row.text !== "" && !row.text.endsWith("\n");
  if (isNextBlock) row.saved += 2;
  const text = `${row.text}${isNextBlock ? "\n\n" : ""}${words}`;
  row.start += Math.max(0, text.length - LIVE_TAIL_CHARS);
  row.text = text.slice(-LIVE_TAIL_CHARS);
}

function firstPlace(row: LiveRow, from: number): number {
  return Math.max(row.start, from);
}

function textFrom(row: LiveRow, from: number): string {
  return sanitizeText(row.text.slice(firstPlace(row, from) - row.start), { streaming: !row.ended });
}
