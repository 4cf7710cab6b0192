/**
 * One message box serves whichever chat is on screen. A sentence begun in one chat must never follow the person into the
 * next, where it could go to the wrong agent, and must be there again after a switch, a reload or a restart.
 */
import { dialog } from "../../../../design/dialog.ts";
import { element, viewIsShown } from "../frame.ts";
import { ownState } from "../own-state.ts";
import { readStored, writeStored } from "../page-store.ts";
import { cursorIsTaken } from "../popups.ts";
import { redraw } from "../redraw.ts";
import type { Draft } from "../sending/unsent.ts";
import { state } from "../state.ts";

/** With a chat's id, the key of its unsent words. One key a chat, so that a key press writes no other chat's text. */
const DRAFT_KEY_PREFIX = "tamsel-composer-draft:";

export const drafts = ownState(() => ({
  /** Never an empty one. */
  byChat: new Map<string, Draft>(),
}));

/** Keeps what is in the box with the chat it was written for. Cheap enough for every key press. */
export function saveDraft(): void {
  const text = messageBox()?.value;
  if (text === undefined) return;
  // Under the empty id stand the words for a chat not made yet.
  setDraft(state.draftChatId, { text, attachments: [...state.attachments], pastes: [...state.pastes] });
}

/** Hands the box to a chat, with what was left there. What it holds now is dropped: `saveDraft` comes first. */
export function restoreDraft(chatId: string | null): void {
  const { text, attachments, pastes } = draftOf(chatId ?? "");
  const box = messageBox();
  if (box) box.value = text;
  state.attachments = [...attachments];
  state.pastes = [...pastes];
  state.draftChatId = chatId ?? "";
  redraw.composer();
}

/** Only the words outlive the page. */
export function draftOf(chatId: string): Draft {
  return (
    drafts.byChat.get(chatId) ?? {
      text: readStored(DRAFT_KEY_PREFIX + chatId) ?? "",
      attachments: [],
      pastes: [],
    }
  );
}

export function setDraft(chatId: string, draft: Draft): void {
  const hasWords = /\S/.test(draft.text);
  if (hasWords || draft.attachments.length > 0 || draft.pastes.length > 0) drafts.byChat.set(chatId, draft);
  else drafts.byChat.delete(chatId);
  writeStored(DRAFT_KEY_PREFIX + chatId, hasWords ? draft.text : null);
}

/** Empties the box too when it is this chat's, or the next switch would save the words again. */
export function forgetDraft(chatId: string): void {
  setDraft(chatId, { text: "", attachments: [], pastes: [] });
  if (state.draftChatId === chatId) restoreDraft(chatId);
}

/** The caret goes to the end, so a draft is continued. On another screen or in a dialog it stays where it is. */
export function focusComposer(): void {
  const box = messageBox();
  if (!box || !viewIsShown() || dialog.isOpen()) return;
  box.focus();
  box.setSelectionRange(box.value.length, box.value.length);
}

/** Whether the caret may go back to the box now that a chat has answered, without taking it from other work. */
export function cursorFreeAfterAnswer(chatId: string): boolean {
  const isWalkingLists = document.querySelector(".agent-nav-pane :focus-visible") !== null;
  return chatId === state.activeChatId && viewIsShown() && !cursorIsTaken() && !isWalkingLists;
}

function messageBox(): HTMLTextAreaElement | null {
  return element<HTMLTextAreaElement>("agentComposerInput");
}
