/** The system tells nobody of a grant, so a card that shows one asks again and again while it is in sight. */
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

/** The backend is restarted after a grant and sees it at once, while the system's answer to the app may stay stale. */
export async function backendSeesScreen(): Promise<boolean> {
  return fieldsOf(await getJSON("/api/screen-ocr-status")).permission === true;
}
