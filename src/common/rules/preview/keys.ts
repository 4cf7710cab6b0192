/** The keys that belong to the app although a previewed page has the keyboard. */
import type { Modifiers } from "../../contract/records/web-view.ts";

/** A page's keyboard event, or one on its way to a web view. */
export interface PreviewKey extends Modifiers {
  type: string;
  key: string;
}

export const isCloseTabKey = (event: PreviewKey) => commandKey(event) === "w" && !event.shiftKey;
export const isReopenTabKey = (event: PreviewKey) => commandKey(event) === "t" && event.shiftKey;
export const isAddressKey = (event: PreviewKey) => commandKey(event) === "l" && !event.shiftKey;

/** Files, a screenshot or a photo; empty for any other key. */
export function captureKey(event: PreviewKey, os: string): "u" | "s" | "p" | "" {
  const key = commandKey(event);
  const otherIsHeld = os === "darwin" ? event.ctrlKey : event.metaKey;
  return event.shiftKey && !otherIsHeld && (key === "u" || key === "s" || key === "p") ? key : "";
}

/** The key in lower case when it goes down with Command or Control, and without Alt. */
function commandKey({ type, key, metaKey, ctrlKey, altKey }: PreviewKey): string {
  return type === "keydown" && (metaKey || ctrlKey) && !altKey ? key.toLowerCase() : "";
}
