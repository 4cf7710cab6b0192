/** A running turn from its start to its end, as the main process reports it. */
import type { StreamedText } from "../../../../../common/contract/records/chat-event.ts";
import { refreshChats, refreshChatsBeside, viewHasStarted } from "../chats/chat-list-loading.ts";
import { findChat } from "../chats/listed-chats.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { cursorFreeAfterAnswer, focusComposer } from "../chats/message-box.ts";
import { chatIsWatched, markChatRead } from "../chats/read-marks.ts";
import { redraw } from "../redraw.ts";
import { joinEarlyMessages } from "../sending/join-turn.ts";
import { noteChatFree } from "../sending/process-poll.ts";
import { endOrphanedTurn } from "../sending/running-check.ts";
import { turnBegan, turnEnded, workOf } from "../work/chat-work.ts";
import type { LiveTurn } from "../work/live-turn.ts";
import { streamingFor } from "../work/send-state.ts";
import { LIVE_THINKING_CHARS, tailOf } from "./live-text-rules.ts";
import { catchUp } from "./live-turn-text.ts";

/** `startedAt` is the time at which a turn began, or 0 after its end. */
export function noteActivity(chatId: string, startedAt: number): void {
  if (startedAt) {
    // True for a turn that this window did not start, but a schedule, a job's report or a phone.
    if (turnBegan(chatId, startedAt)) redraw.chatLive(chatId);
    if (viewHasStarted() && !findChat(chatId)) void refreshChats();
    redraw.soon.lists();
  } else {
    void endOrphanedTurn(chatId);
    noteChatFree(chatId);
    void listFinishedTurn(chatId);
    redraw.lists();
  }
}

/** Reads the list after a turn. If the user watched the answer arrive, the chat is marked as read. */
async function listFinishedTurn(chatId: string): Promise<void> {
  // `runTurns` does the same for the turns that this window has sent.
  if (workOf(chatId).senders > 0) return;
  await refreshChatsBeside(chatId);
  if (chatIsWatched(chatId)) await markChatRead(chatId);
}

/** What the turn wrote before this page heard of it. */
export function noteStreamed(chatId: string, streamed: StreamedText): void {
  const live = streamingFor(chatId);
  if (!live) return;
  catchUp(live, streamed);
  redraw.chatLive(chatId);
}

export function noteTurnEnd(chatId: string, queueGoesOn: boolean): void {
  const cursorIsFree = cursorFreeAfterAnswer(chatId);
  turnEnded(chatId, queueGoesOn);
  loaded.chatById.trim();
  redraw.chatLive(chatId);
  if (cursorIsFree) focusComposer();
}

export function noteDelta(chatId: string, channel: "text" | "thinking", text: string): void {
  const live = noteAgentAlive(chatId);
  if (!live) return;
  if (channel === "thinking") live.thinking = tailOf(live.thinking + text, LIVE_THINKING_CHARS);
  else live.text += text;
  redraw.words(chatId);
}

/** What the app itself does before the agent has the message. */
export function noteStatus(chatId: string, text: string): void {
  const live = streamingFor(chatId);
  if (!live) return;
  live.status = text;
  redraw.workingLine(chatId);
}

/**
 * Draws nothing: the working line follows with its next tick, and so doesn't flicker when steps are quick.
 */
export function noteToolRuns(chatId: string, messageId: string, isRunning: boolean): void {
  const live = streamingFor(chatId);
  if (isRunning) live?.runningTools.set(messageId, Date.now());
  else live?.runningTools.delete(messageId);
}

/** The turn's tokens so far. */
export function noteUsage(chatId: string, { input, output }: { input: number; output: number }): void {
  const live = noteAgentAlive(chatId);
  if (!live) return;
  live.inputTokens = input;
  live.outputTokens = output;
  redraw.workingLine(chatId);
}

/** The chat's running turn, whose agent is there and takes messages. */
export function noteAgentAlive(chatId: string): LiveTurn | undefined {
  const live = noteTurnAlive(chatId);
  if (live) joinEarlyMessages(live);
  return live;
}

/** The chat's running turn, which has just given a sign of life. */
export function noteTurnAlive(chatId: string): LiveTurn | undefined {
  const live = streamingFor(chatId);
  if (live) live.lastEventAt = Date.now();
  return live;
}
