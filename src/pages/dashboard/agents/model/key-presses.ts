/** What kind of key press an event is. */
import { onMac } from "../../../shared/platform-words.ts";

/** The code of a key that an input method took. The Enter that ends a composition can come with only this sign. */
const INPUT_METHOD_KEY = 229;

/** A letter with Command or Control, and no other modifier. */
export function command(letter: string): (event: KeyboardEvent) => boolean {
  return ({ key, metaKey, ctrlKey, shiftKey, altKey }) =>
    (metaKey || ctrlKey) && !shiftKey && !altKey && key.toLowerCase() === letter;
}

/** The same with Shift. */
export function commandShift(letter: string): (event: KeyboardEvent) => boolean {
  return ({ key, metaKey, ctrlKey, shiftKey, altKey }) =>
    (metaKey || ctrlKey) && shiftKey && !altKey && key.toLowerCase() === letter;
}

/** This system's own command key, and not the other one. */
export function commandHeld({ metaKey, ctrlKey }: KeyboardEvent | MouseEvent): boolean {
  return onMac() ? metaKey && !ctrlKey : ctrlKey && !metaKey;
}

/** A key by itself, newly pressed. */
export function plain(key: string): (event: KeyboardEvent) => boolean {
  return (event) =>
    event.key === key &&
    !event.repeat &&
    !event.shiftKey &&
    !hasCommandKey(event) &&
    !belongsToInputMethod(event);
}

/** Space is left out: it presses buttons and scrolls. */
export function typesText({ key, isComposing, metaKey, ctrlKey }: KeyboardEvent): boolean {
  if (metaKey || ctrlKey) return false;
  return (key.length === 1 && key !== " ") || key === "Dead" || key === "Process" || isComposing;
}

export function belongsToInputMethod(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === INPUT_METHOD_KEY;
}

export function hasCommandKey(event: KeyboardEvent): boolean {
  return event.metaKey || event.ctrlKey || event.altKey;
}
