/**
 * News from the main process can change what a button does, or put another button in its place, just when the
 * user presses it. That press was meant for what stood there before, so it is dropped.
 */

/** Nobody sees a change and reacts to it with a press in less time. */
const REACTION_MS = 500;

/** Until when presses on an element are dropped. */
const settled = new WeakMap<Element, number>();
let pressedAt = Number.NEGATIVE_INFINITY;

/**
 * Call this with a button whose act has changed, or with the container of buttons that have come, gone or
 * moved.
 */
export function changedLate(element: Element, reactionMs = REACTION_MS): void {
  settled.set(element, performance.now() + reactionMs);
  // Adding the same listeners again does nothing.
  for (const type of ["pointerdown", "keydown"]) window.addEventListener(type, notePress, { capture: true });
  window.addEventListener("click", dropOldPress, { capture: true });
}

/** A key that is held down repeats its event, but was pressed only once. */
function notePress(event: Event): void {
  if (!(event as KeyboardEvent).repeat) pressedAt = event.timeStamp;
}

function dropOldPress(event: MouseEvent): void {
  // A script's click is never dropped: the script has looked up the button just now.
  if (!event.isTrusted || !changedJustBefore(pressedAt, event.target as Element)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

export function changedJustBefore(pressedAt: number, pressed: Element): boolean {
  for (let element: Element | null = pressed; element; element = element.parentElement)
    if (pressedAt < (settled.get(element) ?? Number.NEGATIVE_INFINITY)) return true;
  return false;
}
