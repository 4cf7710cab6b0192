/**
 * A dialog that opens by itself takes the keyboard from a user who is writing. Until the user pauses, they
 * haven't seen it, and an Enter still belongs to their text.
 */

const PAUSE_MS = 700;

let writtenAt = Number.NEGATIVE_INFINITY;

export function followWriting(page: Window): void {
  const follow = (event: Event) => {
    writtenAt = event instanceof KeyboardEvent && isWord(event) ? event.timeStamp : Number.NEGATIVE_INFINITY;
  };
  for (const type of ["keydown", "pointerdown"]) page.addEventListener(type, follow, { capture: true });
}

/**
 * Whether a key writes text in a field. Any other key, a press, or a space on a button may be what opens the
 * next dialog.
 */
function isWord(event: KeyboardEvent): boolean {
  const isInField = (event.target as Element).matches("input, textarea, [contenteditable]");
  return isInField && (event.isComposing || isSign(event));
}

function isSign({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return key.length === 1 && !ctrlKey && !metaKey && !altKey;
}

/** Nobody presses a button with a letter. It belongs to the next message of a user who has just sent one. */
function isLetterOnButton(event: KeyboardEvent): boolean {
  return event.target instanceof HTMLButtonElement && isSign(event) && event.key !== " ";
}

/**
 * Called when a dialog opens. Returns a function that says whether a key still belongs to what the user was
 * writing.
 */
export function keysOfWriting(): (event: KeyboardEvent) => boolean {
  let lastAt = writtenAt;
  return (event) => {
    const { timeStamp } = event;
    const goesOn = timeStamp - lastAt < PAUSE_MS || isLetterOnButton(event);
    lastAt = goesOn ? timeStamp : Number.NEGATIVE_INFINITY;
    return goesOn;
  };
}
