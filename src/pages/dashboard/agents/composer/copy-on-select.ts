/** Text selected with the mouse is copied. The keyboard never copies: it selects what is to be deleted or typed over. */
import { copyText } from "../../../shared/clipboard.ts";
import { switches } from "../../../shared/switches.ts";
import { messageBox } from "../model/chats/message-box.ts";
import { flashNote } from "../model/notes.ts";
import type { PanePart } from "../model/view-part.ts";

export const copyOnSelect: PanePart = {
  bind(pane) {
    copyOnSelectInList(pane.part("agentChatMessages"));
    copyOnSelectInBox(messageBox(pane));
  },
};

function copyOnSelectInList(list: HTMLElement): void {
  list.addEventListener("mouseup", ({ target }) => {
    // Folding something open must not copy the old selection again.
    if ((target as Element).closest("button, summary")) return;
    const selection = getSelection();
    if (selection && list.contains(selection.anchorNode) && list.contains(selection.focusNode))
      copySelected(selection.toString());
  });
}

function copyOnSelectInBox(box: HTMLTextAreaElement): void {
  const copy = () => copySelected(box.value.slice(box.selectionStart, box.selectionEnd));
  let pending: number | undefined;
  // A click drops the old selection only after its release has been heard.
  const released = () => {
    pending = window.setTimeout(copy);
  };
  box.addEventListener("mousedown", ({ button }) => {
    clearTimeout(pending);
    // A selecting drag often ends beyond the box's edge.
    if (button === 0) window.addEventListener("mouseup", released, { once: true });
  });
}

async function copySelected(text: string): Promise<void> {
  if (switches.agentSelectionCopy && text.trim() && (await copyText(text))) flashNote("Copied");
}
