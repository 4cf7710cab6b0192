/** The mouse buttons or keys that open the tab to the left and the tab to the right. */
import type { ChatNavigationBinding, ChatNavigationPrefs } from "../../contract/records/app.ts";
import { fieldsOf, textOf } from "../loose-json.ts";
import { chordOf, type KeyEvent, strokeOf } from "../strokes.ts";

export type NavigationAction = keyof ChatNavigationPrefs;
export type Recorded = { binding: ChatNavigationBinding } | { error: string } | { pending: true };
type KeyBinding = Extract<ChatNavigationBinding, { kind: "key" }>;

export const NAVIGATION_ACTIONS: NavigationAction[] = ["previous", "next"];

export const DEFAULT_NAVIGATION: ChatNavigationPrefs = {
  previous: { kind: "mouse", button: 3 },
  next: { kind: "mouse", button: 4 },
};

const BUTTON_LABELS = { 1: "Mouse Middle", 3: "Mouse Back", 4: "Mouse Forward" };
const MARKS: Record<string, string> = {
  BracketLeft: "[",
  BracketRight: "]",
  Backquote: "`",
  Backslash: "\\",
  Slash: "/",
  Comma: ",",
  Period: ".",
  Minus: "-",
  Equal: "=",
};
const F_KEY = /^F(?:[1-9]|1\d|2[0-4])$/;
const NAMED_KEY = /^(?:Key[A-Z]|Digit\d|Arrow(?:Left|Right|Up|Down)|Tab|Space|Home|End|Page(?:Up|Down))$/;
/** With Command or Control, these belong to the app's menus, to editing, or to the Agents view. */
const TAKEN_KEY = /^(?:Key[ACVXZQWTLFJRHMSUPOIN]|Digit\d|Comma|Backslash|Backquote|Minus|Equal)$/;

/** A binding that can't be used falls back to its default. Only null means that there is none. */
export function normalizeNavigation(stored: unknown): ChatNavigationPrefs {
  const [previous = null, next = null] = NAVIGATION_ACTIONS.map((action) => {
    const value = fieldsOf(stored)[action];
    return value === null ? null : (clean(value) ?? DEFAULT_NAVIGATION[action]);
  });
  return { previous, next: sameBinding(previous, next) ? null : next };
}

function sameBinding(one: ChatNavigationBinding | null, other: ChatNavigationBinding | null): boolean {
  return one !== null && other !== null && bindingLabel(one) === bindingLabel(other);
}

export function actionFor(prefs: ChatNavigationPrefs, input: Recorded): NavigationAction | undefined {
  return NAVIGATION_ACTIONS.find((action) => "binding" in input && sameBinding(prefs[action], input.binding));
}

export function fromKey(event: KeyEvent): Recorded {
  if (["Meta", "Control", "Alt", "Shift"].includes(event.key)) return { pending: true };
  if (event.isComposing) return { error: "Finish typing before recording a shortcut." };
  const binding: KeyBinding = { kind: "key", ...chordOf(event) };
  // The app's own keys go by the letter that a key writes. On a German keyboard, that can be another key than
  // its code says.
  const written = `Key${strokeOf(event, "").key.toUpperCase()}`;
  if (isReserved(binding) || isReserved({ ...binding, code: written }))
    return { error: "That shortcut is already used by Tamsel or the system. Choose another." };
  return clean(binding) ? { binding } : { error: "Use Cmd, Ctrl or Alt with a key, or use an F key." };
}

export function fromMouse({ button }: { button: number }): Recorded {
  const binding = clean({ kind: "mouse", button });
  return binding
    ? { binding }
    : { error: "Use the middle mouse button or a side button. Left and right click stay unchanged." };
}

export function bindingLabel(binding: ChatNavigationBinding | null): string {
  if (!binding) return "Not set";
  if (binding.kind === "mouse") return BUTTON_LABELS[binding.button];
  const { code, ctrl, alt, shift, meta } = binding;
  const key = MARKS[code] ?? code.replace(/^(?:Key|Digit|Arrow)/, "");
  return [ctrl && "Ctrl", alt && "Alt", shift && "Shift", meta && "Cmd", key].filter(Boolean).join(" + ");
}

function clean(value: unknown): ChatNavigationBinding | undefined {
  const { kind, button, code, meta, ctrl, alt, shift } = fieldsOf(value);
  if (kind === "mouse") return button === 1 || button === 3 || button === 4 ? { kind, button } : undefined;
  if (kind !== "key") return undefined;
  const held = { meta: meta === true, ctrl: ctrl === true, alt: alt === true, shift: shift === true };
  const binding: KeyBinding = { kind, code: textOf(code), ...held };
  const isChord =
    (NAMED_KEY.test(binding.code) || Object.hasOwn(MARKS, binding.code)) &&
    (held.meta || held.ctrl || held.alt);
  return (isChord || F_KEY.test(binding.code)) && !isReserved(binding) ? binding : undefined;
}

function isReserved({ code, meta, ctrl, alt }: KeyBinding): boolean {
  if ((meta && (code === "Tab" || code === "Space")) || (alt && code === "F4")) return true;
  if (!meta && !ctrl) return false;
  return alt ? code === "ArrowLeft" || code === "ArrowRight" : TAKEN_KEY.test(code);
}
