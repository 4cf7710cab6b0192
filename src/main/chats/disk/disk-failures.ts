import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { PROJECT_GONE } from "../../projects/index.ts";
import type { SaveFailure } from "./agent-chat-persistence.ts";
import { LINKED_FOLDER, projectOf } from "./chat-file-write.ts";

/** A sentence for the user, who can do something about most of these. */
export function whyNotSaved({ file, code, error }: SaveFailure): string {
  const project = projectOf(file);
  if (!existsSync(project)) return PROJECT_GONE;
  if (code === LINKED_FOLDER)
    return `${dirname(file)} is reached through a link, and Tamsel keeps chats only in the project itself.`;
  if (code === "ENOSPC" || code === "EDQUOT") return "The disk is full. Free some space and try again.";
  if (code === "EACCES" || code === "EPERM" || code === "EROFS")
    return `Tamsel is not allowed to write in ${project}, where it keeps this project's chats.`;
  return `The chats in ${project} could not be written (${code || error}).`;
}
