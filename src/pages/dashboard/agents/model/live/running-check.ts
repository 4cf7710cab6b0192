/** Events are the fast way to learn that a turn ended. This is for the event that never came. */

import { refreshChats } from "../chats/chat-list-loading.ts";
import { loadChat } from "../chats/chat-loading.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";
import { setSending } from "../sending/send-state.ts";
import { running } from "./running.ts";

const check = ownState(() => ({ pending: false }));

/** Ends the turns that show as running here and that the main process doesn't have. */
export async function checkWorkingLines(): Promise<void> {
  const { streamingByChat, sendsInFlight } = running;
  const unconfirmed = [...streamingByChat].filter(([chatId]) => !sendsInFlight.has(chatId));
  if (!unconfirmed.length || check.pending) return;

  check.pending = true;
  const answer = await window.zpAgent.chatRunning().catch(() => null);
  check.pending = false;
  if (!answer?.ok) return;

  for (const [chatId, live] of unconfirmed) {
    // The answer says nothing of a turn that began after the question.
    if (streamingByChat.get(chatId) === live && !answer.chatIds.includes(chatId))
      void endOrphanedTurn(chatId);
  }
}

/** Ends a turn as its lost end would have, and reads what was saved. A send of this window ends its own turn. */
export async function endOrphanedTurn(chatId: string): Promise<void> {
  if (running.sendsInFlight.has(chatId) || !running.streamingByChat.delete(chatId)) return;
  running.jobWaiting.delete(chatId);
  running.activityByChat.set(chatId, 0);
  setSending(false, chatId);
  redraw.chatLive(chatId);

  // A held chat opens without a read, so one that is off screen has to catch up too.
  if (loaded.chatById.has(chatId)) await loadChat(chatId, { live: true });
  await refreshChats();
}
