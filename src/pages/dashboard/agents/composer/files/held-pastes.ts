/** A long paste is saved to a file, and a short token stands for it in the box. */
import { newToken, pasteName, tokensIn } from "../../../../../common/rules/composer/paste-tokens.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { editDraft } from "../../model/chats/draft-edits.ts";
import { messageBox, readComposer, storePaste } from "../../model/chats/message-box.ts";
import { flashNote } from "../../model/notes.ts";
import { type Pane, paneSlots } from "../../model/panes.ts";
import { redraw } from "../../model/redraw.ts";
import type { HeldPaste } from "../../model/work/unsent.ts";
import { keepExcerpt } from "../../turns/rows/attachment-tile.ts";

/** Making a message of a longer text takes a frame or more, so its token is drawn first. */
const SLOW_TO_SEND_CHARS = 500_000;

export function pasteAsToken(pane: Pane, text: string): void {
  const draft = readComposer(pane);
  // The token must differ from all in the text, also from one whose paste is gone, as in a recalled message.
  const held = { token: newToken(text, tokensIn(draft.text)), text, name: pasteName(text), path: "" };
  editDraft(pane, { insert: spacedAtCaret(pane, held.token), pastes: [...draft.pastes, held] });
  savePaste(held);
}

/** The text as a word of its own at the caret. */
export function spacedAtCaret(pane: Pane, text: string): string {
  const { value, selectionStart } = messageBox(pane);
  return `${/[^ \n]/.test(value[selectionStart - 1] ?? "") ? " " : ""}${text} `;
}

/** Drafts and undo steps share the paste, so all of them learn of its file. */
export function savePaste(held: HeldPaste): void {
  held.saving = writeToFile(held).finally(() => {
    held.saving = undefined;
    redraw.composer();
  });
}

async function writeToFile(held: HeldPaste): Promise<void> {
  if (held.text.length > SLOW_TO_SEND_CHARS)
    await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  const saved = await answerOf(window.zpAgent.savePastedText(held.text));
  if (saved.ok) {
    held.path = saved.path;
    storePaste(held);
    return keepExcerpt(held.path, held.text);
  }
  // In a chat that has left the screen it keeps its token, and goes with the message as text.
  const pane = paneSlots.panes.find((each) => readComposer(each).pastes.includes(held));
  if (pane) expandToken(pane, held, { keepsCaret: true });
  flashNote(
    `${saved.error || "Could not save pasted text."}${pane ? " The pasted text is back in the box." : ""}`,
    "error",
  );
}

export function expandToken(pane: Pane, held: HeldPaste, { keepsCaret = false } = {}): void {
  // A paste from before a restart may be too long to be read back. The agent still gets its file.
  const range = rangeOf(pane, held);
  if (!held.text) flashNote("This file could not be read.", "error");
  else if (range[0] >= 0) editDraft(pane, { insert: held.text, range, keepsCaret });
}

/**
 * Returns whether the letter at that place belonged to a token, which is then gone as a whole, with all between it and
 * the caret.
 */
export function deleteTokenAtCaret(pane: Pane, letter: number): boolean {
  const caret = messageBox(pane).selectionStart;
  const token = readComposer(pane)
    .pastes.map((held) => rangeOf(pane, held))
    .find(([start, end]) => start >= 0 && start <= letter && letter < end);
  if (token) editDraft(pane, { insert: "", range: [Math.min(caret, token[0]), Math.max(caret, token[1])] });
  return token !== undefined;
}

/** Where a paste's token is in the box. Begins at -1 while a recalled message has taken the draft's place. */
export function rangeOf(pane: Pane, { token }: HeldPaste): [start: number, end: number] {
  const start = messageBox(pane).value.indexOf(token);
  return [start, start + token.length];
}
