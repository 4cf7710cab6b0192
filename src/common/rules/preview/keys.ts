/** The keys that belong to the app although a previewed page has the keyboard. */
import type { ZoomStep } from "../../contract/records/web-view.ts";
import { type KeyEvent, strokeOf } from "../strokes.ts";

/** A page's keyboard event, or one on its way to a web view. */
export interface PreviewKey extends KeyEvent {
  type: string;
}

export const isCloseTabKey = (event: PreviewKey) => commandKey(event) === "w";
export const isReopenTabKey = (event: PreviewKey) => commandKey(event) === "Shift+t";
export const isAddressKey = (event: PreviewKey) => commandKey(event) === "l";

export const isReloadKey = (event: PreviewKey) =>
  commandKey(event) === "r" || (event.type === "keydown" && event.key === "F5");

export function zoomKey(event: PreviewKey): ZoomStep | null {
  const key = commandKey(event);
  if (/^[=+]$/.test(key)) return "in";
  return key === "-" ? "out" : key === "0" ? "reset" : null;
}

/** The letter of a key that attaches files (u), a screenshot (s) or a photo (p). Empty for any other key. */
export function captureKey(event: PreviewKey, os: string): "u" | "s" | "p" | "" {
  const [, key] = /^Shift\+([usp])$/.exec(commandKey(event)) ?? [];
  return key && strokeOf(event, os).command ? (key as "u" | "s" | "p") : "";
}

/**
 * The same keys for the browser of the web views, which has to be told beforehand which keys its pages don't
 * get. When the app has no use for one, the page gets it after all. The letters i, j and c would open the
 * browser's developer tools, out of sight.
 */
export const KEYS_OF_APP: readonly { control?: true; shift?: true; key: string }[] = [
  ...["w", "l", "=", "+", "-", "0"].map((key) => ({ control: true, key }) as const),
  // The browser has a zoom of its own for these, which nothing in the app would undo.
  ...["=", "+", "-"].map((key) => ({ control: true, shift: true, key }) as const),
  ...["t", "u", "s", "p", "i", "j", "c"].map((key) => ({ control: true, shift: true, key }) as const),
  // Leads out of the page for somebody without a mouse.
  { key: "F6" },
];

/** "w" or "Shift+t" for a key that goes down with Command or Control, and without Alt. */
function commandKey(event: PreviewKey): string {
  const { key, control, meta, alt, shift, isComposing } = strokeOf(event, "");
  if (event.type !== "keydown" || (!control && !meta) || alt || isComposing) return "";
  return shift ? `Shift+${key}` : key;
}
