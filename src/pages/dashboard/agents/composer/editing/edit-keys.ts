/** Undo, Select All and Backspace, over the words and the files as one message. */

import { commandHeld, hasCommandKey, strokeHere } from "../../../../shared/key-presses.ts";
import {
  beginTyping,
  changeDraft,
  editDraft,
  endTyping,
  rememberComposer,
  stepThroughEdits,
} from "../../model/chats/draft-edits.ts";
import { messageBox, readComposer } from "../../model/chats/message-box.ts";
import type { Pane } from "../../model/panes.ts";
import { deleteTokenAtCaret } from "../files/held-pastes.ts";
import { showCaret } from "./mirror.ts";
import { stopHistoryBrowsing } from "./recall.ts";
import {
  clearWholeComposer,
  endWholeSelection,
  NO_FILES,
  selectWholeComposer,
  wholeComposerSelected,
} from "./whole-selection.ts";

/** Two characters that a key for a word takes together, though they are no word. */
const TWO_SIGNS = /^[^\p{L}\p{N}\s]{2}$/u;

export function bindEditing(pane: Pane): void {
  const box = messageBox(pane);
  box.addEventListener("beforeinput", (event) => onBeforeInput(pane, event));
  box.addEventListener("compositionstart", () => beginEdit(pane));
  box.addEventListener("input", () => {
    endTyping(pane);
    stopHistoryBrowsing(pane);
    const { text, pastes } = readComposer(pane);
    if (pastes.some(({ token }) => !text.includes(token))) changeDraft(pane, {});
  });
  // A right click opens the field's menu, whose Copy and Cut are to take the files too.
  box.addEventListener("mousedown", ({ button }) => button === 0 && endWholeSelection(pane));
  box.addEventListener("blur", () => endWholeSelection(pane));
}

/** Returns whether it took the key. */
export function composerEditKey(pane: Pane, event: KeyboardEvent): boolean {
  if (event.key === "Backspace" || event.key === "Delete") return onDeleteKey(pane, event);
  if (commandHeld(event) && !event.altKey) return onCommandKey(pane, event);
  if (/^(Arrow.*|Home|End|Escape)$/.test(event.key)) endWholeSelection(pane);
  return false;
}

function onCommandKey(pane: Pane, event: KeyboardEvent): boolean {
  const { key: letter, shift } = strokeHere(event);
  if (letter === "z" || letter === "y") step(pane, shift || letter === "y" ? "redo" : "undo");
  else if (shift) return false;
  else if (letter === "a") selectWholeComposer(pane);
  else if ((letter === "c" || letter === "x") && wholeComposerSelected(pane))
    document.execCommand(letter === "c" ? "copy" : "cut");
  else return false;
  return true;
}

/** What changes may be out of sight, and would go without being seen. */
function step(pane: Pane, way: "undo" | "redo"): void {
  stepThroughEdits(pane, way);
  showCaret(messageBox(pane));
}

function onDeleteKey(pane: Pane, event: KeyboardEvent): boolean {
  if (wholeComposerSelected(pane)) {
    clearWholeComposer(pane);
    return true;
  }
  const { value, selectionStart, selectionEnd } = messageBox(pane);
  // On a Mac, Command makes these keys take the whole line.
  if (event.metaKey || selectionStart !== selectionEnd) return false;
  const isForWord = hasCommandKey(event);
  const direction = event.key === "Delete" ? 1 : -1;
  let letter = direction > 0 ? selectionStart : selectionStart - 1;
  // These keys take blanks, and then all signs in a row, such as a token's bracket with the full stop behind it. If
  // they took only a part of a token, the paste would be gone, and nearly look as before.
  while (isForWord && value[letter] === " ") letter += direction;
  while (isForWord && TWO_SIGNS.test(`${value[letter]}${value[letter + direction]}`)) letter += direction;
  if (deleteTokenAtCaret(pane, letter)) return true;
  if (isForWord) return false;

  const { attachments } = readComposer(pane);
  // A key that is held down stops at the start of the box.
  if (event.key === "Delete" || event.repeat || selectionStart > 0 || attachments.length === 0) return false;
  editDraft(pane, { attachments: attachments.slice(0, -1) });
  return true;
}

function onBeforeInput(pane: Pane, event: InputEvent): void {
  const { inputType, isComposing } = event;
  const { value, selectionStart, selectionEnd } = messageBox(pane);
  // A composed word is one step, which began with the composition.
  if (isComposing) return;
  if (inputType.startsWith("history")) {
    event.preventDefault();
    step(pane, inputType === "historyUndo" ? "undo" : "redo");
  } else if (wholeComposerSelected(pane)) beginEdit(pane);
  else if (inputType === "insertText") beginTyping(pane, "type");
  else if (!inputType.startsWith("delete")) beginEdit(pane);
  else if (inputType.endsWith("Forward") ? selectionStart < value.length : selectionEnd > 0)
    beginTyping(pane, "delete");
}

/** What is written over a whole selection replaces the files too. */
function beginEdit(pane: Pane): void {
  if (wholeComposerSelected(pane)) editDraft(pane, NO_FILES);
  else rememberComposer(pane);
  endWholeSelection(pane);
}
