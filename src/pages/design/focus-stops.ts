/**
 * Moves the focus for Tab and Shift+Tab inside a dialog or a popover. After the last control comes the first
 * again.
 */
export function cycleFocus(event: KeyboardEvent, el: HTMLElement): void {
  const stops = focusStops(el);
  if (stops.length === 0) return;
  event.preventDefault();
  const focused = document.activeElement!;
  // An arrow key or a screen reader may have put the focus on an element that is no tab stop. Tab goes on
  // from its place.
  const { DOCUMENT_POSITION_FOLLOWING } = Node;
  const at = stops.findLastIndex(
    (stop) => stop === focused || stop.compareDocumentPosition(focused) & DOCUMENT_POSITION_FOLLOWING,
  );
  const back = stops[at] === focused ? at - 1 : at;
  stops.at(event.shiftKey ? back : (at + 1) % stops.length)?.focus();
}

const STOPS =
  'a[href], button, input, textarea, select, summary, [contenteditable]:not([contenteditable="false"]), [tabindex]';

/**
 * The tab stops in an element. Hidden and disabled controls take no focus, and Tab would get stuck before
 * them.
 */
export function focusStops(el: HTMLElement): HTMLElement[] {
  return [...el.querySelectorAll<HTMLElement>(STOPS)].filter(
    (one) =>
      one.tabIndex >= 0 &&
      !one.matches(":disabled, [inert], [inert] *") &&
      one.checkVisibility({ visibilityProperty: true }),
  );
}

/** Draws a part of the page anew. Afterwards the control with the same `data-focus` has the focus again. */
export function keepingFocus(root: HTMLElement, draw: () => void): void {
  const key = root.contains(document.activeElement) && (document.activeElement as HTMLElement).dataset.focus;
  draw();
  if (key)
    root.querySelector<HTMLElement>(`[data-focus="${CSS.escape(key)}"]`)?.focus({ preventScroll: true });
}
