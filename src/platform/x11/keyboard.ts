/** The keys of an X server, by the names that pages have for them. */
import type { KeyPattern } from "../keys.ts";
import type { XConnection } from "./connection.ts";

export const MODIFIER_MASKS = { shift: 1, control: 4, alt: 8, meta: 64 };

const NAMED_KEYSYMS: Record<string, number> = {
  Space: 0x20,
  Backspace: 0xff08,
  Tab: 0xff09,
  Enter: 0xff0d,
  Escape: 0xff1b,
  Home: 0xff50,
  ArrowLeft: 0xff51,
  ArrowUp: 0xff52,
  ArrowRight: 0xff53,
  ArrowDown: 0xff54,
  PageUp: 0xff55,
  PageDown: 0xff56,
  End: 0xff57,
  Delete: 0xffff,
  ...Object.fromEntries(Array.from({ length: 24 }, (_, at) => [`F${at + 1}`, 0xffbe + at])),
};

const FIRST_MODIFIER = 0xffe1;
const LAST_MODIFIER = 0xffee;

/** The keypad's signs follow from here in the order of the usual ones. */
const KEYPAD = 0xff80;

/** What an event of the keyboard tells of: here, only that another layout is on. */
const [CORE_KEYBOARD, STATE, LAYOUT] = [0x100, 0x4, 0x10];

export interface Keyboard {
  /** Null when the layout has no such key. */
  keycodeOf(key: string): number | null;
  /** The same keycode, and that of the key that writes the same on the keypad. */
  keycodesOf(key: string): number[];
  /** "Tab", "Space" or "a". Empty for a key that has no name here. */
  nameOf(keycode: number): string;
  /** Ctrl, Shift and the like. */
  isModifier(keycode: number): boolean;
}

/** The layout as it is now. */
export async function readKeyboard(x: XConnection): Promise<Keyboard> {
  const { first, count } = x.keycodes;
  const rows =
    (await x.request<number[][]>((client, done) => client.GetKeyboardMapping(first, count, done))) ?? [];
  const keysymOf = (key: string) => (key.length === 1 ? key.toLowerCase().charCodeAt(0) : NAMED_KEYSYMS[key]);
  const keysymAt = (keycode: number) => rows[keycode - first]?.[0] ?? 0;
  function keycodeWith(keysym: number | undefined): number | null {
    const at = rows.findIndex((row) => keysym !== undefined && row.includes(keysym));
    return at < 0 ? null : first + at;
  }
  return {
    keycodeOf: (key) => keycodeWith(keysymOf(key)),
    keycodesOf(key) {
      const onKeypad = /^[-+=\d]$/.test(key) ? KEYPAD + key.charCodeAt(0) : undefined;
      return [keysymOf(key), onKeypad].map(keycodeWith).filter((keycode) => keycode !== null);
    },
    nameOf(keycode) {
      const keysym = keysymAt(keycode);
      const named = Object.keys(NAMED_KEYSYMS).find((name) => NAMED_KEYSYMS[name] === keysym);
      return named ?? (keysym > 0x20 && keysym < 0x100 ? String.fromCharCode(keysym) : "");
    },
    isModifier: (keycode) => keysymAt(keycode) >= FIRST_MODIFIER && keysymAt(keycode) <= LAST_MODIFIER,
  };
}

/** Follows which of the user's layouts is on, such as the Latin or the Cyrillic one. The answer tells its number. */
export async function followLayout(x: XConnection): Promise<() => number> {
  const xkb = await x.extension("xkb");
  let layout = 0;
  x.onEvent(({ name, group }) => {
    if (name === "XkbStateNotify") layout = group;
  });
  x.send(() => xkb?.SelectEvents(CORE_KEYBOARD, STATE, 0, 0, 0, 0, { stateNotify: [LAYOUT, LAYOUT] }));
  const state = xkb && (await x.request<{ group: number }>((_, done) => xkb.GetState(CORE_KEYBOARD, done)));
  layout = state?.group ?? layout;
  return () => layout;
}

export function modifierMask(held: KeyPattern): number {
  const names = Object.keys(MODIFIER_MASKS) as (keyof typeof MODIFIER_MASKS)[];
  return names.reduce((mask, name) => (held[name] ? mask | MODIFIER_MASKS[name] : mask), 0);
}
