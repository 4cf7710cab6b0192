/**
 * A dialog that comes by itself takes the keyboard from whoever is writing. Until they pause, they haven't seen it, and an
 * Enter of theirs is no answer to it.
 */

const PAUSE_MS = 700;

let writtenAt = Number.NEGATIVE_INFINITY;

export function followWriting(page: Window): void {
  const follow = (event: Event) => {
    writtenAt = event instanceof KeyboardEvent && isWord(event) ? event.timeStamp : Number.NEGATIVE_INFINITY;
  };
  for (const type of ["keydown", "pointerdown"]) page.addEventListener(type, follow, { capture: true });
}

/** Any other key, and a press, may have asked for what comes next. So may a space on a button. */
function isWord(event: KeyboardEvent): boolean {
  const isInField = (event.target as Element).matches("input, textarea, [contenteditable]");
  return isInField && (event.isComposing || isSign(event));
}

function isSign({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return key.length === 1 && !ctrlKey && !metaKey && !altKey;
}

/** Nobody means a button by it. It is the next thought of somebody who has just sent the last one. */
function isLetterOnButton(event: KeyboardEvent): boolean {
  return event.target instanceof HTMLButtonElement && isSign(event) && event.key !== " ";
}

/** For what comes up now. Answers whether a key still belongs to what was being written then. */
export function keysOfWriting(): (event: KeyboardEvent) => boolean {
  let lastAt = writtenAt;
  return (event) => {
    const { timeStamp } = event;
    const goesOn = timeStamp - lastAt < PAUSE_MS || isLetterOnButton(event);
    lastAt = goesOn ? timeStamp : Number.NEGATIVE_INFINITY;
    return goesOn;
  };
}
