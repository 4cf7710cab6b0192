/** One reading and one save of one file, with blocking calls. A save happens whole or not at all. */

import { lstatSync, readFileSync, renameSync, rmSync, type Stats, utimesSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import { fieldsOf, isFields, parseJsonFile, withinDepth } from "../../../common/rules/loose-json.ts";
import { hideStateFolder } from "../../base/files/hide-folder.ts";
import { isLink } from "../../base/files/links.ts";
import { codeOf, makeFolderWithin, setAside, whenFree } from "../../base/files/whole-file.ts";
import { attempt, messageOf } from "../../base/thrown.ts";
import { applyChatMutation, type ChatMutation } from "./agent-chat-mutation.ts";
import {
  changesBeside,
  factsOf,
  halfCopyOf,
  keepCopy,
  keepText,
  matchChanges,
  matchTime,
  mayDiffer,
} from "./backup-copy-file.ts";
import {
  appendToJournal,
  dropJournal,
  flushFolder,
  journalOf,
  markedText,
  readJournal,
  textBeside,
  withJournal,
} from "./chat-journal.ts";
import { parseLongChat } from "./long-chat.ts";

export const TEMPORARY_ENDING = ".chat-write.tmp";

/** Separates the file's part of a stamp from its journal's. A chat without a journal has only the first. */
const BESIDE = "+";

/** Stands for the stamp of a file that has changed while it was read. */
const CHANGING = "changing";

/** The code of a save into a chat folder that is reached through a link. */
export const LINKED_FOLDER = "ELINKED";

/** The code of a save that found another file than the one it was made for. */
export const FILE_CHANGED = "ECHANGED";

/** The code of a deletion that was meant for a lost chat, and found its file. */
export const CHAT_IS_BACK = "EBACK";

/** What is to be done to a chat's file. It must still have `baseStamp`, unless it is to be deleted. */
export type ChatWriteRequest = { file: string; baseStamp: string; copy?: string } & (
  | {
      /** Null deletes the file. */
      data: object | null;
      /** Deletes it only while it has this stamp. Empty stands for no file. */
      onlyAs?: string | undefined;
      /** The file could not be read, so it is kept under another name. */
      setsAside?: boolean;
    }
  /**
   * Changes to a saved chat. A long one gets them in its journal. With `folds`, the journal is put into the
   * file instead.
   */
  | { changes: ChatMutation[]; folds?: boolean }
  /**
   * Writes only the chat's copy: one that is missing, or one that was compared with the file while it had
   * `baseStamp`. Any other copy stays, because it may have words that the file lacks.
   */
  | { renewsCopy: true }
  /** A value that has more than the file. Only the copy gets it. */
  | { forCopy: object }
);

/** What the disk has refused. */
export interface Refused {
  error: string;
  /** The system's name for it, such as "ENOSPC"; may be empty. */
  code: string;
  /** The folder at fault, unless it is that of the file. */
  folder?: string;
}

/**
 * With `copyFailure`, the chat's copy could not be written. A refused save of a whole chat has left it in the
 * copy, unless that failed too.
 */
export type ChatWriteResult = { file: string; copyFailure?: Required<Refused> | undefined } & (
  | { stamp: string }
  | Refused
);

export function writeChatFile(request: ChatWriteRequest): ChatWriteResult {
  const { file, copy } = request;
  let copyFailure: Required<Refused> | undefined;
  /** Does something for the chat's copy. A failure is noted, but doesn't fail the save. */
  function forCopy(work: (copy: string) => void): void {
    if (!copy) return;
    try {
      work(copy);
    } catch (error) {
      copyFailure = refusalBy(error, dirname(copy));
    }
  }

  try {
    if (isLinked(dirname(file)))
      throw Object.assign(new Error("The chat folder is a link"), { code: LINKED_FOLDER });
    if ("renewsCopy" in request) {
      forCopy((copy) => renewCopy(file, copy, request.baseStamp));
      return { file, stamp: "", copyFailure };
    }
    if ("forCopy" in request) {
      forCopy((copy) => keepText(markedText(request.forCopy), copy, projectOf(file)));
      return { file, stamp: "", copyFailure };
    }
    if ("data" in request && !request.data) {
      if (request.onlyAs !== undefined && stampOf(file) !== request.onlyAs)
        return { file, code: CHAT_IS_BACK, error: "The chat is back" };
      remove(file, copy);
      return { file, stamp: "" };
    }
    // An index alone doesn't bring back a missing chat folder. Somebody has moved that away, and its place
    // must be free when they put it back.
    if ("data" in request && "chats" in request.data! && !factsOf(dirname(file))) return { file, stamp: "" };
    // Throws while the project is away. Otherwise the missing file would count as changed by somebody else.
    lstatSync(projectOf(file));
    assertUnchanged(request);
    const [main, beside = ""] = request.baseStamp.split(BESIDE);
    const text = "changes" in request && !request.folds && textForJournals(request);
    if (text) {
      const journal = appendToJournal(file, text, {
        check(found) {
          if (beside ? stampFrom(found) !== beside : found.size > 0) throw changedOutside();
        },
        flush: true,
      });
      // Git, an editor or a sync program takes no lock, and may have replaced the file or the journal by now.
      const stamp = [main, stampFrom(journal)].join(BESIDE);
      if (stampOf(file) !== stamp) throw changedOutside();
      // The copy's journal gets the same text. It isn't copied from the project, where somebody may have
      // replaced the journal just now.
      forCopy((copy) => {
        appendToJournal(copy, text);
        matchTime(journalOf(copy), journal);
      });
      return { file, stamp, copyFailure };
    }
    const value = "data" in request ? request.data : changed(file, request.changes);
    const stamp = replace(request, markedText(value!), forCopy);
    return { file, stamp, copyFailure };
  } catch (error) {
    const refused = refusalBy(error, dirname(file));
    const words = "data" in request && request.data;
    if (words) forCopy((copy) => keepText(markedText(words), copy, projectOf(file)));
    return { file, ...refused, copyFailure };
  }
}

/** The system names no file when a disk is full. */
function refusalBy(error: unknown, place: string): Required<Refused> {
  const { path, dest = path } = fieldsOf(error);
  const folder = typeof dest === "string" && dest ? dirname(dest) : place;
  return { error: messageOf(error), code: codeOf(error), folder };
}

/**
 * What the changes add to the journals of the file and its copy, which stay alike. Empty when the chat has to
 * be written whole.
 */
function textForJournals({ file, copy, changes }: { file: string; copy?: string; changes: ChatMutation[] }) {
  const isKept = !copy || (factsOf(copy) && !mayDiffer(file, copy));
  return isKept ? textBeside(file, changes) : "";
}

function renewCopy(file: string, copy: string, comparedStamp: string): void {
  const due = factsOf(copy) ? comparedStamp : stampOf(file);
  if (due && due === stampOf(file)) {
    const facts = factsOf(file);
    const { stored } = readStored(file);
    // The copy is written as one file, with the journal put into it. With two, a kill in between could leave
    // less than the copy had.
    const text = isFolded(due) ? readFileSync(file) : markedText(fieldsOf(stored));
    // A damaged file must not replace the last good copy, nor may one that somebody has just put here.
    if (fieldsOf(stored).id && stampOf(file) === due) keepText(text, copy, projectOf(file), facts);
  }
  matchChanges(file, copy);
}

/** Deletes a chat, with its journal and its copy. If the disk refuses, the chat stays whole. */
function remove(file: string, copy?: string): void {
  // Throws while the project is away: it still has the chat, which would be there again when it is back.
  lstatSync(projectOf(file));
  try {
    // The copy goes first. If a kill left only the copy, the deleted chat would pass for one that the project
    // has lost.
    for (const path of copy ? [copy, file] : [file])
      for (const part of [path, journalOf(path)]) if (factsOf(part)) whenFree(() => rmSync(part));
  } catch (error) {
    if (copy && factsOf(file)) attempt(() => renewCopy(file, copy, ""));
    throw error;
  }
  // What is left are half-written copies and the folders of changes. Without the chat they are useless, so a
  // failure doesn't matter.
  const halves = copy ? [copy, journalOf(copy)].map(halfCopyOf) : [];
  for (const path of [...halves, ...(copy ? [copy, file] : [file]).map(changesBeside)])
    attempt(() => rmSync(path, { recursive: true, force: true }));
}

export interface StoredFile {
  /** The file's stamp, or `CHANGING` when somebody wrote the file during the read. */
  stamp: string;
  /** Undefined for a file that is missing or holds no JSON. */
  stored?: unknown;
  /** The system's name for why it refuses a file that is there. */
  code?: string;
}

export function readStored(file: string): StoredFile {
  const stamp = stampOf(file);
  if (!stamp || isLinked(dirname(file))) return { stamp: "" };
  try {
    const journal = readJournal(file);
    const text = readFileSync(file, "utf8");
    return {
      stamp: stampAfter(file, stamp),
      stored: withJournal(withinDepth(parseJsonFile(text)), journal),
    };
  } catch (error) {
    return { stamp, code: codeOf(error) };
  }
}

/** The same for a chat that may be long. Other work goes on while it is read. */
export async function readStoredChat(file: string): Promise<StoredFile> {
  const stamp = stampOf(file);
  if (!stamp || isLinked(dirname(file))) return { stamp: "" };
  try {
    const journal = readJournal(file);
    const text = await readFile(file);
    return { stamp: stampAfter(file, stamp), stored: withJournal(await parseLongChat(text), journal) };
  } catch (error) {
    return { stamp, code: codeOf(error) };
  }
}

/**
 * The stamp for a text that was just read. If the file has changed during the read, it is one that no file
 * ever has. The stamp from before would fit again if a sync program brought that version back.
 */
function stampAfter(file: string, before: string): string {
  return stampOf(file) === before ? before : CHANGING;
}

/** Differs whenever somebody has written the chat. Empty when there is no file, or a link in its place. */
export function stampOf(file: string): string {
  const own = ownStamp(file);
  return own && [own, ownStamp(journalOf(file))].filter(Boolean).join(BESIDE);
}

/** Whether the chat with this stamp has no journal. */
export function isFolded(stamp: string): boolean {
  return !stamp.includes(BESIDE);
}

/** A repository can hold links, which would have the app read, overwrite and delete files wherever they lead. */
export function isLinked(chatFolder: string): boolean {
  return [dirname(chatFolder), chatFolder].some(isLink);
}

/** The project folder of a chat's or an index's file. */
export function projectOf(file: string): string {
  return dirname(dirname(dirname(file)));
}

function ownStamp(path: string): string {
  const facts = factsOf(path);
  return facts?.isFile() ? stampFrom(facts) : "";
}

const stampFrom = ({ ino, size, mtimeMs }: Stats) => `${ino}:${size}:${mtimeMs}`;

function assertUnchanged({ file, baseStamp }: ChatWriteRequest): void {
  if (stampOf(file) !== baseStamp) throw changedOutside();
}

function changedOutside(): Error {
  const error = new Error("Chat changed outside the app before its update could be saved");
  return Object.assign(error, { code: FILE_CHANGED });
}

function changed(file: string, changes: ChatMutation[]): object {
  const { stored } = readStored(file);
  if (!isFields(stored)) throw new Error("The chat's file can't be read");
  return changes.reduce(applyChatMutation, stored as unknown as ChatRecord);
}

/** Returns the new file's stamp. */
function replace(
  request: ChatWriteRequest,
  text: string,
  forCopy: (work: (copy: string) => void) => void,
): string {
  const { file } = request;
  makeFolderWithin(projectOf(file), dirname(file));
  hideStateFolder(dirname(dirname(file)));

  const temporary = `${file}.${process.pid}${TEMPORARY_ENDING}`;
  try {
    // Made anew, so that no link under this name is followed.
    rmSync(temporary, { force: true });
    // Flushed, or a power cut just after the rename could leave an empty file in the place of a whole chat.
    writeFileSync(temporary, text, { flag: "wx", mode: 0o600, flush: true });
    const beside = factsOf(journalOf(file));
    // A fold adds no words, so the file gets the journal's time. An index that was written after the journal
    // still holds then.
    if (beside && "folds" in request && request.folds) utimesSync(temporary, beside.atime, beside.mtime);
    const stamp = ownStamp(temporary);
    // The stamp is checked again: git or an editor takes no lock, and may have written during the flush.
    assertUnchanged(request);
    if ("data" in request && request.setsAside && factsOf(file)?.size) setAside(file);
    const found = ownStamp(file);
    forCopy((copy) => keepCopy(temporary, copy, projectOf(file)));
    whenFree(() => {
      // `whenFree` may have waited for a program that had the file open, and that may have written it.
      if (ownStamp(file) !== found) throw changedOutside();
      renameSync(temporary, file);
    });
    // The rename has to reach the disk before the journal is deleted, or a power cut could lose its words.
    if (beside) flushFolder(file);
    forCopy(dropJournal);
    dropJournal(file);
    return stamp;
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
