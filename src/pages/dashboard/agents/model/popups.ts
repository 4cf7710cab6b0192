import { dialog } from "../../../design/dialog.ts";

const OPEN_POPUP =
  ':is([aria-modal="true"], [role="dialog"], [role="menu"]):not(.is-closing, [data-leaving])';
const OWN_FOCUS = 'input, textarea, select, iframe, [contenteditable]:not([contenteditable="false"])';

/** A dialog, a menu or anything else that floats over the view and has the keyboard. */
export function popupIsOpen(): boolean {
  return [...document.querySelectorAll(OPEN_POPUP)].some((popup) => popup.checkVisibility());
}

/** Whether a dialog is open or a name is being edited. Meanwhile, nothing may change the tabs or panes. */
export function switchingIsBlocked(): boolean {
  return dialog.isOpen() || document.activeElement?.matches(".agent-row-rename") === true;
}

/** Whether the focus is in a field or a popup, which then gets what the user types. */
export function typingIsTaken(): boolean {
  return document.activeElement?.matches(OWN_FOCUS) || popupIsOpen();
}

/**
 * Whether the caret must stay where it is, also because text is selected, which the user may want to copy.
 */
export function cursorIsTaken(): boolean {
  return typingIsTaken() || getSelection()?.isCollapsed === false;
}
