/** One save of one file, as the writer thread does it: with blocking calls, and whole or not at all. */
import { lstatSync, mkdirSync, readFileSync, renameSync, rmSync, type Stats, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { messageOf } from "../../base/page-registry.ts";
import { codeOf } from "../../base/whole-file.ts";
import { applyChatMutation, type ChatMutation } from "./agent-chat-mutation.ts";

export const TEMPORARY_ENDING = ".chat-write.tmp";

/** The code of a save into a chat folder that is reached through a link. */
export const LINKED_FOLDER = "ELINKED";

export type ChatWriteRequest =
  /** Null deletes the file. */
  | { file: string; data: object | null }
  /** For the file as it is on disk, which must still have this stamp. */
  | { file: string; changes: ChatMutation[]; baseStamp: string };

export type ChatWriteResult = { file: string; stamp: string } | { file: string; error: string; code: string };

export function writeChatFile(request: ChatWriteRequest): ChatWriteResult {
  const { file } = request;
  if (isLinked(dirname(file))) return { file, error: "The chat folder is a link", code: LINKED_FOLDER };
  try {
    const value = "changes" in request ? changed(file, request.changes, request.baseStamp) : request.data;
    if (value) replace(file, JSON.stringify(value));
    else rmSync(file, { force: true });
    return { file, stamp: stampOf(file) };
  } catch (error) {
    return { file, error: messageOf(error), code: codeOf(error) };
  }
}

/** Differs whenever somebody has written the file. Empty when there is none, or a link in its place. */
export function stampOf(file: string): string {
  const facts = factsOf(file);
  return facts?.isFile() ? `${facts.ino}:${facts.size}:${facts.mtimeMs}` : "";
}

/** A repository can hold links, which would have the app read, overwrite and delete files wherever they lead. */
export function isLinked(chatFolder: string): boolean {
  return [dirname(chatFolder), chatFolder].some((folder) => factsOf(folder)?.isSymbolicLink());
}

function factsOf(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

function changed(file: string, changes: ChatMutation[], baseStamp: string): object {
  const text = readFileSync(file, "utf8");
  if (stampOf(file) !== baseStamp)
    throw new Error("Chat changed outside the app before its update could be saved");
  return changes.reduce(applyChatMutation, JSON.parse(text));
}

function replace(file: string, text: string): void {
  // The state folder and its chat folder, and no more: a project that was moved or deleted must not come back.
  makeFolder(dirname(dirname(file)));
  makeFolder(dirname(file));

  const temporary = `${file}.${process.pid}${TEMPORARY_ENDING}`;
  try {
    // Made anew, so that no link under this name is followed.
    rmSync(temporary, { force: true });
    // Flushed, or a power cut just after the rename could leave an empty file in the place of a whole chat.
    writeFileSync(temporary, text, { flag: "wx", mode: 0o600, flush: true });
    renameSync(temporary, file);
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
