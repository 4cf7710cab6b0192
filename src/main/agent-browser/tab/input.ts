/** The mouse and the keys of an agent. What the user does comes by another road, so the two are never confused. */
import type { Point } from "../../../common/contract/records/geometry.ts";
import { StepError, type TabSession } from "./tab-session.ts";

const KEY_CODES: Record<string, number> = {
  Enter: 13,
  Tab: 9,
  Escape: 27,
  Backspace: 8,
  Delete: 46,
  Space: 32,
  ArrowUp: 38,
  ArrowDown: 40,
  ArrowLeft: 37,
  ArrowRight: 39,
  Home: 36,
  End: 35,
  PageUp: 33,
  PageDown: 34,
};
const KEY_TEXTS: Record<string, string> = { Enter: "\r", Space: " " };
const KEYS_OF_TEXT: Record<string, string> = { "\n": "Enter", "\t": "Tab", " ": "Space" };
/** Typing a longer text key by key would take seconds. */
const MOST_KEYS = 500;
/** The keys of punctuation, each with its code and its characters without and with Shift. */
const SIGNS = [
  ["Semicolon", 186, ";:"],
  ["Equal", 187, "=+"],
  ["Comma", 188, ",<"],
  ["Minus", 189, "-_"],
  ["Period", 190, ".>"],
  ["Slash", 191, "/?"],
  ["Backquote", 192, "`~"],
  ["BracketLeft", 219, "[{"],
  ["Backslash", 220, "\\|"],
  ["BracketRight", 221, "]}"],
  ["Quote", 222, "'\""],
] as const;
const SHIFTED_DIGITS = ")!@#$%^&*(";
const MODIFIERS: Record<string, number> = {
  Alt: 1,
  Control: 2,
  Ctrl: 2,
  Shift: 8,
  Meta: 4,
  Cmd: 4,
  Command: 4,
};
/** The system's editing commands, by their key with Meta. A page without a window must be told them. */
const EDITING: Record<string, string> = { a: "selectAll", c: "copy", v: "paste", x: "cut", z: "undo" };

/** Boxes are measured in the page's pixels, and the mouse moves in the view's. */
const inView = (tab: TabSession, { x, y }: Point): Point => ({ x: x * tab.scale(), y: y * tab.scale() });

/** As a hand does it: a double click is two presses, and the page hears of both. */
export async function click(tab: TabSession, at: Point, count = 1): Promise<void> {
  const send = (type: string, more = {}) =>
    tab.send("Input.dispatchMouseEvent", { type, ...inView(tab, at), ...more });
  await send("mouseMoved");
  for (let clickCount = 1; clickCount <= count; clickCount++) {
    await send("mousePressed", { button: "left", clickCount });
    await send("mouseReleased", { button: "left", clickCount });
  }
}

export async function moveMouse(tab: TabSession, at: Point): Promise<void> {
  await tab.send("Input.dispatchMouseEvent", { type: "mouseMoved", ...inView(tab, at) });
}

/** `at` is converted to the view's pixels, but `deltaY` stays in the page's. */
export async function turnWheel(tab: TabSession, at: Point, deltaY: number): Promise<void> {
  await tab.send("Input.dispatchMouseEvent", { type: "mouseWheel", ...inView(tab, at), deltaX: 0, deltaY });
}

export async function press(tab: TabSession, chord: string): Promise<void> {
  await strike(tab, keyEvent(chord));
}

async function strike(tab: TabSession, { text, ...key }: KeyEvent): Promise<void> {
  const down = text ? { type: "keyDown", text } : { type: "rawKeyDown" };
  await tab.send("Input.dispatchKeyEvent", { ...key, ...down });
  await tab.send("Input.dispatchKeyEvent", { ...key, type: "keyUp" });
}

/** Presses a key for each character, since many a page listens for keys. A long text is put in at once. */
export async function typeText(tab: TabSession, text: string): Promise<void> {
  if (text.length > MOST_KEYS) return void (await tab.send("Input.insertText", { text }));
  for (const character of text.replaceAll("\r\n", "\n"))
    if (/[\n\t -~]/.test(character)) await strike(tab, keyOf(KEYS_OF_TEXT[character] ?? character));
    else await tab.send("Input.insertText", { text: character });
}

/** The event for a key with its modifiers, such as "Enter", "a" or "Shift+Tab". */
export function keyEvent(chord: string): KeyEvent {
  const parts = chord
    .split("+")
    .map((part) => part.trim())
    .filter(Boolean);
  const name = parts.pop() ?? (chord.includes("+") ? "+" : "");
  if (!name) throw new StepError("press needs a key, like Enter or Meta+a");
  const unknown = parts.find((part) => !Object.hasOwn(MODIFIERS, part));
  if (unknown) throw new StepError(`"${unknown}" is not a modifier; use Shift, Control, Alt or Meta`);
  const modifiers = parts.reduce((bits, part) => bits | MODIFIERS[part]!, 0);
  if (!Object.hasOwn(KEY_CODES, name) && [...name].length !== 1)
    throw new StepError(
      `"${name}" is not a key this tool knows; use Enter, Tab, Escape, Backspace, an arrow, or one character`,
    );
  return keyOf(name, modifiers);
}

type KeyEvent = ReturnType<typeof keyOf>;

function keyOf(name: string, modifiers = 0) {
  const isNamed = Object.hasOwn(KEY_CODES, name);
  const [code, keyCode] = isNamed ? [name, KEY_CODES[name]!] : placeOfKey(name);
  const writes = (modifiers & ~MODIFIERS.Shift!) === 0;
  const command = modifiers & MODIFIERS.Meta! ? EDITING[name.toLowerCase()] : undefined;
  return {
    key: name === "Space" ? " " : name,
    code,
    windowsVirtualKeyCode: keyCode,
    nativeVirtualKeyCode: keyCode,
    modifiers,
    text: writes ? (isNamed ? (KEY_TEXTS[name] ?? "") : name) : "",
    commands: command ? [command] : [],
  };
}

/** A key's code isn't the number of its character: the number of a full stop is the code of Delete. */
function placeOfKey(character: string): [code: string, keyCode: number] {
  const upper = character.toUpperCase();
  if (/^[A-Z]$/.test(upper)) return [`Key${upper}`, upper.charCodeAt(0)];
  const digit = /^\d$/.test(character) ? Number(character) : SHIFTED_DIGITS.indexOf(character);
  if (digit >= 0) return [`Digit${digit}`, 48 + digit];
  const [code, keyCode] = SIGNS.find(([, , signs]) => signs.includes(character)) ?? ["", 0];
  return [code, keyCode];
}

/**
 * The file input for which the page opens a chooser during the action. No chooser is shown. The page tells of it a
 * frame after the click, so the action has to include the wait for the page.
 */
export async function chooserOpenedBy(
  tab: TabSession,
  frameSession: string,
  action: () => Promise<void>,
): Promise<TabSession["chooser"]> {
  const sessions = [...new Set(["", frameSession])];
  const intercept = (enabled: boolean) =>
    Promise.all(
      sessions.map((session) =>
        tab.send("Page.setInterceptFileChooserDialog", { enabled }, session).catch(() => {}),
      ),
    );
  tab.chooser = null;
  await intercept(true);
  try {
    await action();
  } finally {
    await intercept(false);
  }
  return tab.chooser;
}
