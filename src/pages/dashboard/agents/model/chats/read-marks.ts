/** A chat that has been seen stops calling for attention. */
import { hasUnseen } from "../../../../../common/rules/chats/agent-chat-status.ts";
import { viewIsShown } from "../frame.ts";
import { ownState } from "../own-state.ts";
import { visibleChatIds } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { addressOf, findChat, patchChat } from "./listed-chats.ts";

/** Costs nothing when nothing came since the last mark, so it may be called at every look. Never fails. */
export async function markChatRead(chatId: string): Promise<void> {
  const row = findChat(chatId);
  const address = addressOf(chatId);
  if (!address || (row && !hasUnseen(row))) return;
  // After the clock was set back, the time now would leave the chat unread and have every drawing mark it again.
  const at = Math.max(Date.now(), row?.lastAt ?? 0);
  patchChat(chatId, { readAt: at });
  redraw.lists();
  // A chat that was deleted meanwhile needs no mark.
  await window.zpAgent.chatMarkRead({ ...address, at }).catch(() => {});
}

/** Another screen of the dashboard shows this chat. Empty when none does. */
export const shownElsewhere = ownState(() => ({ chatId: "" }));

export function chatsInSight(): string[] {
  return viewIsShown() ? visibleChatIds() : [shownElsewhere.chatId].filter(Boolean);
}

/** The user is looking at this chat right now. */
export function chatIsWatched(chatId: string): boolean {
  return chatsInSight().includes(chatId) && document.hasFocus();
}
