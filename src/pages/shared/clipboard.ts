import { writeClipboard } from "../design/copy-button.ts";
import { showToast } from "./toast.ts";

/** Returns whether the text is on the clipboard. The page's own way to it only works while the window has the focus. */
export async function copyText(text: string): Promise<boolean> {
  const answer = await window.zpDash.copyText(text).catch(() => null);
  return answer?.ok === true || writeClipboard(text);
}

/** Copies and confirms, unless the message is empty. A failure is the caller's to tell. */
export async function copyDictation(text: string, message = "Copied to clipboard"): Promise<boolean> {
  const copied = text.trim() !== "" && (await copyText(text.trim()));
  if (copied && message) showToast(message);
  return copied;
}
