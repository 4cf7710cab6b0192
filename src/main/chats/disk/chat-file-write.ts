/** One reading and one save of one file, with blocking calls. A save happens whole or not at all. */

import { lstatSync, mkdirSync, readFileSync, renameSync, rmSync, type Stats, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { withinDepth } from "../../../common/rules/loose-json.ts";
import { hideStateFolder } from "../../base/hide-folder.ts";
import { isLink } from "../../base/links.ts";
import { messageOf } from "../../base/page-registry.ts";
import { codeOf, readJsonFile, setAside } from "../../base/whole-file.ts";
import { applyChatMutation, type ChatMutation } from "./agent-chat-mutation.ts";
import { keepCopy, renewCopy } from "./copy-file.ts";

export const TEMPORARY_ENDING = ".chat-write.tmp";

/** The code of a save into a chat folder that is reached through a link. */
export const LINKED_FOLDER = "ELINKED";

/** The code of a save that found another file than the one it was made for. */
export const FILE_CHANGED = "ECHANGED";

/** The file must still have `baseStamp`, unless it is to be deleted. */
export type ChatWriteRequest = { file: string; baseStamp: string; copy?: string } & (
  | {
      /** Null deletes the file. */
      data: object | null;
      /** The file could not be read, so it is kept under another name. */
      setsAside?: boolean;
    }
  | { changes: ChatMutation[] }
  /** The file stays as it is, and its copy is made alike. */
  | { renewsCopy: true }
);

export type ChatWriteResult = { file: string; stamp: string } | { file: string; error: string; code: string };

export function writeChatFile(request: ChatWriteRequest): ChatWriteResult {
  const { file, copy } = request;
  if (isLinked(dirname(file))) return { file, error: "The chat folder is a link", code: LINKED_FOLDER };
  try {
    if ("renewsCopy" in request) {
      if (copy) renewCopy(file, copy, projectOf(file));
      return { file, stamp: "" };
    }
    if ("data" in request && !request.data) {
      // First, or a kill between the two would leave a copy of what the user has deleted.
      if (copy) rmSync(copy, { force: true });
      rmSync(file, { force: true });
      return { file, stamp: "" };
    }
    assertUnchanged(request);
    const value = "data" in request ? request.data : changed(file, request.changes);
    return { file, stamp: replace(request, JSON.stringify(value)) };
  } catch (error) {
    return { file, error: messageOf(error), code: codeOf(error) };
  }
}

/** `stored` is undefined for a file that is missing or holds no JSON. */
export function readStored(file: string): { stamp: string; stored?: unknown } {
  // The stamp is taken before the read, so a change during the read is noticed at the next check.
  const stamp = stampOf(file);
  if (!stamp || isLinked(dirname(file))) return { stamp: "" };
  const found = readJsonFile(file);
  return found.state === "read" ? { stamp, stored: withinDepth(found.value) } : { stamp };
}

/** Differs whenever somebody has written the file. Empty when there is none, or a link in its place. */
export function stampOf(file: string): string {
  const facts = factsOf(file);
  return facts?.isFile() ? `${facts.ino}:${facts.size}:${facts.mtimeMs}` : "";
}

/** A repository can hold links, which would have the app read, overwrite and delete files wherever they lead. */
export function isLinked(chatFolder: string): boolean {
  return [dirname(chatFolder), chatFolder].some(isLink);
}

/** The project folder of a chat's or an index's file. */
export function projectOf(file: string): string {
  return dirname(dirname(dirname(file)));
}

function factsOf(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

function assertUnchanged({ file, baseStamp }: ChatWriteRequest): void {
  if (stampOf(file) === baseStamp) return;
  const error = new Error("Chat changed outside the app before its update could be saved");
  throw Object.assign(error, { code: FILE_CHANGED });
}

function changed(file: string, changes: ChatMutation[]): object {
  return changes.reduce(applyChatMutation, withinDepth(JSON.parse(readFileSync(file, "utf8"))));
}

/** Returns the new file's stamp. */
function replace(request: ChatWriteRequest, text: string): string {
  const { file } = request;
  // The state folder and its chat folder, and no more: a project that was moved or deleted must not come back.
  makeFolder(dirname(dirname(file)));
  hideStateFolder(dirname(dirname(file)));
  makeFolder(dirname(file));

  const temporary = `${file}.${process.pid}${TEMPORARY_ENDING}`;
  try {
    // Made anew, so that no link under this name is followed.
    rmSync(temporary, { force: true });
    // Flushed, or a power cut just after the rename could leave an empty file in the place of a whole chat.
    writeFileSync(temporary, text, { flag: "wx", mode: 0o600, flush: true });
    const stamp = stampOf(temporary);
    // The stamp is checked again: git or an editor takes no lock, and may have written during the flush.
    assertUnchanged(request);
    if ("data" in request && request.setsAside && factsOf(file)?.size) setAside(file);
    if (request.copy) keepCopy(temporary, request.copy, projectOf(file));
    renameSync(temporary, file);
    return stamp;
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

function makeFolder(folder: string): void {
  try {
    mkdirSync(folder, { mode: 0o700 });
  } catch (error) {
    if (codeOf(error) !== "EEXIST") throw error;
  }
}
