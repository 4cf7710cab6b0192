/** One save of one file, as the writer thread does it: with blocking calls, and whole or not at all. */
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { messageOf } from "../../base/page-registry.ts";
import { codeOf } from "../../base/whole-file.ts";
import { applyChatMutation, type ChatMutation } from "./agent-chat-mutation.ts";

export const TEMPORARY_ENDING = ".chat-write.tmp";

export type ChatWriteRequest =
  /** Null deletes the file. */
  | { file: string; data: object | null }
  /** For the file as it is on disk, which must still have this stamp. */
  | { file: string; changes: ChatMutation[]; baseStamp: string };

export type ChatWriteResult = { file: string; stamp: string } | { file: string; error: string; code: string };

export function writeChatFile(request: ChatWriteRequest): ChatWriteResult {
  const { file } = request;
  try {
    const value = "changes" in request ? changed(file, request.changes, request.baseStamp) : request.data;
    if (value) replace(file, JSON.stringify(value));
    else rmSync(file, { force: true });
    return { file, stamp: stampOf(file) };
  } catch (error) {
    return { file, error: messageOf(error), code: codeOf(error) };
  }
}

/** Differs whenever somebody has written the file. Empty when there is none. */
export function stampOf(file: string): string {
  try {
    const facts = statSync(file, { throwIfNoEntry: false });
    return facts ? `${facts.ino}:${facts.size}:${facts.mtimeMs}` : "";
  } catch {
    return "";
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
    // Flushed, or a power cut just after the rename could leave an empty file in the place of a whole chat.
    writeFileSync(temporary, text, { mode: 0o600, flush: true });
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
