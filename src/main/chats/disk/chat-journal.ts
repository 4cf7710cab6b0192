/**
 * A long chat's changes are written to a journal beside its file, so that a row costs what the row weighs. They are put
 * into the file when the chat has rested, and until then a reader needs both.
 *
 * The file begins with a mark, which every whole write changes, and the journal begins with the same one. A journal
 * with another mark is what a crash left behind, and counts for nothing. The mark is made of what the file says. So two
 * computers that put the same journal into the same file have the same file again: were the marks alone different, nobody
 * would see by size and time that a journal fits only one of them. Older versions of the app know no journal, but
 * keep the mark: what they write to the file and what lies beside it both count.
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

/** What these changes add beside the file. Empty when the chat has to be written whole instead. */
export function textBeside(file: string, changes: ChatMutation[]): string {
  const mark = startOf(file);
  const journal = journalOf(file);
  if (!MARK.test(mark) || !changes.every(canStandBeside) || isLink(journal)) return "";
  const found = startOf(journal);
  if (found && found !== mark) return "";
  // The line's end comes first, so that what a kill has cut short spoils no later line.
  return `${found ? "" : `${mark}}`}\n${JSON.stringify(changes)}`;
}

/**
 * Adds to the file's journal all of the text or nothing, and answers the facts of the journal after it. `check` throws for
 * one that somebody has put in the place of the one that is meant.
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
    // Whoever asked for it is told that nothing was saved.
    ftruncateSync(target, before.size);
    throw error;
  } finally {
    closeSync(target);
  }
}

/** To be read before the file: whatever is put into the file meanwhile is then in the one or in the other. */
export function readJournal(file: string): string {
  const journal = journalOf(file);
  try {
    return isLink(journal) ? "" : readFileSync(journal, "utf8");
  } catch (error) {
    if (codeOf(error) === "ENOENT") return "";
    throw error;
  }
}

/** Whether two chats say the same with their journals. A mark tells what a long file says, so only a short one is read. */
export function haveSameText(file: string, other: string): boolean {
  const start = startOf(file);
  if (start !== startOf(other)) return false;
  return MARK.test(start)
    ? readJournal(file) === readJournal(other)
    : readFileSync(file).equals(readFileSync(other));
}

/** The chat as it is with its journal. Like the file itself, that may have come with a cloned repository. */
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

/** Makes certain of the names in a folder. Not every system can. */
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

/** JSON can't say that a field has gone, and messages that were taken out must not stay in the file. */
function canStandBeside({ fields = {}, cut, message }: ChatMutation): boolean {
  return (
    !cut && !("messages" in fields) && !Object.values({ ...fields, ...message?.fields }).includes(undefined)
  );
}

/** An older version may have taken out the message that a change is for. */
function changedBy(chat: unknown, change: unknown): unknown {
  const chatFile = chat as Parameters<typeof applyChatMutation>[0];
  return attempt(() => applyChatMutation(chatFile, change as ChatMutation)) ?? chat;
}

/** As much as a mark needs. Empty when there is no such file. */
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
