/** The page's one toast. A new one takes the place of the one on screen. */
import { h } from "../design/elements.ts";

/** Without a kind it is a confirmation. */
export type ToastKind = "error" | "quiet";

const SHOWN_MS = { error: 5000, quiet: 1300, done: 2400 };
/** A sentence stays for as long as it takes to read. */
const READING_MS_PER_SIGN = 50;

/** Has to be in the page before its first text, or assistive technology misses that one. */
export function buildToast(): HTMLElement {
  return h("div", { id: "toast", class: "toast", role: "status", "aria-live": "polite" });
}

/** `raisedBy` moves the toast up by so many pixels, for a message about something that it would cover. */
export function showToast(message: string, kind?: ToastKind, raisedBy = 0): void {
  const toast = document.getElementById("toast") ?? document.body.appendChild(buildToast());
  const look = kind ?? "done";
  toast.textContent = message;
  toast.dataset.kind = look;
  toast.style.setProperty("--raised", `${raisedBy}px`);
  toast.classList.add("is-on");
  clearTimeout(Number(toast.dataset.timer));
  const shownMs = Math.max(SHOWN_MS[look], message.length * READING_MS_PER_SIGN);
  toast.dataset.timer = String(setTimeout(() => toast.classList.remove("is-on"), shownMs));
}
