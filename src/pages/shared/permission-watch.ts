/**
 * macOS doesn't report that a permission was given. So a card that shows one reads it again and again while
 * it is visible.
 */
import { fieldsOf } from "../../common/rules/loose-json.ts";
import { getJSON } from "./backend-calls.ts";

const POLL_MS = 2000;

/** The `show` and `hide` of such a card. */
export function watchWhileShown(read: () => unknown): { show(): void; hide(): void } {
  let timer: number | undefined;
  const hide = () => clearInterval(timer);
  return {
    show() {
      hide();
      read();
      timer = window.setInterval(() => document.hidden || read(), POLL_MS);
    },
    hide,
  };
}

/**
 * Whether the backend may record the screen. It is restarted after the permission is given and knows it at
 * once, while the system's answer to the app may stay outdated.
 */
export async function backendSeesScreen(): Promise<boolean> {
  return fieldsOf(await getJSON("/api/screen-ocr-status")).permission === true;
}
