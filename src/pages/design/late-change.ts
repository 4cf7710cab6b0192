/**
 * An answer that comes late can change what a button does, or put another one in its place, while a press is on its way
 * there. That press was meant for what stood there before, so it does nothing.
 */

/** From seeing something to pressing it, nobody is quicker. */
const REACTION_MS = 500;

/** Until when presses on an element are dropped. */
const settled = new WeakMap<Element, number>();
let pressedAt = Number.NEGATIVE_INFINITY;

/** For a button whose act has changed, or for what holds buttons that have come, gone or moved. */
export function changedLate(element: Element, reactionMs = REACTION_MS): void {
  settled.set(element, performance.now() + reactionMs);
  // Adding the same listeners again does nothing.
  for (const type of ["pointerdown", "keydown"]) window.addEventListener(type, notePress, { capture: true });
  window.addEventListener("click", dropOldPress, { capture: true });
}

/** A key that is held down was pressed once. */
function notePress(event: Event): void {
  if (!(event as KeyboardEvent).repeat) pressedAt = event.timeStamp;
}

function dropOldPress(event: MouseEvent): void {
  // What a script clicks, it has looked up now.
  if (!event.isTrusted || !changedJustBefore(pressedAt, event.target as Element)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

export function changedJustBefore(pressedAt: number, pressed: Element): boolean {
  for (let element: Element | null = pressed; element; element = element.parentElement)
    if (pressedAt < (settled.get(element) ?? Number.NEGATIVE_INFINITY)) return true;
  return false;
}
