/**
 * Jobs lie in the app's own data, in a folder for each chat. An agent in a sandbox may write in its project, so nothing
 * there has a say in what runs, which chat is woken, and what its agent is told.
 */
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";

export interface JobFolders {
  /** Holds a root for each chat. */
  jobsDir: string;
  indexDir: string;
}

/** This file lies beside the folders of a chat's jobs, whose names have no dot. */
const PROJECT_FILE = "project.txt";

export function rootOf(jobsDir: string, chatId: string): string {
  return join(jobsDir, chatId.replaceAll(/[^\w-]/g, "_"));
}

export function writeProject(root: string, repoPath: string): void {
  writeWhole(join(root, PROJECT_FILE), repoPath, { ownerOnly: true });
}

/** The project's folder as it was when the chat last started a job. Empty where nobody noted it. */
export function projectOf(root: string): string {
  return attempt(() => readFileSync(join(root, PROJECT_FILE), "utf8")) ?? "";
}

export function addressOf(root: string): ChatAddress {
  return { repoPath: projectOf(root), chatId: basename(root) };
}
