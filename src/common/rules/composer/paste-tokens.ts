/** The short text that stands in the message box for a long paste. */
import { isSavedPaste } from "./attachment-kinds.ts";

const PASTE_CHARS = 1200;
const PASTE_LINES = 11;

const ANY_TOKEN = /\[Pasted text #\d+ [^[\]\n]+\]/g;

export function isLongPaste(text: string): boolean {
  return text.length >= PASTE_CHARS || pasteLineCount(text) >= PASTE_LINES;
}

/** Line breaks at the end add no lines. The text may be megabytes long, so it is not split. */
export function pasteLineCount(text: string): number {
  let end = text.length;
  while (text[end - 1] === "\n") end--;
  let lines = 1;
  for (let at = text.indexOf("\n"); at >= 0 && at < end; at = text.indexOf("\n", at + 1)) lines++;
  return lines;
}

/** Each once, in the text's order. */
export function tokensIn(text: string): string[] {
  return [...new Set(text.match(ANY_TOKEN))];
}

export function replaceTokens(text: string, replacement: (token: string) => string): string {
  return text.replaceAll(ANY_TOKEN, replacement);
}

/** Its number is above that of every token in `taken`. */
export function newToken(text: string, taken: readonly string[]): string {
  const lines = pasteLineCount(text);
  const size = lines > 1 ? `+${lines} lines` : `${text.length} characters`;
  return `[Pasted text #${nextNumber(taken)} ${size}]`;
}

/** The token as it goes into a text that has the tokens `taken`: with a new number if its own is in use. */
export function tokenBeside(token: string, taken: readonly string[]): string {
  const isFree = !taken.map(tokenNumber).includes(tokenNumber(token));
  return isFree ? token : token.replace(/#\d+/, `#${nextNumber(taken)}`);
}

function nextNumber(taken: readonly string[]): number {
  return Math.max(0, ...taken.map(tokenNumber)) + 1;
}

export function tokenNumber(token: string): number {
  return Number(/#(\d+)/.exec(token)?.[1] ?? 0);
}

/** What its file is called in a message: the beginning of its first line. */
export function pasteName(text: string): string {
  return `${/\S[^\r\n]{0,33}/.exec(text)?.[0].trimEnd() ?? "Pasted text"}.txt`;
}

/** A message's pastes, each with its file's path. None when it can't be told which file is whose. */
export function pastesIn(text: string, paths: readonly string[]): { token: string; path: string }[] {
  const tokens = tokensIn(text).sort(byNumber);
  const files = paths.filter(isSavedPaste);
  return tokens.length === files.length ? tokens.map((token, at) => ({ token, path: files[at]! })) : [];
}

/**
 * What a message keeps of its files when its words are changed: a paste goes with its token. Where it can't be told which
 * file is whose, no paste stays unless every token does.
 */
export function filesAfterEdit<Kept extends { path: string }>(
  files: readonly Kept[],
  before: string,
  after: string,
): Kept[] {
  const pastes = pastesIn(
    before,
    files.map(({ path }) => path),
  );
  const stays = pastes.filter(({ token }) => after.includes(token)).map(({ path }) => path);
  const tokens = before.match(ANY_TOKEN)?.join();
  const keepsAll = tokens !== undefined && tokens === after.match(ANY_TOKEN)?.join();
  return files.filter(({ path }) => keepsAll || !isSavedPaste(path) || stays.includes(path));
}

/** The order in which a message names the files of its pastes. */
export function byNumber(one: string, other: string): number {
  return tokenNumber(one) - tokenNumber(other);
}

/** The token as an agent reads it, with the path of the paste's file. */
export function tokenWithPath(token: string, path: string): string {
  return `${token.slice(0, -1)}, file: ${path}]`;
}
