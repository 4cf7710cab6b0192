/** Which words of an answer may name a file. Whether they do is known only once the file has been found. */

const NAMED_FOLDERS_MAX = 8;
const EXTENSION = /\.[a-z][a-z\d]{1,7}$/i;
const LINES = /:(\d+)(?:[-:]\d+)?$/;

/** A run of the characters of a path, between what may stand around a name in a sentence. */
const PLAIN_WORD = /(?<![^\s(["'“])(?:~\/)?[\w@./-]+(?![^\s)\]"'”,;:!?])/g;
const FULL_PATH = /(?<![^\s`(["'])~?\/[\w@.-][\w@./-]{0,400}/g;

/** Without a reference to lines, such as ":12-40". */
export function withoutLines(path: string): string {
  return path.trim().replace(LINES, "");
}

/** The first line of that reference, and 0 for a path without one. */
export function firstLineOf(path: string): number {
  return Number(LINES.exec(path.trim())?.[1] ?? 0);
}

/** Tells a file's name from a symbol, a call, a flag, a version or a shortened path. */
export function looksLikePath(text: string): boolean {
  const path = withoutLines(text);
  if (path.length > 200 || /[\s`"'|<>*?$(){}[\]…]|\.\.\.|\/$/.test(path)) return false;
  return path.includes("/") || (EXTENSION.test(path) && /^[^.]*[a-z]/i.test(path));
}

/** The names of files in running text, with where each begins. */
export function plainNamesIn(text: string): { name: string; at: number }[] {
  return [...text.matchAll(PLAIN_WORD)].flatMap(({ 0: word, index }) => {
    if (word.length > 210) return [];
    const name = word.replace(/\.+$/, "");
    const isMail = /^[^@/]*@[^@/]*$/.test(name);
    const isFile = EXTENSION.test(name) && !/\/\/|(?:^|\/)\.[^/]*$/.test(name);
    return isFile && !isMail && looksLikePath(name) ? [{ name, at: index }] : [];
  });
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
