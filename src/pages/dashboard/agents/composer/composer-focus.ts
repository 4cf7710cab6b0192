/**
 * Dictation types only where it knows that a caret is, and the system can't see into the app's own window. So the page
 * tells of all its text fields, whichever screen they stand on. A terminal takes no pasted words.
 */
const TEXT_FIELDS =
  ':is(textarea, input:is(:not([type]), [type="text"], [type="search"], [type="url"], [type="email"])):not(:read-only, .xterm-helper-textarea)';

export function bindCaretReport(): void {
  window.addEventListener("focusin", ({ target }) => report(isTextField(target)));
  // If another element gets the focus, `focusin` reports that one.
  window.addEventListener("focusout", ({ relatedTarget }) => relatedTarget ?? report(false));
  window.addEventListener("blur", () => report(false));
  window.addEventListener("focus", () => report(isTextField(document.activeElement)));
  if (isTextField(document.activeElement)) report(true);
}

const isTextField = (target: unknown) => target instanceof Element && target.matches(TEXT_FIELDS);

function report(hasCaret: boolean): void {
  window.zpAgent.setComposerFocus(hasCaret);
}
