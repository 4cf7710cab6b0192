/** The words of a caption line: those that can be clicked, and where an expression stands among them. */

export interface WordPart {
  text: string;
  /** False for what stands between two words. */
  word: boolean;
}

export interface Found {
  before: string;
  found: string;
  after: string;
}

const MAX_WORD_CHARS = 80;
const LETTERS = "[A-Za-z\u00c0-\u024f]+";
const CLICKABLE = new RegExp(`(${LETTERS}(?:['\u2019-]${LETTERS})*)`);
/** Smaller than what can be clicked: "well-known" is found by "known", and "3D" by "D". */
const PIECE = new RegExp(`${LETTERS}(?:['\u2018\u2019]${LETTERS})*|\\d+`, "g");

/** The texts in order make up the line. */
export function tokenize(line: string): WordPart[] {
  return line
    .split(CLICKABLE)
    .map((text, at) => ({ text, word: at % 2 === 1 }))
    .filter(({ text }) => text);
}

/** What two ways of writing the same word or expression have in common. Empty for a text without any word. */
export function wordKey(text: string): string {
  return piecesOf(text)
    .map(({ key }) => key)
    .join(" ")
    .slice(0, MAX_WORD_CHARS);
}

/** Cuts the line at a word or an unbroken expression. Null when it isn't there as a whole. */
export function findWords(line: string, words: string): Found | null {
  const pieces = piecesOf(line);
  const wanted = piecesOf(words);
  const first = pieces.findIndex((_, at) => wanted.every(({ key }, next) => pieces[at + next]?.key === key));
  if (first < 0 || wanted.length === 0) return null;
  const { start } = pieces[first]!;
  const { end } = pieces[first + wanted.length - 1]!;
  return { before: line.slice(0, start), found: line.slice(start, end), after: line.slice(end) };
}

/** Whether all its words stand in the line in that order, as "spread out" does in "spread the work out". */
export function holdsPhrase(line: string, phrase: string): boolean {
  const wanted = piecesOf(phrase);
  let next = 0;
  for (const { key } of piecesOf(line)) if (key === wanted[next]?.key) next++;
  return wanted.length > 0 && next === wanted.length;
}

function piecesOf(text: string) {
  return [...text.matchAll(PIECE)].map(({ 0: piece, index }) => ({
    key: piece.toLowerCase().replaceAll(/[\u2018\u2019]/g, "'"),
    start: index,
    end: index + piece.length,
  }));
}
