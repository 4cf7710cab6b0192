/** Up and Down walk through what was sent in the chat, as in a terminal. */
import { rememberComposer } from "../../model/chats/draft-edits.ts";
import {
  draftIdOf,
  messageBox,
  pasteFromFile,
  readComposer,
  setDraft,
} from "../../model/chats/message-box.ts";
import { pastesOfPrompt, readPromptHistory } from "../../model/chats/prompt-history.ts";
import type { Pane } from "../../model/panes.ts";
import { redraw } from "../../model/redraw.ts";
import type { Draft } from "../../model/work/unsent.ts";
import { rowsOf } from "./mirror.ts";

interface Browsing {
  chatId: string;
  at: number;
  /** Any other text in the box means that the browsing is over. */
  shown: string;
  /** What the box held before the first Up, with the pastes whose tokens stand in it. */
  draft: Pick<Draft, "text" | "pastes">;
}

const browsing = new WeakMap<Pane, Browsing>();

/** Returns whether the key was used. */
export function stepPromptHistory(pane: Pane, direction: -1 | 1): boolean {
  const box = messageBox(pane);
  const chatId = pane.chatId ?? "";
  const last = browsing.get(pane);
  const going = last?.chatId === chatId && last.shown === box.value ? last : undefined;
  if ((!going && direction > 0) || box.selectionStart !== box.selectionEnd || !caretIsOnEdge(box, direction))
    return false;
  const texts = readPromptHistory(chatId);
  if (texts.length === 0) return false;
  const at = Math.min(going?.at ?? texts.length, texts.length) + direction;
  if (at < 0) return true;

  // Typing into a recalled message ends the browsing, and then only undo leads back to the draft.
  if (!going) rememberComposer(pane);
  const draft = going?.draft ?? readComposer(pane);
  const recalled = texts[at];
  box.value = recalled ?? draft.text;
  box.setSelectionRange(box.value.length, box.value.length);
  if (at < texts.length) browsing.set(pane, { chatId, at, draft, shown: box.value });
  else browsing.delete(pane);
  const pastes =
    recalled === undefined
      ? draft.pastes
      : pastesOfPrompt(chatId, recalled).map(({ token, path }) => pasteFromFile(token, path));
  setDraft(draftIdOf(pane), { ...readComposer(pane), pastes });
  redraw.composer();
  return true;
}

export function stopHistoryBrowsing(pane: Pane): void {
  browsing.delete(pane);
}

/** On the first line that the user sees, or the last: a long paragraph wraps. */
function caretIsOnEdge(box: HTMLTextAreaElement, direction: -1 | 1): boolean {
  const { value, selectionStart: caret } = box;
  const [start, end] = direction < 0 ? [0, caret] : [caret, value.length];
  if (value.slice(start, end).includes("\n")) return false;
  // At the start of a wrapped line, the caret stands with the letter after it.
  const reach = /[^\n]/.test(value[end] ?? "") ? end + 1 : end;
  const rows = rowsOf(box, [[start, reach]])[0]!;
  return rows.every((row) => row.top < rows[0]!.top + row.height / 2);
}
