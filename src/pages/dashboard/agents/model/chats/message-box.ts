/**
 * A pane's message box serves whichever chat the pane shows. A sentence begun in one chat must never follow the user
 * into the next, where it could go to the wrong agent, and must be there again after a switch, a reload or a restart.
 */

import { pasteName } from "../../../../../common/rules/composer/paste-tokens.ts";
import { recordsOf, textOf } from "../../../../../common/rules/loose-json.ts";
import { dialog } from "../../../../design/dialog.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { readStored, readStoredJson, writeStored } from "../../../../shared/page-store.ts";
import { viewIsShown } from "../frame.ts";
import { ownState } from "../own-state.ts";
import { focusedPane, type Pane, paneSlots } from "../panes.ts";
import { cursorIsTaken } from "../popups.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import type { Draft, HeldPaste } from "../work/unsent.ts";

/** Followed by a chat's id, the key of its unsent words. With a key for each, typing writes only one text. */
const DRAFT_KEY_PREFIX = "tamsel-composer-draft:";

/** The same for the files of its long pastes. Without them the agent would get no more of a paste than its token. */
const PASTES_KEY_PREFIX = "tamsel-composer-pastes:";

/** The same for its attached files. */
const FILES_KEY_PREFIX = "tamsel-composer-files:";

/**
 * Matches something while the user works elsewhere with the keyboard. They may be at a button, and if the
 * message box took the focus, their next Enter would send the draft. Or they are about to change a cell of a
 * table.
 */
const KEYBOARD_WORK = ":focus-visible:not(.agent-composer textarea), .agent-editor :focus";

export const drafts = ownState(() => ({
  /** An empty draft has no entry. */
  byChat: new Map<string, Draft>(),
  /** When the user began to write each. Words that came into the box in another way have no entry. */
  begunAt: new Map<string, number>(),
}));

export function messageBox(pane: Pane): HTMLTextAreaElement {
  return pane.part("agentComposerInput");
}

/**
 * Takes the place of a chat's id as long as the chat is not made yet. Each project has its own, since a draft
 * that was carried over to another project would be sent there.
 */
export function unmadeChatIn(spaceId: string | null): string {
  return `new:${spaceId ?? ""}`;
}

/** Whose draft a pane's box holds. */
export function draftIdOf(pane: Pane): string {
  return pane.chatId ?? unmadeChatIn(state.activeSpaceId);
}

/** What a pane's composer holds now. */
export function readComposer(pane: Pane): Draft {
  const { attachments = [], pastes = [] } = drafts.byChat.get(draftIdOf(pane)) ?? {};
  return { text: messageBox(pane).value, attachments, pastes };
}

export function holdsDraft(pane: Pane): boolean {
  const { text, attachments, pastes } = readComposer(pane);
  return /\S/.test(text) || attachments.length > 0 || pastes.length > 0;
}

/** Keeps what is in the box with the chat it was written for. Cheap enough for every key press. */
export function saveDraft(pane: Pane): void {
  writeDraft(draftIdOf(pane), readComposer(pane));
}

/** Puts its chat's draft into a pane's box. What the box holds now is dropped: `saveDraft` comes first. */
export function restoreDraft(pane: Pane): void {
  messageBox(pane).value = draftOf(draftIdOf(pane)).text;
  redraw.composer();
}

/** Replaces the draft in its message box too, or the next switch of chat would save the old words again. */
export function replaceDraft(chatId: string, draft: Draft): void {
  // Words that were begun after an agent's request answer it. A message that is taken back never does.
  drafts.begunAt.delete(chatId);
  setDraft(chatId, draft);
  const pane = paneSlots.panes.find((shown) => draftIdOf(shown) === chatId);
  if (pane) restoreDraft(pane);
}

export function draftOf(chatId: string): Draft {
  return drafts.byChat.get(chatId) ?? storedDraft(chatId);
}

