/**
 * A long chat's changes are written to a journal beside its file, so that saving a message doesn't write the
 * whole chat. The journal is put into the file when the chat has rested. Until then a reader needs both.
 *
 * The file begins with a mark, which every whole write changes, and its journal begins with the same mark. A
 * journal with another one is what a crash left behind, and counts for nothing.
 *
 * The mark is a hash of the file's text. So two computers that put the same journal into the same file end up
 * with the same file. If only their marks differed, the files would have the same size and time, and nobody
 * would see that a journal fits only one of them.
 *
 * Older versions of the app know no journal, but keep the mark. So what they write to the file counts, and
 * the journal still does.
 */
import { createHash } from "node:crypto";
import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  type Stats,
  writeFileSync,
} from "node:fs";
import { dirname } from "node:path";
import { isFields, listOf, parseJson, withinDepth } from "../../../common/rules/loose-json.ts";
import { isLink } from "../../base/files/links.ts";
import { codeOf, whenFree } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";
import { applyChatMutation, type ChatMutation } from "./agent-chat-mutation.ts";

export const JOURNAL_ENDING = ".journal";

/** Shorter chats are written whole: that costs no more than a journal would. */
const LONG_CHAT_CHARS = 128 * 1024;

const MARK_CHARS = 36;
const MARK = /^\{"journal":"[\w-]{36}"/;
const MARK_BYTES = 49;

export function journalOf(file: string): string {
  return file + JOURNAL_ENDING;
}

/** The text of a chat or an index as it is written whole. */
export function markedText(value: object): string {
  const text = JSON.stringify(value);
  if (text.length < LONG_CHAT_CHARS || !("messages" in value)) return text;
  const mark = createHash("sha256").update(text).digest("hex").slice(0, MARK_CHARS);
  return `{"journal":"${mark}",${text.slice(1)}`;
}

/** What these changes add to the file's journal. Empty when the chat has to be written whole instead. */
export function textBeside(file: string, changes: ChatMutation[]): string {
  const mark = startOf(file);
  const journal = journalOf(file);
  if (!MARK.test(mark) || !changes.every(canStandBeside) || isLink(journal)) return "";
  const found = startOf(journal);
  if (found && found !== mark) return "";
  // Each entry begins with the line's end. So an entry that a kill has cut short doesn't spoil the next one.
  return `${found ? "" : `${mark}}`}\n${JSON.stringify(changes)}`;
}

/**
 * Adds all of the text to the file's journal, or nothing, and returns the journal's new facts. `check` throws
 * if somebody has replaced the journal.
 */
export function appendToJournal(
  file: string,
  text: string,
  { check, flush }: { check?(journal: Stats): void; flush?: boolean } = {},
): Stats {
  const { O_APPEND, O_CREAT, O_WRONLY, O_NOFOLLOW = 0 } = constants;
  const journal = journalOf(file);
  const target = whenFree(() => openSync(journal, O_APPEND | O_CREAT | O_WRONLY | O_NOFOLLOW, 0o600));
  const before = fstatSync(target);
  try {
    check?.(before);
    writeFileSync(target, text);
    if (flush) fsyncSync(target);
    return fstatSync(target);
  } catch (error) {
    // The caller hears that nothing was saved, so no part of the text may stay.
    ftruncateSync(target, before.size);
    throw error;
  } finally {
    closeSync(target);
  }
}

/**
 * Reads a file's journal. That comes before reading the file: if the journal is put into the file in between,
 * its words are then in one of the two at least.
 */
export function readJournal(file: string): string {
  const journal = journalOf(file);
  try {
    return isLink(journal) ? "" : readFileSync(journal, "utf8");
  } catch (error) {
    if (codeOf(error) === "ENOENT") return "";
    throw error;
  }
}

/**
 * Whether two chats say the same, journals included. Long files are compared by their marks, and only short
 * ones are read.
 */
export function haveSameText(file: string, other: string): boolean {
  const start = startOf(file);
  if (start !== startOf(other)) return false;
  return MARK.test(start)
    ? readJournal(file) === readJournal(other)
    : readFileSync(file).equals(readFileSync(other));
}

/** A stored chat with the changes of its journal. Both may have come with a cloned repository. */
export function withJournal(stored: unknown, journal: string): unknown {
  if (!isFields(stored) || !("journal" in stored)) return stored;
  const { journal: mark, ...chat } = stored;
  if (!journal.startsWith(`{"journal":"${mark}"`)) return chat;
  const [, ...lines] = journal.split("\n");
  return lines.flatMap((line) => listOf(withinDepth(parseJson(line)))).reduce(changedBy, chat);
}

export function dropJournal(file: string): void {
  whenFree(() => rmSync(journalOf(file), { force: true }));
}

/** Makes sure that a rename in the file's folder outlasts a power cut. Not every system can do that. */
export function flushFolder(file: string): void {
  try {
    const folder = openSync(dirname(file), "r");
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  } catch {}
}

/**
 * Whether a change may go into the journal. JSON can't say that a field has gone, and messages that were
 * taken out must not stay in the file.
 */
function canStandBeside({ fields = {}, cut, message }: ChatMutation): boolean {
  return (
    !cut && !("messages" in fields) && !Object.values({ ...fields, ...message?.fields }).includes(undefined)
  );
}

/** Applies a change if it can be. An older version of the app may have taken out its message. */
function changedBy(chat: unknown, change: unknown): unknown {
  const chatFile = chat as Parameters<typeof applyChatMutation>[0];
  return attempt(() => applyChatMutation(chatFile, change as ChatMutation)) ?? chat;
}

/** The beginning of a file, where its mark is. Empty when there is no such file. */
function startOf(file: string): string {
  let source: number;
  try {
    source = openSync(file, "r");
  } catch (error) {
    if (codeOf(error) === "ENOENT") return "";
    throw error;
  }
  try {
    const start = Buffer.alloc(MARK_BYTES);
    return start.toString("utf8", 0, readSync(source, start));
  } finally {
    closeSync(source);
  }
}
