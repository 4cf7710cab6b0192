/**
 * Keeps what is typed while something that was asked for is read or started, and hands it over: to the shell or the
 * address field that takes it, or else to the text field that has the keyboard by then. Left alone, the keys would go to
 * the message box, to the button that was pressed or to the shell before it.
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
  // The key that ends a menu's blink, and with it begins all this, is already past the first one.
  addEventListener("keydown", keep);
  // Whoever clicks elsewhere means to type there.
  addEventListener("pointerdown", stopKeeping, true);
  try {
    return await start();
  } finally {
    // By the next frame somebody has taken the keys, or nobody will.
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
  // Where Enter begins no line it would send or save, which nobody meant who hadn't seen the field yet.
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

/** Nobody else may act on such a key, who hears of it earlier. */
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
  // The key that pressed the button may still be down.
  if (!event.repeat) typed += text;
}

function textOf(event: KeyboardEvent): string {
  const { control, meta } = strokeHere(event);
  if (control || meta) return "";
  return NAMED_KEYS[event.key] ?? ([...event.key].length === 1 ? event.key : "");
}