function storedDraft(chatId: string): Draft {
  const text = readStored(DRAFT_KEY_PREFIX + chatId) ?? "";
  const pastes = recordsOf(readStoredJson(PASTES_KEY_PREFIX + chatId))
    .map(({ token, name, path }) => ({
      token: textOf(token),
      name: textOf(name),
      path: textOf(path),
      text: "",
    }))
    .filter(({ token, path }) => token && path && text.includes(token));
  const attachments = recordsOf(readStoredJson(FILES_KEY_PREFIX + chatId)).flatMap((file) =>
    textOf(file.path) ? { ...file, path: textOf(file.path), name: textOf(file.name) } : [],
  );
  const draft = { text, attachments, pastes };
  if (pastes.length + attachments.length > 0) drafts.byChat.set(chatId, draft);
  for (const held of pastes) void readPaste(held);
  return draft;
}

/** A paste that was sent before. Its text is read in the background, since the agent needs only the file. */
export function pasteFromFile(token: string, path: string): HeldPaste {
  const held = { token, path, name: pasteName(""), text: "" };
  void readPaste(held).then(() => (held.name = pasteName(held.text)));
  return held;
}

async function readPaste(held: HeldPaste): Promise<void> {
  held.text = await savedPasteText(held.path);
}

/** The text of a paste's file. Empty if the file is gone or too long. */
export async function savedPasteText(path: string): Promise<string> {
  const file = await answerOf(window.zpAgent.previewReadFile({ path }));
  return (file.ok && file.content) || "";
}

/** Stores a paste once it has a file. */
export function storePaste(held: HeldPaste): void {
  for (const [chatId, { pastes }] of drafts.byChat) if (pastes.includes(held)) storePastes(chatId, pastes);
}

function storePastes(chatId: string, pastes: readonly HeldPaste[]): void {
  const saved = pastes.filter(({ path }) => path).map(({ token, name, path }) => ({ token, name, path }));
  storeList(PASTES_KEY_PREFIX + chatId, saved);
}

function storeList(key: string, list: readonly object[]): void {
  const text = list.length > 0 ? JSON.stringify(list) : null;
  if (text !== readStored(key)) writeStored(key, text);
}

/**
 * Stores a draft that the user writes, and notes when they began. Not for words that come back into the box.
 */
export function writeDraft(chatId: string, draft: Draft): void {
  if (/\S/.test(draft.text) && !/\S/.test(draftOf(chatId).text)) drafts.begunAt.set(chatId, Date.now());
  setDraft(chatId, draft);
}

export function setDraft(chatId: string, draft: Draft): void {
  const hasWords = /\S/.test(draft.text);
  if (!hasWords) drafts.begunAt.delete(chatId);
  if (hasWords || draft.attachments.length > 0 || draft.pastes.length > 0) drafts.byChat.set(chatId, draft);
  else drafts.byChat.delete(chatId);
  writeStored(DRAFT_KEY_PREFIX + chatId, hasWords ? draft.text : null);
  storePastes(chatId, draft.pastes);
  storeList(FILES_KEY_PREFIX + chatId, draft.attachments);
}

export function forgetDraft(chatId: string): void {
  replaceDraft(chatId, { text: "", attachments: [], pastes: [] });
}

/**
 * The caret stays where the user has left it: what they have copied elsewhere is to go there. Words that are still
 * selected are not replaced by the next key. On another screen or in a dialog, nothing happens.
 */
export function focusComposer(): void {
  if (!viewIsShown() || dialog.isOpen()) return;
  const box = messageBox(focusedPane());
  box.focus();
  box.setSelectionRange(box.selectionEnd, box.selectionEnd);
}

export function keyboardIsElsewhere(): boolean {
  return document.querySelector(KEYBOARD_WORK) !== null;
}

/** Whether the caret may go back to the box now that a chat has answered, without taking it from other work. */
export function cursorFreeAfterAnswer(chatId: string): boolean {
  return chatId === state.activeChatId && viewIsShown() && !cursorIsTaken() && !keyboardIsElsewhere();
}
