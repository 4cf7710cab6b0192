/**
 * Lines under a chat's message box, for news that the user should still find later. A toast would disappear.
 */
import { ownState } from "./own-state.ts";
import { redraw } from "./redraw.ts";

export interface Notice {
  text: string;
  /**
   * The notice disappears when this becomes false. Without it, the notice is about one message, and
   * disappears when the user writes the next one.
   */
  holds?: () => boolean;
  /** Pressing the button also removes the notice. */
  button?: { label: string; act(): unknown };
}

const notices = ownState(() => ({ byChat: new Map<string, Notice[]>() }));

export const NOTICES = Symbol("notices");

/** A notice with the same text is replaced, so no text stands there twice. */
export function showNotice(chatId: string, notice: Notice): void {
  setNotices(chatId, [...noticesOf(chatId).filter(({ text }) => text !== notice.text), notice]);
}

/** The chat's notices, the oldest first. */
export function noticesOf(chatId: string | null): Notice[] {
  return notices.byChat.get(chatId ?? "")?.filter(({ holds }) => holds?.() ?? true) ?? [];
}

export function keepNotices(chatId: string, isKept: (notice: Notice) => boolean): void {
  setNotices(chatId, noticesOf(chatId).filter(isKept));
}

function setNotices(chatId: string, next: Notice[]): void {
  notices.byChat.set(chatId, next);
  redraw.topic(NOTICES);
}
