/** The key that is held to dictate on Windows: any key by its place on the keyboard, alone or with modifiers. */
import type { WindowsDictationKey } from "../../../../common/contract/dictation.ts";
import { fieldsOf, listOf, textOf } from "../../../../common/rules/loose-json.ts";

type Modifier = WindowsDictationKey["mods"][number];

/** A key with all that the key watcher needs of it. */
export interface DescribedKey extends WindowsDictationKey {
  /** As it is shown, such as "Ctrl+Alt+Space". */
  label: string;
  /** Its number in Windows. */
  vk: number;
  /** The Windows numbers of its modifiers. Left and right have the same. */
  modVks: number[];
  /** Keeps the app in front from getting the key too. Modifiers go on working for everything else. */
  swallow: boolean;
}

const DEFAULT_KEY: WindowsDictationKey = { code: "ControlRight", mods: [] };

/** In the order in which they are written. */
const MODIFIERS: Record<Modifier, { vk: number; label: string }> = {
  Control: { vk: 17, label: "Ctrl" },
  Alt: { vk: 18, label: "Alt" },
  Shift: { vk: 16, label: "Shift" },
  Meta: { vk: 91, label: "Windows" },
};

const MODIFIER_KEYS: Record<string, [vk: number, label: string]> = {
  ControlLeft: [162, "Left Ctrl"],
  ControlRight: [163, "Right Ctrl"],
  AltLeft: [164, "Left Alt"],
  AltRight: [165, "Right Alt"],
  ShiftLeft: [160, "Left Shift"],
  ShiftRight: [161, "Right Shift"],
  MetaLeft: [91, "Windows"],
  MetaRight: [92, "Right Windows"],
};

/** These write something, so alone they can't dictate. */
const TYPING_KEYS: Record<string, [vk: number, label?: string]> = {
  Space: [32],
  Tab: [9],
  Enter: [13],
  Backquote: [192, "`"],
  Minus: [189],
  Equal: [187],
  BracketLeft: [219],
  BracketRight: [221],
  Backslash: [220],
  Semicolon: [186],
  Quote: [222],
  Comma: [188],
  Period: [190],
  Slash: [191],
  ...series(26, (at) => [`Key${letter(at)}`, [65 + at, letter(at)]]),
  ...series(10, (at) => [`Digit${at}`, [48 + at, `${at}`]]),
  ...series(10, (at) => [`Numpad${at}`, [96 + at, `Numpad ${at}`]]),
};

const OTHER_KEYS: Record<string, [vk: number, label?: string]> = {
  ContextMenu: [93, "Menu"],
  CapsLock: [20, "Caps Lock"],
  Insert: [45],
  Delete: [46],
  Home: [36],
  End: [35],
  PageUp: [33, "Page Up"],
  PageDown: [34, "Page Down"],
  Pause: [19],
  ScrollLock: [145, "Scroll Lock"],
  NumLock: [144, "Num Lock"],
  ArrowLeft: [37, "Left Arrow"],
  ArrowRight: [39, "Right Arrow"],
  ArrowUp: [38, "Up Arrow"],
  ArrowDown: [40, "Down Arrow"],
  ...series(24, (at) => [`F${at + 1}`, [112 + at]]),
};

const KEYS = new Map(Object.entries({ ...MODIFIER_KEYS, ...TYPING_KEYS, ...OTHER_KEYS }));

/** A stored key, whatever became of it. One that can't be used gives the default, so there always is a key. */
export function normalizeKey(value: unknown): DescribedKey {
  const key = readKey(value);
  const isUsable = KEYS.has(key.code) && !(key.code in MODIFIER_KEYS && key.mods.length > 0);
  return describe(isUsable ? key : DEFAULT_KEY);
}

/** Why the user can't have this key, as a sentence for them. Empty when they can. */
export function rejectReason(value: unknown): string {
  const key = readKey(value);
  if (key.code === "Escape") return "Esc cancels. Pick another key.";
  if (!KEYS.has(key.code)) return "Tamsel cannot use that key. Pick another one, like Right Ctrl.";
  const types = key.code in TYPING_KEYS && key.mods.every((modifier) => modifier === "Shift");
  return types
    ? `${labelOf(key.code)} is used for typing. Hold Ctrl or Alt with it, or pick a key like Right Ctrl.`
    : "";
}

function readKey(value: unknown): WindowsDictationKey {
  const { code, mods } = fieldsOf(value);
  const held = listOf(mods);
  const names = Object.keys(MODIFIERS) as Modifier[];
  return { code: textOf(code), mods: names.filter((name) => held.includes(name)) };
}

function describe({ code, mods }: WindowsDictationKey): DescribedKey {
  return {
    code,
    mods: [...mods],
    label: [...mods.map((name) => MODIFIERS[name].label), labelOf(code)].join("+"),
    vk: KEYS.get(code)![0],
    modVks: mods.map((name) => MODIFIERS[name].vk),
    swallow: !(code in MODIFIER_KEYS),
  };
}

function labelOf(code: string): string {
  return KEYS.get(code)?.[1] ?? code;
}

function letter(at: number): string {
  return String.fromCharCode(65 + at);
}

function series<Row>(length: number, row: (at: number) => [string, Row]): Record<string, Row> {
  return Object.fromEntries(Array.from({ length }, (_, at) => row(at)));
}
