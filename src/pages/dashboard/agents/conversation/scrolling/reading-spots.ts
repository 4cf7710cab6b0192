/** A chat that was left further up opens where it was being read. */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import { turnOpener } from "../../../../../common/rules/chats/turns.ts";
import { loaded, type ReadingSpot } from "../../model/chats/loaded-chats.ts";
import { TURN_ID_PREFIX } from "../../model/frame.ts";
import type { Pane } from "../../model/panes.ts";
import type { PaneView } from "../pane-view.ts";
import { viewOf } from "../pane-view.ts";
import { atBottom, holdRowAt } from "./scroll-position.ts";

/** Called when a chat is about to leave the pane, while its rows can still be measured. */
export function rememberReadingSpot(pane: Pane): void {
  const { shownChatId } = pane;
  const view = viewOf(pane);
  if (!shownChatId || !view.scroller.clientHeight) return;
  const spot = view.following || atBottom(view.scroller) ? null : spotIn(view, shownChatId);
  if (spot) loaded.readingSpots.set(shownChatId, spot);
  else loaded.readingSpots.delete(shownChatId);
}

/** Returns nothing if the spot's message isn't loaded: it was taken out, or is older than what was read. */
export function readingSpotFor(chat: OpenedChat): ReadingSpot | undefined {
  const { readingSpots } = loaded;
  const spot = readingSpots.get(chat.id);
  if (spot && !chat.messages.some(({ id }) => id === spot.messageId)) readingSpots.delete(chat.id);
  return readingSpots.get(chat.id);
}

export function restoreReadingSpot(view: PaneView, { messageId, offset }: ReadingSpot): void {
  const row = document.getElementById(TURN_ID_PREFIX + messageId);
  if (row) holdRowAt(view, row, view.scroller.getBoundingClientRect().top + offset);
}

function spotIn({ scroller, column }: PaneView, chatId: string): ReadingSpot | null {
  const edge = scroller.getBoundingClientRect().top;
  const offsetOf = (row: Element) => row.getBoundingClientRect().top - edge;
  const rows = [...column.querySelectorAll(`.agent-turn > [id^="${TURN_ID_PREFIX}"]`)];
  const row = rows.findLast((each) => offsetOf(each) <= 0) ?? rows[0];
  if (!row) return null;

  const messageId = row.id.slice(TURN_ID_PREFIX.length);
  const messages = loaded.chatById.get(chatId)?.messages ?? [];
  const opener = turnOpener(
    messages,
    messages.findIndex(({ id }) => id === messageId),
  );
  return { messageId, offset: offsetOf(row), fromId: opener?.id ?? messageId };
}
