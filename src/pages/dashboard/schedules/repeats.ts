/** The messages of chats that are sent again on a rule, as far as the page has asked for them. */
import type { Answer } from "../../../common/contract/answers.ts";
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import type { Repeat } from "../../../common/contract/records/chat-work.ts";
import type { RepeatCommand } from "../../../common/contract/schedules.ts";
import { dateForm } from "../../../common/rules/date-form.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { ownState, redraw } from "../agents/index.ts";

/** "Tue, Oct 7, 9:05 PM" */
const nextTime = dateForm({
  weekday: "short",
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
});
const FRESH_MS = 15_000;
const FAILED = "Repeat is unavailable. Try opening it again.";

export interface ChatRepeats {
  repeats: Repeat[];
  accounts: { id: string; label: string; status: string }[];
}

interface Read extends ChatRepeats {
  readAt: number;
}

/** The topic for parts that draw a chat's repeats. */
export const REPEATS = Symbol("repeats");

/** What the main process has answered, by chat id. */
const answers = ownState(() => ({
  read: new Map<string, Read>(),
  asked: new Map<string, Promise<ChatRepeats>>(),
}));

export const repeatsOf = (chatId: string | null | undefined): Repeat[] =>
  answers.read.get(chatId ?? "")?.repeats ?? [];

/** Returns the chat's new list of repeats. Throws an error whose message is for the user. */
export async function callRepeat(address: ChatAddress, command: RepeatCommand): Promise<ChatRepeats> {
  const answer = await answerOf<Answer<ChatRepeats>>(
    window.zpAgent.chatRepeat({ repoPath: address.repoPath, chatId: address.chatId, ...command }),
  );
  if (!answer.ok) throw new Error(answer.error || FAILED);
  answers.read.set(address.chatId, { ...answer, readAt: Date.now() });
  redraw.topic(REPEATS);
  return answer;
}

/** Reads a chat's repeats, never twice at once. A recent answer is used again, unless `fresh` is set. */
export function readRepeats(address: ChatAddress, { fresh = false } = {}): Promise<ChatRepeats> {
  const { chatId } = address;
  const read = answers.read.get(chatId);
  if (!fresh && read && Date.now() - read.readAt < FRESH_MS) return Promise.resolve(read);
  const asked = answers.asked.get(chatId) ?? callRepeat(address, { action: "list" });
  answers.asked.set(chatId, asked);
  return asked
    .catch((error) => {
      // Stored as an empty answer, so that not every drawing tries again.
      answers.read.set(chatId, { repeats: [], accounts: [], readAt: Date.now() });
      throw error;
    })
    .finally(() => answers.asked.delete(chatId));
}

/** How a repeat stands. If it is paused, this includes why its last run failed. */
export function repeatStatus(repeat: Repeat): string {
  return [repeatState(repeat), !repeat.enabled && repeat.lastRun?.error].filter(Boolean).join(". ");
}

export function repeatState({ enabled, lastRun, nextAt, timezone }: Repeat): string {
  if (lastRun?.status === "running") return "Running now";
  if (!enabled) return lastRun?.error ? "Paused - needs attention" : "Paused";
  return `Next: ${nextTime(nextAt, timezone)} (${timezone})`;
}
