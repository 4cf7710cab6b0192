/** What the user should know of a chat also later. It stands under the chat's message box, where a toast would pass. */
import { ownState } from "./own-state.ts";
import { redraw } from "./redraw.ts";

export interface Notice {
  text: string;
  /** It goes when this no longer holds. Without it, it is about one message, and goes when the user writes the next. */
  holds?: () => boolean;
  /** A press on it also takes the notice away. */
  button?: { label: string; act(): unknown };
}

const notices = ownState(() => ({ byChat: new Map<string, Notice[]>() }));

export const NOTICES = Symbol("notices");

/** The same words stand there once. */
export function showNotice(chatId: string, notice: Notice): void {
  setNotices(chatId, [...noticesOf(chatId).filter(({ text }) => text !== notice.text), notice]);
}

/** The oldest first. */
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
