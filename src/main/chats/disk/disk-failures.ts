/** Sentences for the user, who can do something about most of these. */
import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { PROJECT_GONE } from "../../projects/index.ts";
import type { SaveFailure } from "./agent-chat-persistence.ts";
import { CHAT_IS_BACK, LINKED_FOLDER, projectOf, type Refused } from "./chat-file-write.ts";

export function whyNotSaved({ file, folder = dirname(file), code, error, copyFailure }: SaveFailure): string {
  const project = projectOf(file);
  if (!existsSync(project))
    return copyFailure
      ? `The folder ${project} is away, and Tamsel can't keep its chats meanwhile: ${reasonOf(copyFailure)}.`
      : PROJECT_GONE;
  if (code === CHAT_IS_BACK) return "That chat is back in its folder, so it was not deleted.";
  if (code === LINKED_FOLDER)
    return `${folder} is reached through a link, and Tamsel keeps chats only in the project itself.`;
  if (isFull(code)) return `The disk of ${project} is full. Free some space and try again.`;
  if (isForbidden(code))
    return `Tamsel is not allowed to write in ${folder}, where it keeps this project's chats.`;
  return `The chats in ${folder} could not be written (${code || error}).`;
}

export function whyNoCopy(refused: Required<Refused>): string {
  return `Your chats are saved, but Tamsel keeps no second copy of them: ${reasonOf(refused)}.`;
}

function reasonOf({ folder, code, error }: Required<Refused>): string {
  if (isFull(code)) return `the disk of ${folder} is full`;
  if (isForbidden(code)) return `it is not allowed to write in ${folder}`;
  return `${folder} could not be written (${code || error})`;
}

export function whyNotRead(path: string, code: string): string {
  return isForbidden(code)
    ? `Tamsel is not allowed to read ${path}.`
    : `${path} could not be read (${code}).`;
}

function isFull(code: string): boolean {
  return code === "ENOSPC" || code === "EDQUOT";
}

function isForbidden(code: string): boolean {
  return ["EACCES", "EPERM", "EROFS"].includes(code);
}
