/** Dictation types into the box only when it knows the caret is there, and the system names the app's own box wrongly. */

export function bindComposerFocusReport(box: HTMLTextAreaElement): void {
  box.addEventListener("focus", () => report(true));
  box.addEventListener("blur", () => report(false));
  if (document.activeElement === box) report(true);
}

export function bindComposerFocusWindow(): void {
  window.addEventListener("blur", () => report(false));
  window.addEventListener("focus", () =>
    report(document.activeElement?.matches(".agent-composer > textarea") ?? false),
  );
}

function report(focused: boolean): void {
  window.zpAgent.setComposerFocus(focused);
}
