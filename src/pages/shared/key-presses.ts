/** What kind of key press an event is. */
import { commandIsHeld, type Stroke, strokeOf } from "../../common/rules/strokes.ts";
import { onMac } from "./platform-words.ts";

export function strokeHere(event: KeyboardEvent): Stroke {
  return strokeOf(event, window.zpDash.platform);
}

/** A key, mostly a letter, with Command or Control and no other modifier. */
export function command(letter: string): (event: KeyboardEvent) => boolean {
  return (event) => isCommand(strokeHere(event), letter, false);
}

/** The same with Shift held. */
export function commandShift(letter: string): (event: KeyboardEvent) => boolean {
  return (event) => isCommand(strokeHere(event), letter, true);
}

function isCommand(
  { key, control, meta, alt, shift, isComposing }: Stroke,
  letter: string,
  withShift: boolean,
) {
  return key === letter && (control || meta) && !alt && shift === withShift && !isComposing;
}

/** Whether this system's own command key is held: Command on a Mac, Control elsewhere. */
export function commandHeld(event: KeyboardEvent | MouseEvent): boolean {
  return commandIsHeld(event, window.zpDash.platform);
}

/** A key without modifiers. Repeats of a held key don't count. */
export function plain(key: string): (event: KeyboardEvent) => boolean {
  return (event) => {
    const stroke = strokeHere(event);
    return (
      stroke.key === key && !event.repeat && !stroke.shift && !stroke.isComposing && !hasCommandKey(event)
    );
  };
}

/**
 * Whether a key press writes text. Space doesn't count: it presses buttons and scrolls. Neither does the key
 * of an accent, which would be lost if the focus moved before its letter. On a Mac, keys with Option count,
 * since they write further characters.
 */
export function typesText(event: KeyboardEvent): boolean {
  const { key, control, meta, alt, isComposing } = strokeHere(event);
  const writes = isComposing ? key !== "Dead" : [...key].length === 1 && key !== " ";
  return writes && !control && !meta && !(alt && !onMac());
}

export function belongsToInputMethod(event: KeyboardEvent): boolean {
  return strokeHere(event).isComposing;
}

export function hasCommandKey(event: KeyboardEvent): boolean {
  const { control, meta, alt } = strokeHere(event);
  return control || meta || alt;
}
