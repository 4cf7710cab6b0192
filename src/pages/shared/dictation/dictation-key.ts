import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";

/** The dictation key as the user knows it, for a text that tells them to hold it. */
export async function dictationKeyName(): Promise<string> {
  const isWindows = window.zpDash.platform === "win32";
  const answer = await (isWindows
    ? window.zpWindowsDictation.request({ action: "status" })
    : window.zpDash.getDictationHotkey()
  ).catch(() => null);
  const { shortcut, hotkey } = fieldsOf(answer);
  return textOf(shortcut) || textOf(fieldsOf(hotkey).label) || (isWindows ? "Right Ctrl" : "Fn");
}
