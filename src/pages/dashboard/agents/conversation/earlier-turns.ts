/** A drawn answer takes many times the room of its words, so a chat that goes on all day keeps only its latest ones. */
import { cutToLastExchanges, letGoBefore } from "../model/chats/chat-loading.ts";
import { paneForChat } from "../model/panes.ts";
import { isEditingIn } from "../turns/replies/message-edit.ts";
import { firstId } from "./kept-turns.ts";
import { olderHistorySlot } from "./older-history.ts";
import { viewOf } from "./pane-view.ts";
import { noticeScroll } from "./scrolling/scroll-follow.ts";
import { pinChatToBottom } from "./scrolling/scroll-position.ts";

const MOST_TURNS = 30;
const KEPT_TURNS = 15;

/**
 * Called when a turn begins. Unloads the chat's older turns, which are read again when the user scrolls up to
 * them. Nothing is unloaded while the user reads further up or uses one of those turns, nor while the view is
 * in motion.
 */
export function letGoOfEarlierTurns(chatId: string): void {
  const pane = paneForChat(chatId);
  if (!pane) {
    cutToLastExchanges(chatId);
    return;
  }
  noticeScroll(pane);
  const view = viewOf(pane);
  const { turnDom, column, following } = view;
  const isMoving = view.glide || view.hold || view.turnFold;
  if (pane.shownChatId !== chatId || !following || isMoving || turnDom.length <= MOST_TURNS) return;
  if (isEditingIn(chatId) || turnDom.slice(0, -KEPT_TURNS).some(({ host }) => isInUse(host))) return;

  view.turnDom = turnDom.slice(-KEPT_TURNS);
  const { turn, host } = view.turnDom[0]!;
  letGoBefore(chatId, firstId(turn)!);
  // The rows are removed before the next draw measures, so that the newest line stays where it is.
  while (column.firstElementChild !== host) column.firstElementChild!.remove();
  column.prepend(olderHistorySlot(chatId));
  pinChatToBottom(view);
}

/** Whether the focus or a selection is in the turn. */
function isInUse(host: HTMLElement): boolean {
  const selection = getSelection();
  return host.matches(":focus-within") || (selection?.type === "Range" && selection.containsNode(host, true));
}
