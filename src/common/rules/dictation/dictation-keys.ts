/** The keys that can be held to dictate on a Mac. A key goes by its place on the keyboard, so it outlasts a change of layout. */
import type { DictationKey } from "../../contract/records/app.ts";
import { fieldsOf } from "../loose-json.ts";

export type { DictationKey };

const DEFAULT_DICTATION_KEY: DictationKey = { keycode: 63, code: "Fn", label: "Fn" };

/** In the order of the alphabet, of the digits from 0, and of F1 to F20. */
const LETTERS = [
  0, 11, 8, 2, 14, 3, 5, 4, 34, 38, 40, 37, 46, 45, 31, 35, 12, 15, 1, 17, 32, 9, 13, 7, 16, 6,
];
const DIGITS = [29, 18, 19, 20, 21, 23, 22, 26, 28, 25];
const NUMPAD_DIGITS = [82, 83, 84, 85, 86, 87, 88, 89, 91, 92];
const FUNCTION_KEYS = [
  122, 120, 99, 118, 96, 97, 98, 100, 101, 109, 103, 111, 105, 107, 113, 106, 64, 79, 80, 90,
];

const NAMED_KEYS: Record<string, [keycode: number, label?: string]> = {
  MetaLeft: [55, "Left Command"],
  MetaRight: [54, "Right Command"],
  ShiftLeft: [56, "Left Shift"],
  ShiftRight: [60, "Right Shift"],
  AltLeft: [58, "Left Option"],
  AltRight: [61, "Right Option"],
  ControlLeft: [59, "Left Control"],
  ControlRight: [62, "Right Control"],
  Enter: [36],
  Tab: [48],
  Space: [49],
  Backspace: [51],
  Escape: [53],
  Insert: [114],
  Delete: [117],
  Home: [115],
  End: [119],
  PageUp: [116, "Page Up"],
  PageDown: [121, "Page Down"],
  ArrowLeft: [123, "Left Arrow"],
  ArrowRight: [124, "Right Arrow"],
  ArrowDown: [125, "Down Arrow"],
  ArrowUp: [126, "Up Arrow"],
  Backquote: [50, "`"],
  Minus: [27, "-"],
  Equal: [24, "="],
  BracketLeft: [33, "["],
  BracketRight: [30, "]"],
  Backslash: [42, "\\"],
  Semicolon: [41, ";"],
  Quote: [39, "'"],
  Comma: [43, ","],
  Period: [47, "."],
  Slash: [44, "/"],
  NumpadDecimal: [65, "Numpad ."],
  NumpadMultiply: [67, "Numpad ×"],
  NumpadAdd: [69, "Numpad +"],
  NumpadDivide: [75, "Numpad ÷"],
  NumpadEnter: [76, "Numpad Enter"],
  NumpadSubtract: [78, "Numpad -"],
  NumpadEqual: [81, "Numpad ="],
  NumpadComma: [95],
  NumLock: [71],
  IntlBackslash: [10],
  IntlYen: [93],
  IntlRo: [94],
  Lang1: [104],
  Lang2: [102],
};

const KEYS: readonly DictationKey[] = [
  DEFAULT_DICTATION_KEY,
  ...LETTERS.map((keycode, at) => {
    const letter = String.fromCharCode(65 + at);
    return { keycode, code: `Key${letter}`, label: letter };
  }),
  ...DIGITS.map((keycode, digit) => ({ keycode, code: `Digit${digit}`, label: `${digit}` })),
  ...NUMPAD_DIGITS.map((keycode, digit) => ({ keycode, code: `Numpad${digit}`, label: `Numpad ${digit}` })),
  ...FUNCTION_KEYS.map((keycode, at) => ({ keycode, code: `F${at + 1}`, label: `F${at + 1}` })),
  ...Object.entries(NAMED_KEYS).map(([code, [keycode, label = code]]) => ({ keycode, code, label })),
];

/** The key that a page asks for with `{useFn}`, `{keycode}` or `{code}`. */
export function chosenDictationKey(choice: unknown): DictationKey | undefined {
  const { useFn, keycode, code } = fieldsOf(choice);
  if (useFn) return DEFAULT_DICTATION_KEY;
  return KEYS.find((key) => (Number.isInteger(keycode) ? key.keycode === keycode : key.code === code));
}

/** A stored key counts by its name, whatever number stands beside it. */
export function normalizeDictationHotkey(stored: unknown): DictationKey {
  const { keycode, code } = fieldsOf(stored);
  return (
    chosenDictationKey({ useFn: keycode === DEFAULT_DICTATION_KEY.keycode, code }) ?? DEFAULT_DICTATION_KEY
  );
}
