import { ownState } from "../own-state.ts";
import { paneSlots } from "../panes.ts";
import { turnOf, workOf } from "../work/chat-work.ts";
import { ChatBodyCache } from "./chat-cache.ts";

/** Where the user was reading in a chat that was not scrolled to its end when they left it. */
export interface ReadingSpot {
  /** The message whose row was the last to begin at or above the top of the view. */
  messageId: string;
  /** From the top of the view to the top of that row. */
  offset: number;
  /** The message that opens that row's turn. The chat is read from here, so that the turn is whole. */
  fromId: string;
}

/** The chats whose messages have been read. */
export const loaded = ownState(() => ({
  chatById: new ChatBodyCache({ keep: isInUse }),
  /** Held chats that may have gone on at another computer. They are read again once they are opened. */
  oldIds: new Set<string>(),
  /** The chat that is being read for the focused pane. */
  loadingChatId: null as string | null,
  /** Why a chat that isn't held could not be read, by its id. */
  failures: new Map<string, string>(),
  /** By the chat's id. The chat is loaded from this spot on, and no message after it is unloaded. */
  readingSpots: new Map<string, ReadingSpot>(),
}));

/** A body that is on screen or about to change stays loaded, however many others there are. */
function isInUse(chatId: string): boolean {
  const work = workOf(chatId);
  return (
    paneSlots.panes.some((pane) => pane.chatId === chatId || pane.shownChatId === chatId) ||
    turnOf(work) !== undefined ||
    work.review !== undefined ||
    work.senders > 0
  );
}
