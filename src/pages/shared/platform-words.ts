/** Keys and words as this computer has them. Linux goes with Windows. */

export function onMac(): boolean {
  return window.zpDash.platform === "darwin";
}

const KEY_WORDS: Record<string, string> = { "⌘": "Ctrl+", "⌃": "Ctrl+", "⌥": "Alt+", "⇧": "Shift+" };

/** A text written for a Mac, as it reads here: "⌘T" is "Ctrl+T". */
export function here(text: string): string {
  if (onMac()) return text;
  const fileManager = window.zpDash.platform === "win32" ? "File Explorer" : "the file manager";
  return text
    .replaceAll(/\bin Finder\b/g, `in ${fileManager}`)
    .replaceAll(/[⌘⌃⌥⇧]/g, (sign) => KEY_WORDS[sign]!)
    .replaceAll(/\b(this|your|the) Mac\b/gi, "$1 computer");
}
