import { copyableSelection, isEditableNode } from "../../../../common/rules/preview/selection.ts";
import { copyText } from "../../../shared/clipboard.ts";
import { switches } from "../../../shared/switches.ts";
import { flashNote } from "./notes.ts";

/**
 * Copies selected text, if the user has chosen that, but never text in a field. There it is often selected to
 * be replaced, and copying it would overwrite what the user is about to paste.
 */
export async function copySelectionIn(place: HTMLElement, { target }: Event): Promise<void> {
  const selection = getSelection();
  // Folding something open must not copy the old selection again.
  if (!switches.agentSelectionCopy || !selection || (target as Element).closest("button, summary")) return;
  const { anchorNode, focusNode } = selection;
  if (!place.contains(anchorNode) || !place.contains(focusNode)) return;
  if (isEditableNode(document.activeElement) || isEditableNode(anchorNode)) return;
  const text = copyableSelection(selection.toString());
  if (text && (await copyText(text))) flashNote("Copied");
}
