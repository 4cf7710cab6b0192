/** Select All takes the attached files along with the words. */
import { type DraftChange, editDraft } from "../../model/chats/draft-edits.ts";
import { messageBox, readComposer } from "../../model/chats/message-box.ts";
import type { Pane } from "../../model/panes.ts";
import type { Draft } from "../../model/work/unsent.ts";

export const NO_FILES = { attachments: [], pastes: [] } satisfies DraftChange;

const selected = new WeakMap<Pane, Draft & { chatId: string | null }>();

export function selectWholeComposer(pane: Pane): void {
  messageBox(pane).select();
  const draft = readComposer(pane);
  // Without files, the text field's own selection is enough.
  if (draft.attachments.length + draft.pastes.length === 0) return;
  selected.set(pane, { ...draft, chatId: pane.chatId });
  pane.part("agentAttachments").classList.add("is-selected");
}

/** Whether all of the composer is selected. A change of chat, files or the box's own selection ends that. */
export function wholeComposerSelected(pane: Pane): boolean {
  const was = selected.get(pane);
  if (!was) return false;
  const { selectionStart, selectionEnd } = messageBox(pane);
  const { text, attachments } = readComposer(pane);
  const isSame = was.chatId === pane.chatId && was.text === text && was.attachments === attachments;
  if (isSame && selectionStart === 0 && selectionEnd === text.length) return true;
  endWholeSelection(pane);
  return false;
}

export function endWholeSelection(pane: Pane): void {
  if (selected.delete(pane)) pane.part("agentAttachments").classList.remove("is-selected");
}

export function clearWholeComposer(pane: Pane): void {
  editDraft(pane, { insert: "", ...NO_FILES });
}
