/**
 * Keeps what is typed while a shell starts or the preview is read, and hands it to that shell or to the address field.
 * Left alone, the keys would go to the composer, to the button that was pressed or to the shell before it.
 */
import { strokeHere } from "../../../shared/key-presses.ts";

const NAMED_KEYS: Record<string, string> = { Enter: "\r", Backspace: "\x7f", Tab: "\t" };

let typed = "";
let starts = 0;

export async function keepingKeys(start: () => Promise<unknown>): Promise<void> {
  starts++;
  addEventListener("keydown", keep, true);
  // Whoever clicks elsewhere means to type there.
  addEventListener("pointerdown", stopKeeping, true);
  try {
    await start();
  } finally {
    // By the next frame somebody has taken the keys, or nobody will.
    requestAnimationFrame(() => --starts === 0 && takeKeptKeys());
  }
}

export function takeKeptKeys(): string {
  const text = typed;
  typed = "";
  stopKeeping();
  return text;
}

function stopKeeping(): void {
  removeEventListener("keydown", keep, true);
  removeEventListener("pointerdown", stopKeeping, true);
}

function keep(event: KeyboardEvent): void {
  const text = NAMED_KEYS[event.key] ?? ([...event.key].length === 1 ? event.key : "");
  const { control, meta } = strokeHere(event);
  if (!text || control || meta) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  // The key that pressed the button may still be down.
  if (!event.repeat) typed += text;
}
