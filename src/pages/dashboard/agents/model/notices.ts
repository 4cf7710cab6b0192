/** What the user should know of a chat also later. It stands under the chat's message box, where a toast would pass. */
import { fieldsOf } from "../../../../common/rules/loose-json.ts";
import { changeStoredFields, readStoredJson } from "../../../shared/page-store.ts";
import { ownState } from "./own-state.ts";
import { redraw } from "./redraw.ts";
import { textsByKey } from "./stored-values.ts";

const PUT_BACK_KEY = "tamsel_agent_put_back";

export interface Notice {
  text: string;
  /** It goes when this no longer holds. Without it, it is about one message, and goes when the user writes the next. */
  holds?: () => boolean;
  /** A press on it also takes the notice away. */
  button?: { label: string; act(): unknown };
  /** It offers to put back what an edit took out, from the message with this id on, and so outlasts a restart. */
  putsBack?: string;
  /** Of each pile only the newest is seen: the one before it holds again when that has gone. */
  pile?: "edits" | "put back";
}

const notices = ownState(() => ({ byChat: new Map<string, Notice[]>() }));

export const NOTICES = Symbol("notices");

/** The same words stand there once, unless they put back something else. */
export function showNotice(chatId: string, notice: Notice): void {
  const { text, putsBack } = notice;
  const others = allOf(chatId).filter((other) => other.text !== text || other.putsBack !== putsBack);
  setNotices(chatId, [...others, notice]);
}

/** What is seen of them, the oldest first. What leads further back stands last, so that it keeps its place. */
export function noticesOf(chatId: string | null): Notice[] {
  const all = allOf(chatId);
  const seen = all.filter(
    (notice) => !notice.pile || notice === all.findLast(({ pile }) => pile === notice.pile),
  );
  return seen.sort((one, other) => Number(one.pile === "edits") - Number(other.pile === "edits"));
}

export function keepNotices(chatId: string, isKept: (notice: Notice) => boolean): void {
  setNotices(chatId, allOf(chatId).filter(isKept));
}

function allOf(chatId: string | null): Notice[] {
  return notices.byChat.get(chatId ?? "")?.filter(({ holds }) => holds?.() ?? true) ?? [];
}

function setNotices(chatId: string, next: Notice[]): void {
  notices.byChat.set(chatId, next);
  const offers = next.flatMap(({ putsBack, text, holds }) => (putsBack && holds ? [[putsBack, text]] : []));
  const stored = offers.length > 0 ? Object.fromEntries(offers) : undefined;
  changeStoredFields(PUT_BACK_KEY, (byChat) => ({ ...byChat, [chatId]: stored }));
  redraw.topic(NOTICES);
}

/** What an earlier page had offered to put back. */
export function storedOffers(): { chatId: string; messageId: string; text: string }[] {
  return Object.entries(fieldsOf(readStoredJson(PUT_BACK_KEY))).flatMap(([chatId, offers]) =>
    Object.entries(textsByKey(offers)).map(([messageId, text]) => ({ chatId, messageId, text })),
  );
}
