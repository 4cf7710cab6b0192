/** Lines for a terminal, whose shell is PowerShell on Windows. */
import type { Os } from "../../../platform/desktop.ts";
import { quoteLine, shellQuote } from "./posix-line.ts";

export function terminalWord(word: string, os: Os): string {
  if (os !== "win32") return shellQuote(word);
  // PowerShell hands a word on without escaping its double quotes, and ends a quoted one at curly quotes too.
  return `'${word.replaceAll(/(\\*)"/g, '$1$1\\"').replaceAll(/['‘’‚‛]/g, "$&$&")}'`;
}

/** PowerShell needs the `&`, or it would only print a program's name that stands in quotes. */
export function terminalLine(words: readonly string[], os: Os): string {
  return os === "win32" ? `& ${words.map((word) => terminalWord(word, os)).join(" ")}` : quoteLine(words);
}
