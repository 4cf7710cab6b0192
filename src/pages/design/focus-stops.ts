/** Tab inside a dialog or a popover, from whose last control it comes back to the first. */
export function cycleFocus(event: KeyboardEvent, el: HTMLElement): void {
  const stops = focusStops(el);
  if (stops.length === 0) return;
  event.preventDefault();
  const focused = document.activeElement!;
  // An arrow key or a screen reader may have gone to what is no stop itself. Tab goes on from there.
  const { DOCUMENT_POSITION_FOLLOWING } = Node;
  const at = stops.findLastIndex(
    (stop) => stop === focused || stop.compareDocumentPosition(focused) & DOCUMENT_POSITION_FOLLOWING,
  );
  const back = stops[at] === focused ? at - 1 : at;
  stops.at(event.shiftKey ? back : (at + 1) % stops.length)?.focus();
}

const STOPS =
  'a[href], button, input, textarea, select, summary, [contenteditable]:not([contenteditable="false"]), [tabindex]';

/** Without what is hidden or disabled: that takes no focus, and Tab would stick before it. */
export function focusStops(el: HTMLElement): HTMLElement[] {
  return [...el.querySelectorAll<HTMLElement>(STOPS)].filter(
    (one) =>
      one.tabIndex >= 0 &&
      !one.matches(":disabled, [inert], [inert] *") &&
      one.checkVisibility({ visibilityProperty: true }),
  );
}

/** After a drawing, the control with the same `data-focus` has the focus again. */
export function keepingFocus(root: HTMLElement, draw: () => void): void {
  const key = root.contains(document.activeElement) && (document.activeElement as HTMLElement).dataset.focus;
  draw();
  if (key)
    root.querySelector<HTMLElement>(`[data-focus="${CSS.escape(key)}"]`)?.focus({ preventScroll: true });
}
