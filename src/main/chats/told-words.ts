/**
 * The user's words for somebody who can't see the chat: with the paths of the attached files, and with the file that a
 * long paste's mark stands for.
 */
import { closeSync, existsSync, openSync, readSync, realpathSync } from "node:fs";
import { isAbsolute, sep } from "node:path";
import type { Attachment, ChatMessage } from "../../common/contract/records/chat-message.ts";
import { toldPath } from "../../common/rules/composer/attachment-kinds.ts";
import { pastesIn, tokenWithPath } from "../../common/rules/composer/paste-tokens.ts";
import { mayLookUp } from "../base/files/network-paths.ts";

/** A paste may be megabytes long. */
const MAX_PASTE_CHARS = 20_000;
const MAX_PASTE_BYTES = 4 * MAX_PASTE_CHARS;

const GONE = "[An attached file is gone by now.]";

/** The beginning of a saved paste. Empty for any other file, and for one that is gone. */
export type ReadPaste = (path: string) => string;

export function wordsWithPaths(message: ChatMessage, maxChars = Infinity): string {
  const files = filesIn(message);
  const text = pastesIn(message.text, pathsOf(files)).reduce(
    (words, { token, path }) => words.replace(token, () => tokenWithPath(token, path)),
    message.text.trim(),
  );
  const told = clipped(text, maxChars);
  const others = files
    .filter(({ path }) => !told.includes(path))
    .map((file) => `[Attached file: ${toldPath(file)}]`);
  const gone = attachmentsOf(message).length > files.length ? GONE : "";
  return [told, ...others, gone].filter(Boolean).join("\n");
}

/**
 * The attached files that exist. Others are never told to an agent: the window doesn't draw paths, so a chat
 * that came with a clone could hide orders in one.
 */
export function filesIn(message: ChatMessage): Attachment[] {
  return attachmentsOf(message).flatMap(realFile);
}

function realFile({ plainPath = "", ...file }: Attachment): Attachment[] {
  if (!isThere(file.path)) return [];
  return [isThere(plainPath) ? { ...file, plainPath } : file];
}

/** A text that names files by their paths, without the paths of those that don't exist. */
export function withoutLostFiles(text: string, files: readonly Attachment[]): string {
  return files.reduce((words, file) => {
    const [found] = realFile(file);
    return words.replace(toldPath(file), () => (found ? toldPath(found) : GONE));
  }, text);
}

/** For a reader that opens no files: the pastes' own words follow. */
export function wordsWithPastes(message: ChatMessage, readPaste: ReadPaste, maxChars = Infinity): string {
  return [wordsWithPaths(message, maxChars), ...pastedWith(message, readPaste)].join("\n\n");
}

/** What was pasted with a message, each text under the mark that stands for it. */
export function pastedWith(message: ChatMessage, readPaste: ReadPaste): string[] {
  const paths = pathsOf(filesIn(message));
  const tokens = new Map(pastesIn(message.text, paths).map(({ token, path }) => [path, token]));
  return paths.flatMap((path) => {
    const text = readPaste(path).trim();
    return text ? `${tokens.get(path) ?? "[Pasted text]"}\n${clipped(text, MAX_PASTE_CHARS)}` : [];
  });
}

/** A chat that came with a clone could name any file, so only the app's own are read. */
export function pasteReader(folder: string): ReadPaste {
  return (path) => {
    try {
      const isOwn = isAbsolute(path) && realpathSync(path).startsWith(realpathSync(folder) + sep);
      return isOwn ? beginningOf(path) : "";
    } catch {
      return "";
    }
  };
}

function beginningOf(path: string): string {
  const file = openSync(path, "r");
  try {
    const bytes = Buffer.alloc(MAX_PASTE_BYTES);
    return bytes.toString("utf8", 0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}

export function clipped(text: string, limit: number): string {
  return text.length > limit ? `${text.slice(0, limit)} [...]` : text;
}

function isThere(path: string): boolean {
  return isAbsolute(path) && mayLookUp(path) && existsSync(path);
}

function pathsOf(files: readonly Attachment[]): string[] {
  return files.map(({ path }) => path);
}

function attachmentsOf(message: ChatMessage): Attachment[] {
  return (message.role === "user" && message.attachments) || [];
}
