/**
 * Keeps the keys that are typed while something that the user asked for is read or started. They go to the
 * shell or the address field that takes them, or else to the text field that has the focus by then. Otherwise
 * they would go to what had the focus before: the message box, the pressed button or another shell.
 */
import { strokeHere } from "./key-presses.ts";

const NAMED_KEYS: Record<string, string> = { Enter: "\r", Backspace: "\x7f", Tab: "\t" };

let typed = "";
let starts = 0;
let isKeeping = false;

export async function keepingKeys<Result>(start: () => Promise<Result>): Promise<Result> {
  const before = document.activeElement;
  starts++;
  isKeeping = true;
  addEventListener("keydown", keep, true);
  // A key can end a menu's blink and thereby call this function. By then it has passed the first listener.
  addEventListener("keydown", keep);
  // A user who clicks elsewhere wants to type there.
  addEventListener("pointerdown", stopKeeping, true);
  try {
    return await start();
  } finally {
    // What takes the keys has done so by the next frame.
    requestAnimationFrame(() => {
      if (--starts > 0) return;
      const text = takeKeptKeys();
      if (text && document.activeElement !== before) writeInField(text);
    });
  }
}

export function takeKeptKeys(): string {
  const text = typed;
  typed = "";
  stopKeeping();
  return text;
}

function writeInField(keys: string): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
  // An Enter only goes into a field where it begins a new line. Elsewhere it would send or save something
  // that the user hadn't even seen when they pressed it.
  const hasLines = field.matches("textarea:not([enterkeyhint=send])");
  let words = "";
  for (const key of keys) {
    if (key === NAMED_KEYS.Backspace) words = words.slice(0, -1);
    else if (key === NAMED_KEYS.Enter) words += hasLines ? "\n" : "";
    else if (key >= " ") words += key;
  }
  const { selectionStart, selectionEnd } = field;
  field.setRangeText(words, selectionStart!, selectionEnd!, "end");
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

/** Whether a key is being kept. Code that hears of keys earlier must leave it alone. */
export function isKept(event: KeyboardEvent): boolean {
  return isKeeping && textOf(event) !== "";
}

function stopKeeping(): void {
  isKeeping = false;
  removeEventListener("keydown", keep, true);
  removeEventListener("keydown", keep);
  removeEventListener("pointerdown", stopKeeping, true);
}

function keep(event: KeyboardEvent): void {
  const text = textOf(event);
  if (!text) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  // The key that pressed the button may still be held down.
  if (!event.repeat) typed += text;
}

function textOf(event: KeyboardEvent): string {
  const { control, meta } = strokeHere(event);
  if (control || meta) return "";
  return NAMED_KEYS[event.key] ?? ([...event.key].length === 1 ? event.key : "");
}
