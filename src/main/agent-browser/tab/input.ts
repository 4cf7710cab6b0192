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
const MODIFIERS: Record<string, number> = {
  Alt: 1,
  Control: 2,
  Ctrl: 2,
  Shift: 8,
  Meta: 4,
  Cmd: 4,
  Command: 4,
};
/** With Meta held these are the system's, so a page without a window must be told them by name. */
const EDITING: Record<string, string> = { a: "selectAll", c: "copy", v: "paste", x: "cut", z: "undo" };

/** Boxes are measured in the page's pixels, and the mouse moves in the view's. */
const inView = (tab: TabSession, { x, y }: Point): Point => ({ x: x * tab.scale(), y: y * tab.scale() });

export async function click(tab: TabSession, at: Point, clickCount = 1): Promise<void> {
  const send = (type: string, more = {}) =>
    tab.send("Input.dispatchMouseEvent", { type, ...inView(tab, at), ...more });
  await send("mouseMoved");
  await send("mousePressed", { button: "left", clickCount });
  await send("mouseReleased", { button: "left", clickCount });
}

export async function moveMouse(tab: TabSession, at: Point): Promise<void> {
  await tab.send("Input.dispatchMouseEvent", { type: "mouseMoved", ...inView(tab, at) });
}

/** The wheel turns at a place in the view, but by a distance in the page. */
export async function turnWheel(tab: TabSession, at: Point, deltaY: number): Promise<void> {
  await tab.send("Input.dispatchMouseEvent", { type: "mouseWheel", ...inView(tab, at), deltaX: 0, deltaY });
}

export async function press(tab: TabSession, chord: string): Promise<void> {
  const { text, commands, ...key } = keyEvent(chord);
  const down = { ...key, commands, ...(text ? { type: "keyDown", text } : { type: "rawKeyDown" }) };
  await tab.send("Input.dispatchKeyEvent", down);
  await tab.send("Input.dispatchKeyEvent", { ...key, type: "keyUp" });
}

/** Such as "Enter", "a" or "Shift+Tab". */
export function keyEvent(chord: string) {
  const parts = chord
    .split("+")
    .map((part) => part.trim())
    .filter(Boolean);
  const name = parts.pop();
  if (!name) throw new StepError("press needs a key, like Enter or Meta+a");
  const unknown = parts.find((part) => !Object.hasOwn(MODIFIERS, part));
  if (unknown) throw new StepError(`"${unknown}" is not a modifier; use Shift, Control, Alt or Meta`);
  const modifiers = parts.reduce((bits, part) => bits | MODIFIERS[part]!, 0);

  const isNamed = Object.hasOwn(KEY_CODES, name);
  if (!isNamed && [...name].length !== 1)
    throw new StepError(
      `"${name}" is not a key this tool knows; use Enter, Tab, Escape, Backspace, an arrow, or one character`,
    );
  const upper = name.toUpperCase();
  const code = /^[A-Z]$/.test(upper) ? `Key${upper}` : /^\d$/.test(name) ? `Digit${name}` : "";
  const keyCode = isNamed ? KEY_CODES[name]! : upper.charCodeAt(0);
  const writes = (modifiers & ~MODIFIERS.Shift!) === 0;
  const command = modifiers & MODIFIERS.Meta! ? EDITING[name.toLowerCase()] : undefined;
  return {
    key: name === "Space" ? " " : name,
    code: isNamed ? name : code,
    windowsVirtualKeyCode: keyCode,
    nativeVirtualKeyCode: keyCode,
    modifiers,
    text: writes ? (isNamed ? (KEY_TEXTS[name] ?? "") : name) : "",
    commands: command ? [command] : [],
  };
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
