/** Which words of an answer may name a file, and a line in it. Whether they do is known only once the file is found. */

const NAMED_FOLDERS_MAX = 8;
const LONGEST_NAME = 200;
const EXTENSION = /\.[a-z][a-z\d]{0,7}$/i;

/** As editors, compilers and web pages write it: `:12`, `:12:5`, `:12-40`, `#L12`, `#L12-L40`, `(12)`, `(12,5)`, ` (line 12)`. */
const LINES =
  /(?::(\d+)(?:[-–:]\d+){0,2}|#L(\d+)(?:C\d+)?(?:-L?\d+(?:C\d+)?)?|\((\d+)(?:, ?\d+)?\)| \(lines? (\d+)[^()]*\))$/i;

/**
 * A name in running text. A part in brackets is a folder or a file of a web framework's routes when more of the path
 * follows. Chinese and Japanese words stand beside a name without a blank.
 */
const PLAIN_NAME =
  /(?<![\w@\/.:$~+\\\-])(?:~\/)?(?:[[\p{L}\p{M}\p{N}_@.\/$+\-]--[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{VS}]]|\[{1,2}[\w.\-]+\]{1,2}(?=\/|\.\w)|\([\w.@\-]+\)(?=\/)){3,200}(?::\d+(?:[\-:]\d+){0,2}|#L\d+(?:-L?\d+)?|\(\d+(?:, ?\d+)?\))?/gv;
/** A letter, a figure or "_" in a path. Chinese and Japanese letters are left out here too. */
const SIGN = String.raw`[[\p{L}\p{M}\p{N}_]--[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]]`;
const FULL_PATH = new RegExp(String.raw`(?<![^\s\`\(\["'])~?\/[${SIGN}.@\-][${SIGN}.@\/\-]{0,400}`, "gv");

/**
 * In a terminal, where nothing marks a path. Its first part needs a letter and its ending two, or times and versions would
 * be links. A folder is told by its second slash. A name may hold blanks, and ends with its first ending.
 */
const PRINTED_PATH = new RegExp(
  [
    String.raw`(?:~\/|\.{0,2}\/|(?<![${SIGN}.@\-]))[\d_.@\-]*(?![\d_])${SIGN}[${SIGN}.@\-]*`,
    String.raw`(?:\/[${SIGN}.@ \-]+?)*?\.[a-z][a-z\d]{1,7}(?![${SIGN}@\/\-]|\.${SIGN})`,
    String.raw`|~?\/[${SIGN}.@\-]+(?:\/[${SIGN}.@\-]+)+`,
  ].join(""),
  "giv",
);
/** A longer line is usually minified code: it takes too long to search, and holds nothing to click. */
const LONGEST_PRINTED_LINE = 4000;

/** The path without its reference to lines. */
export function withoutLines(path: string): string {
  return path.trim().replace(LINES, "");
}

/** The first line that the path refers to, or 0 when it names none. */
export function firstLineOf(path: string): number {
  return Number(LINES.exec(path.trim())?.slice(1).find(Boolean) ?? 0);
}

/** Whether a text in code or behind a link can be a file's name. It may hold blanks, and is looked for as it stands. */
export function mayNameFile(text: string): boolean {
  const path = withoutLines(text);
  if (path.length > LONGEST_NAME || /[\n`"<>|*?{}…]|(?<!\[)\.\.\.|\/$/.test(path)) return false;
  return EXTENSION.test(path) ? /^\[|^[^.]*\p{L}|\//u.test(path) : /^[^\s()[\]$]*\/[^\s()[\]$]*$/.test(path);
}

/** Whether a text alone is certainly a path, and neither a command nor a symbol, a call, a flag or a version. */
export function looksLikePath(text: string): boolean {
  const path = withoutLines(text);
  return mayNameFile(text) && !/[\s']/.test(path) && (path.includes("/") || !/[()[\]$]/.test(path));
}

/** The names of files in running text, with where each begins. */
export function plainNamesIn(text: string): { name: string; at: number }[] {
  return [...text.matchAll(PLAIN_NAME)].flatMap(({ 0: word, index }) => {
    const name = word.replace(/\.+$/, "");
    const path = withoutLines(name);
    const isMail = /^[^@/]*@[^@/]*$/.test(path);
    // An abbreviation such as "e.g" has one letter on either side.
    const isFile = EXTENSION.test(path) && !/\/\/|(?:^|\/)\.[^/]*$|^\w\.\w$/.test(path);
    return isFile && !isMail && mayNameFile(path) ? [{ name, at: index }] : [];
  });
}

/** The paths in a line of a terminal, with where each begins. */
export function pathsPrintedIn(line: string): { path: string; at: number }[] {
  if (line.length > LONGEST_PRINTED_LINE) return [];
  return [...line.matchAll(PRINTED_PATH)].map(({ 0: path, index }) => ({ path, at: index }));
}

/** Agents name a folder once, and then list the bare names of what they put there. */
export function foldersNamedIn(text: string): string[] {
  const folders = new Set<string>();
  for (const [written] of text.matchAll(FULL_PATH)) {
    const path = written.replace(/\.+$/, "");
    const folder = (EXTENSION.test(path) ? path.slice(0, path.lastIndexOf("/")) : path).replace(/\/+$/, "");
    if (folder.split("/").filter(Boolean).length >= 2) folders.add(folder);
    if (folders.size === NAMED_FOLDERS_MAX) break;
  }
  return [...folders];
}
