/** Ends turns in the view whose end was never told, because the event was missed. */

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
    // The answer doesn't know a turn that began after the question.
    if (streamingFor(chatId) === live && !answer.chatIds.includes(chatId)) void endOrphanedTurn(chatId);
  }
}

/**
 * Does what the missed event would have done. Turns that this window has sent end by their own call instead.
 */
export async function endOrphanedTurn(chatId: string): Promise<void> {
  if (workOf(chatId).senders > 0 || !isAnswering(chatId)) return;
  turnEnded(chatId, false);
  redraw.chatLive(chatId);

  // A loaded chat is not read again when it is opened, so one that is out of sight has to be read here too.
  if (loaded.chatById.has(chatId)) await loadChat(chatId, { live: true });
  await refreshChatsBeside(chatId);
}
