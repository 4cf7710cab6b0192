/** Hands for tests: real keys and a real mouse, as the browser would get them from a person. */
import { MARK_PLACES } from "../src/common/rules/strokes.ts";
import type { Page } from "../src/platform/desktop.ts";

export interface Hands {
  /** "Enter", "Control+A", "Shift+Tab" */
  press(keys: string): Promise<void>;
  type(text: string): Promise<void>;
  click(
    at: { x: number; y: number },
    options?: { button?: "left" | "right" | "back" | "forward"; count?: number },
  ): Promise<void>;
  move(to: { x: number; y: number }): Promise<void>;
  wheel(at: { x: number; y: number }, by: { x?: number; y?: number }): Promise<void>;
}

export interface Person extends Hands {
  click(
    at: { x: number; y: number },
    options?: Parameters<Hands["click"]>[1] & { shift?: boolean },
  ): Promise<void>;
  /** Presses a key, and doesn't let go. */
  holdDown(key: string): Promise<void>;
  /** Writes through an input method: the text stands in the field, but isn't finished yet. */
  compose(text: string): Promise<void>;
  /** Presses Enter, which the input method takes to finish that text. */
  finishComposing(text: string): Promise<void>;
  /** Presses the button, moves in small steps, lets go. */
  drag(from: { x: number; y: number }, to: { x: number; y: number }): Promise<void>;
  dropFiles(at: { x: number; y: number }, files: string[]): Promise<void>;
  dropText(at: { x: number; y: number }, text: string): Promise<void>;
}

/** People hold a mouse's button for a moment. Meanwhile the thing that they press may move away. */
const HELD_MS = 60;
const HELD_FRAMES = "new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))";

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** What these keys do to a text. A Mac's browser without a window does nothing of the kind unless it is told. */
const EDITING: Record<string, string> = {
  "control+a": "selectAll",
  "control+end": "moveToEndOfDocument",
  "meta+v": "paste",
};
const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };
const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Shift: 16,
  Control: 17,
  Alt: 18,
  Escape: 27,
  " ": 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
  Meta: 91,
};
/**
 * The key codes of punctuation marks. Without one, a browser takes the mark for the key whose code is the
 * number of its character.
 */
const MARKS: Record<string, number> = {
  ";": 186,
  "=": 187,
  ",": 188,
  "-": 189,
  ".": 190,
  "/": 191,
  "`": 192,
  "[": 219,
  "\\": 220,
  "]": 221,
  "'": 222,
};

function keyOf(name: string): { code: string; windowsVirtualKeyCode: number } {
  if (/^[a-z]$/i.test(name))
    return { code: `Key${name.toUpperCase()}`, windowsVirtualKeyCode: name.toUpperCase().charCodeAt(0) };
  if (/^\d$/.test(name)) return { code: `Digit${name}`, windowsVirtualKeyCode: name.charCodeAt(0) };
  const code = MARK_PLACES[name] ?? (name === " " ? "Space" : name);
  return { code, windowsVirtualKeyCode: KEY_CODES[name] ?? MARKS[name] ?? 0 };
}

export async function personAt(page: Page): Promise<Person> {
  if (!page.debugger.isAttached()) await page.debugger.attach("1.3");
  const send = (command: string, parameters: object) => page.debugger.send(command, parameters);

  async function key(
    name: string,
    modifiers: number,
    type: "keyDown" | "keyUp",
    editing?: string,
  ): Promise<void> {
    const text = name === "Enter" ? "\r" : name.length === 1 && !(modifiers & ~8) ? name : "";
    await send("Input.dispatchKeyEvent", {
      type: type === "keyDown" && !text ? "rawKeyDown" : type,
      modifiers,
      key: name,
      ...keyOf(name),
      ...(type === "keyDown" && text ? { text } : {}),
      ...(editing ? { commands: [editing] } : {}),
    });
  }

  const mouse = (type: string, { x, y }: { x: number; y: number }, extra: object = {}) =>
    send("Input.dispatchMouseEvent", { type, x, y, ...extra });

  async function drop({ x, y }: { x: number; y: number }, dragged: { items: object[]; files?: string[] }) {
    const data = { ...dragged, dragOperationsMask: 1 };
    for (const type of ["dragEnter", "dragOver", "drop"])
      await send("Input.dispatchDragEvent", { type, x, y, data });
  }

  /**
   * Waits for two frames, but not for long: a page that nobody sees draws none, and one that closes at the
   * press never answers.
   */
  async function holdButton(): Promise<void> {
    const drawn = page.run(HELD_FRAMES).catch(() => {});
    await wait(HELD_MS);
    await Promise.race([drawn, wait(HELD_MS)]);
  }

  return {
    async press(keys) {
      const parts = keys === "+" ? ["+"] : keys.split("+");
      const name = parts.pop()!;
      let held = 0;
      for (const part of parts) {
        held |= MODIFIERS[part]!;
        await key(part, held, "keyDown");
      }
      const shown = held & MODIFIERS.Shift! && name.length === 1 ? name.toUpperCase() : name;
      await key(shown, held, "keyDown", EDITING[keys.toLowerCase()]);
      await key(shown, held, "keyUp");
      for (const part of parts.reverse()) {
        held &= ~MODIFIERS[part]!;
        await key(part, held, "keyUp");
      }
    },
    async type(text) {
      for (const character of text) {
        await key(character === "\n" ? "Enter" : character, 0, "keyDown");
        await key(character === "\n" ? "Enter" : character, 0, "keyUp");
      }
    },
    holdDown: (name) => key(name, 0, "keyDown"),
    async compose(text) {
      await send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
    },
    async finishComposing(text) {
      await send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Enter", ...keyOf("Enter") });
      await send("Input.insertText", { text });
      await key("Enter", 0, "keyUp");
    },
    async click(at, { button = "left", count = 1, shift = false } = {}) {
      const modifiers = shift ? MODIFIERS.Shift : 0;
      await mouse("mouseMoved", at);
      for (let clickCount = 1; clickCount <= count; clickCount++) {
        await mouse("mousePressed", at, { button, clickCount, modifiers });
        await holdButton();
        await mouse("mouseReleased", at, { button, clickCount, modifiers });
      }
    },
    move: async (to) => void (await mouse("mouseMoved", to)),
    async drag(from, to) {
      await mouse("mouseMoved", from);
      await mouse("mousePressed", from, { button: "left", clickCount: 1 });
      for (const part of [0.25, 0.5, 0.75, 1]) {
        const step = { x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part };
        await mouse("mouseMoved", step, { button: "left", buttons: 1 });
      }
      await mouse("mouseReleased", to, { button: "left", clickCount: 1 });
    },
    wheel: async (at, { x = 0, y = 0 }) => void (await mouse("mouseWheel", at, { deltaX: x, deltaY: y })),
    dropFiles: (at, files) => drop(at, { items: [], files }),
    dropText: (at, text) => drop(at, { items: [{ mimeType: "text/plain", data: text }] }),
  };
}
