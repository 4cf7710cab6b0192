/** One form for everything that was said, so that a word is a word however the transcriber wrote it. */

const CANDRABINDU = /\u0901/g;
const ANUSVARA = "\u0902";
/** The Devanagari full stops are no letters. */
const BREAKS = /[^a-z0-9\u0900-\u0963\u0966-\u097F]+/g;

/** Lower-case words with single spaces between them. Words of any script but Latin and Devanagari are left out. */
export function normalise(value: unknown): string {
  return String(value ?? "")
    .normalize("NFC")
    .replace(CANDRABINDU, ANUSVARA)
    .toLowerCase()
    .replace(BREAKS, " ")
    .trim();
}

export function wordsOf(value: unknown): string[] {
  return normalise(value).split(" ").filter(Boolean);
}

/** Words or whole lines, written as they are entered, with "|" between them. */
export function linesOf(entries: string): Set<string> {
  return new Set(entries.split("|").map(normalise));
}
