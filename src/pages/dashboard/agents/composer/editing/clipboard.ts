/** What a paste becomes, and how a message with its files travels on the clipboard. */
import { isLongPaste, replaceTokens } from "../../../../../common/rules/composer/paste-tokens.ts";
import {
  containsMarkdownTable,
  tidyMarkdownTables,
} from "../../../../../common/rules/composer/tidy-tables.ts";
import { oneLine } from "../../../../../common/rules/one-line.ts";
import { paragraphs } from "../../../../../common/rules/paragraphs.ts";
import { editDraft, joinDraft } from "../../model/chats/draft-edits.ts";
import { messageBox, readComposer } from "../../model/chats/message-box.ts";
import { ownState } from "../../model/own-state.ts";
import type { Pane } from "../../model/panes.ts";
import type { Draft } from "../../model/work/unsent.ts";
import { acceptFiles } from "../files/attaching.ts";
import { pasteAsToken, savePaste } from "../files/held-pastes.ts";
import { clearWholeComposer, NO_FILES, wholeComposerSelected } from "./whole-selection.ts";

const COMPOSER_CLIP_TYPE = "application/x-tamsel-composer";
/**
 * What the last copy put on the clipboard. Only exactly this is pasted as a draft, and only with the same
 * words. Any web page can read this type and write it, and could otherwise attach a private file or hide
 * words behind a token.
 */
const lastCopy = ownState(() => ({ clip: "", words: "" }));
/** A longer text would make every key in the box slow, table or not. */
const MAX_TIDIED_CHARS = 200_000;

export function bindClipboard(pane: Pane): void {
  const box = messageBox(pane);
  box.addEventListener("paste", (event) => {
    if (event.clipboardData && paste(pane, event.clipboardData, event.isTrusted)) event.preventDefault();
  });
  for (const type of ["copy", "cut"] as const) {
    // Without this the browser offers neither for a box that holds only files.
    box.addEventListener(`before${type}`, (event) => wholeComposerSelected(pane) && event.preventDefault());
    box.addEventListener(type, (event) => {
      const isWhole = wholeComposerSelected(pane);
      const selected = isWhole ? readComposer(pane) : partWithPastes(pane);
      if (!event.clipboardData || !selected) return;
      event.preventDefault();
      writeClip(event.clipboardData, selected);
      if (type === "copy") return;
      if (isWhole) clearWholeComposer(pane);
      else editDraft(pane, { insert: "" });
    });
  }
}

/** The selected words with the pastes that they name. Undefined for plain words, which the box copies itself. */
function partWithPastes(pane: Pane): Draft | undefined {
  const { value, selectionStart, selectionEnd } = messageBox(pane);
  const text = value.slice(selectionStart, selectionEnd);
  const pastes = readComposer(pane).pastes.filter(({ token }) => text.includes(token));
  return pastes.length > 0 ? { text, attachments: [], pastes } : undefined;
}

/** Returns false when the box is to paste the text itself, which it does only for the browser's own event. */
function paste(pane: Pane, data: DataTransfer, boxCanPaste: boolean): boolean {
  const clip = readClip(data);
  const text = data.getData("text/plain");
  const files = [...data.files];
  // Copied cells of a spreadsheet bring a picture of themselves along with their text.
  const meansFiles = files.length > 0 && (!text || files.some((file) => window.zpAgent.filePath(file)));
  if (clip) pasteDraft(pane, clip);
  else if (meansFiles) void acceptFiles(pane, files, "paste");
  else if (text.length <= MAX_TIDIED_CHARS && containsMarkdownTable(text))
    editDraft(pane, { insert: tidyMarkdownTables(text) });
  else if (isLongPaste(text)) pasteAsToken(pane, text);
  else if (boxCanPaste || !text) return false;
  else editDraft(pane, { insert: text, ...(wholeComposerSelected(pane) && NO_FILES) });
  return true;
}

function writeClip(data: DataTransfer, draft: Draft): void {
  const spelledOut = replaceTokens(
    draft.text,
    (token) => draft.pastes.find((held) => held.token === token)?.text || token,
  );
  const words = paragraphs(spelledOut.trimEnd(), draft.attachments.map(({ path }) => path).join("\n"));
  const clip = JSON.stringify({ v: 1, ...draft });
  data.setData("text/plain", words);
  data.setData(COMPOSER_CLIP_TYPE, clip);
  // Some systems write line breaks and spaces in a way of their own.
  Object.assign(lastCopy, { clip, words: oneLine(words) });
}

function readClip(data: DataTransfer): Draft | undefined {
  const clip = data.getData(COMPOSER_CLIP_TYPE);
  if (!clip || clip !== lastCopy.clip) return undefined;
  return oneLine(data.getData("text/plain")) === lastCopy.words ? JSON.parse(clip) : undefined;
}

function pasteDraft(pane: Pane, clip: Draft): void {
  const here: Draft = wholeComposerSelected(pane) ? { text: "", ...NO_FILES } : readComposer(pane);
  const { text, attachments, pastes } = joinDraft(here, clip);
  editDraft(pane, { insert: text, attachments, pastes });
  for (const held of pastes.slice(here.pastes.length)) if (!held.path) savePaste(held);
}
