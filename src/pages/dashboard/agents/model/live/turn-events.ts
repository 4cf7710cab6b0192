/** A running turn from its start to its end, as the main process reports it. */
import { refreshChats } from "../chats/chat-list-loading.ts";
import { findChat } from "../chats/listed-chats.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { cursorFreeAfterAnswer, focusComposer } from "../chats/message-box.ts";
import { chatIsWatched, markChatRead } from "../chats/read-marks.ts";
import { redraw } from "../redraw.ts";
import { noteChatFree } from "../sending/process-poll.ts";
import { noteTurnEnd as noteQueueDue } from "../sending/queue.ts";
import { setSending } from "../sending/send-state.ts";
import { state } from "../state.ts";
import { LIVE_THINKING_CHARS, tailOf } from "./live-text-rules.ts";
import { type LiveTurn, newLiveTurn } from "./live-turn.ts";
import { running } from "./running.ts";
import { endOrphanedTurn } from "./running-check.ts";

/** A start time begins a turn; 0 comes after its end. */
export function noteActivity(chatId: string, startedAt: number): void {
  running.activityByChat.set(chatId, startedAt);
  const isKnown = running.streamingByChat.has(chatId);
  if (startedAt && !isKnown) {
    // Not sent from this window: a schedule, a job's report, a phone.
    running.streamingByChat.set(chatId, newLiveTurn(chatId, startedAt));
    setSending(true, chatId);
    redraw.chatLive(chatId);
  }
  if (!startedAt && isKnown) void endOrphanedTurn(chatId);
  if (!startedAt) {
    noteChatFree(chatId);
    void listFinishedTurn(chatId);
  } else if (!findChat(chatId)) void refreshChats();
  redraw.lists();
}

/** An answer that the user watched arrive is not news, also when no send of this page waited for it. */
async function listFinishedTurn(chatId: string): Promise<void> {
  await refreshChats();
  if (chatIsWatched(chatId)) await markChatRead(chatId);
}

/** Turns that began before this page was loaded. A message written now must wait for them too. */
export function adoptRunningTurns(): void {
  for (const { id, activeStartedAt } of state.chats)
    if (activeStartedAt && !running.activityByChat.has(id)) noteActivity(id, activeStartedAt);
}

export function noteTurnEnd(chatId: string, queueGoesOn: boolean): void {
  noteQueueDue(chatId, queueGoesOn);
  const cursorIsFree = cursorFreeAfterAnswer(chatId);
  running.streamingByChat.delete(chatId);
  running.jobWaiting.delete(chatId);
  setSending(false, chatId);
  loaded.chatById.trim();
  redraw.chatLive(chatId);
  redraw.lists();
  if (cursorIsFree) focusComposer();
}

export function noteDelta(chatId: string, channel: "text" | "thinking", text: string): void {
  const live = noteTurnAlive(chatId);
  if (!live) return;
  if (channel === "thinking") live.thinking = tailOf(live.thinking + text, LIVE_THINKING_CHARS);
  else live.text += text;
  redraw.words(chatId);
}

/** What the app itself does before the agent has the message. */
export function noteStatus(chatId: string, text: string): void {
  const live = running.streamingByChat.get(chatId);
  if (!live) return;
  live.status = text;
  redraw.workingLine(chatId);
}

/** The figures are running totals. */
export function noteUsage(chatId: string, { input, output }: { input: number; output: number }): void {
  const live = noteTurnAlive(chatId);
  if (!live) return;
  live.inputTokens = input;
  live.outputTokens = output;
  redraw.workingLine(chatId);
}

/** The chat's running turn, which has just given a sign of life. */
export function noteTurnAlive(chatId: string): LiveTurn | undefined {
  const live = running.streamingByChat.get(chatId);
  if (live) live.lastEventAt = Date.now();
  return live;
}
