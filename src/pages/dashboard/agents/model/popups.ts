import { dialog } from "../../../design/dialog.ts";

const OPEN_POPUP =
  ':is([aria-modal="true"], [role="dialog"], [role="menu"]):not(.is-closing, [data-leaving])';
const OWN_FOCUS = 'input, textarea, select, iframe, [contenteditable]:not([contenteditable="false"])';

/** A dialog, a menu or anything else that floats over the view and has the keyboard. */
export function popupIsOpen(): boolean {
  return [...document.querySelectorAll(OPEN_POPUP)].some((popup) => popup.checkVisibility());
}

/** A dialog is open or a name is being edited. Whatever would change the tabs or the panes waits for that. */
export function switchingIsBlocked(): boolean {
  return dialog.isOpen() || document.activeElement?.matches(".agent-row-rename") === true;
}

/** The user is in a field or in a popup, which gets what is typed. */
export function typingIsTaken(): boolean {
  return document.activeElement?.matches(OWN_FOCUS) || popupIsOpen();
}

/** That, or the user has selected text, perhaps to copy it: the caret is not the view's to move. */
export function cursorIsTaken(): boolean {
  return typingIsTaken() || getSelection()?.isCollapsed === false;
}
