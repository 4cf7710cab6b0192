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

/** Stands in a stamp between that of the file and that of its journal. */
const BESIDE = "+";

/** Stands for the stamp of a file that has changed while it was read. */
const CHANGING = "changing";

/** The code of a save into a chat folder that is reached through a link. */
export const LINKED_FOLDER = "ELINKED";

/** The code of a save that found another file than the one it was made for. */
export const FILE_CHANGED = "ECHANGED";

/** The code of a deletion that was meant for a lost chat, and found its file. */
export const CHAT_IS_BACK = "EBACK";

/** The file must still have `baseStamp`, unless it is to be deleted. */
export type ChatWriteRequest = { file: string; baseStamp: string; copy?: string } & (
  | {
      /** Null deletes the file. */
      data: object | null;
      /** Deletes it only while it has this stamp. Empty stands for no file. */
      onlyAs?: string | undefined;
      /** The file could not be read, so it is kept under another name. */
      setsAside?: boolean;
    }
  /** A long chat gets them beside its file, but for one that `folds`: then all that lies there is put into it. */
  | { changes: ChatMutation[]; folds?: boolean }
  /**
   * The file stays as it is. A chat without a copy gets one, and so does one whose file was compared with its copy while it
   * had `baseStamp`. Any other copy may have words that the file lacks.
   */
  | { renewsCopy: true }
  /** The copy alone gets this, which has more than the file. */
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

/** It tells when there is no second copy. One that was refused has left the words in that copy, if it could. */
export type ChatWriteResult = { file: string; copyFailure?: Required<Refused> | undefined } & (
  | { stamp: string }
  | Refused
);

export function writeChatFile(request: ChatWriteRequest): ChatWriteResult {
  const { file, copy } = request;
  let copyFailure: Required<Refused> | undefined;
  /** The user's words matter more than their copy. */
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
    // Somebody has put all chats away, and what they put back must find its place free.
    if ("data" in request && "chats" in request.data! && !factsOf(dirname(file))) return { file, stamp: "" };
    // A project that is away would else look like one in which the file was changed.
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
      // Git, an editor or a sync program takes no lock, and may have replaced either of the two meanwhile.
      const stamp = [main, stampFrom(journal)].join(BESIDE);
      if (stampOf(file) !== stamp) throw changedOutside();
      // Never copied from the project, where somebody may just have put another one.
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

/** Empty unless the changes can be written beside the file and beside its copy, which then stay alike. */
function textForJournals({ file, copy, changes }: { file: string; copy?: string; changes: ChatMutation[] }) {
  const isKept = !copy || (factsOf(copy) && !mayDiffer(file, copy));
  return isKept ? textBeside(file, changes) : "";
}

function renewCopy(file: string, copy: string, comparedStamp: string): void {
  const due = factsOf(copy) ? comparedStamp : stampOf(file);
  if (due && due === stampOf(file)) {
    const facts = factsOf(file);
    const { stored } = readStored(file);
    // In one piece: a kill between two could leave less than the copy had.
    const text = isFolded(due) ? readFileSync(file) : markedText(fieldsOf(stored));
    // What somebody has damaged must not take the place of the last good one, nor what they have just put here.
    if (fieldsOf(stored).id && stampOf(file) === due) keepText(text, copy, projectOf(file), facts);
  }
  matchChanges(file, copy);
}

/** All of it or nothing. */
function remove(file: string, copy?: string): void {
  // A project that is away still has the chat, and would bring it back.
  lstatSync(projectOf(file));
  try {
    // The copy goes first, or a kill between the two would leave one of what the user has deleted.
    for (const path of copy ? [copy, file] : [file])
      for (const part of [path, journalOf(path)]) if (factsOf(part)) whenFree(() => rmSync(part));
  } catch (error) {
    if (copy && factsOf(file)) attempt(() => renewCopy(file, copy, ""));
    throw error;
  }
  // Without the chat these are of no use to anybody.
  const halves = copy ? [copy, journalOf(copy)].map(halfCopyOf) : [];
  for (const path of [...halves, ...(copy ? [copy, file] : [file]).map(changesBeside)])
    attempt(() => rmSync(path, { recursive: true, force: true }));
}

export interface StoredFile {
  /** Never that of a file on disk when somebody wrote it during the read. */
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

/** The same for a chat, which may be long: others go on meanwhile. */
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

/** A sync program may bring one version, another, and the first again, and whoever has read the second has no other. */
function stampAfter(file: string, before: string): string {
  return stampOf(file) === before ? before : CHANGING;
}

/** Differs whenever somebody has written the chat. Empty when there is no file, or a link in its place. */
export function stampOf(file: string): string {
  const own = ownStamp(file);
  return own && [own, ownStamp(journalOf(file))].filter(Boolean).join(BESIDE);
}

/** Whether the chat with this stamp is all in one file, with no part of it beside that. */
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
    // Nothing was said since, and an index that was written after it still holds.
    if (beside && "folds" in request && request.folds) utimesSync(temporary, beside.atime, beside.mtime);
    const stamp = ownStamp(temporary);
    // The stamp is checked again: git or an editor takes no lock, and may have written during the flush.
    assertUnchanged(request);
    if ("data" in request && request.setsAside && factsOf(file)?.size) setAside(file);
    const found = ownStamp(file);
    forCopy((copy) => keepCopy(temporary, copy, projectOf(file)));
    whenFree(() => {
      // Whoever had it open may have written it.
      if (ownStamp(file) !== found) throw changedOutside();
      renameSync(temporary, file);
    });
    // A power cut must not keep the next step without this one.
    if (beside) flushFolder(file);
    forCopy(dropJournal);
    dropJournal(file);
    return stamp;
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
