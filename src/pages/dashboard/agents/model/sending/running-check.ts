/** Events are the fast way to learn that a turn ended. This is for the event that never came. */

import { refreshChatsBeside } from "../chats/chat-list-loading.ts";
import { loadChat } from "../chats/chat-loading.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";
import { chatsAtWork, turnEnded, turnOf, workOf } from "../work/chat-work.ts";
import { isAnswering, streamingFor } from "../work/send-state.ts";

const check = ownState(() => ({ pending: false }));

/** Ends the turns that show as running here and that the main process doesn't have. */
export async function checkWorkingLines(): Promise<void> {
  const unconfirmed = [...chatsAtWork()].flatMap(([chatId, work]) => {
    const live = turnOf(work);
    return live && work.senders === 0 ? [{ chatId, live }] : [];
  });
  if (!unconfirmed.length || check.pending) return;

  check.pending = true;
  const answer = await window.zpAgent.chatRunning().catch(() => null);
  check.pending = false;
  if (!answer?.ok) return;

  for (const { chatId, live } of unconfirmed) {
    // The answer says nothing of a turn that began after the question.
    if (streamingFor(chatId) === live && !answer.chatIds.includes(chatId)) void endOrphanedTurn(chatId);
  }
}

/** Ends a turn as its lost end would have, and reads what was saved. A send of this window ends its own turn. */
export async function endOrphanedTurn(chatId: string): Promise<void> {
  if (workOf(chatId).senders > 0 || !isAnswering(chatId)) return;
  turnEnded(chatId, false);
  redraw.chatLive(chatId);

  // A held chat opens without a read, so one that is off screen has to catch up too.
  if (loaded.chatById.has(chatId)) await loadChat(chatId, { live: true });
  await refreshChatsBeside(chatId);
}
