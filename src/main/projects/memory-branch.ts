/** Which record of the project's memory a chat uses. It is asked for every turn, so it starts no git. */
import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import { gitFolderOf } from "../base/files/git-folder.ts";
import { readSmallFile } from "../base/files/small-file.ts";
import { isFolder } from "./project-folder.ts";

/** What a chat is filed under when it was made without a name and outside a branch. */
export const UNTITLED_SLUG = "untitled";

/** The record's name: the branch's or the row's. In a plain folder each chat has its own, under its id. */
export function memoryBranchOf(chat: ChatRecord, folder: string): string {
  const saved = (chat.branchSlug || textOf(chat.env.TAMSEL_MEMORY_BRANCH)).trim();
  const checkout = checkoutOf(resolve(folder));
  if (saved === UNTITLED_SLUG) return checkout && headBranchOf(checkout) === saved ? saved : chat.id;
  return saved && (chat.worktreeId || checkout) ? saved : chat.id;
}

export function checkoutOf(folder: string): string {
  const marker = join(folder, ".git");
  if (existsSync(isFolder(marker) ? join(marker, "HEAD") : marker)) return folder;
  return dirname(folder) === folder ? "" : checkoutOf(dirname(folder));
}

/** Where git notes each commit that a folder's checkout comes to. Empty outside of any. */
export function commitLogOf(folder: string): string {
  const checkout = checkoutOf(resolve(folder));
  return checkout && join(gitFolderOf(checkout), "logs", "HEAD");
}

function headBranchOf(checkout: string): string {
  const head = readSmallFile(join(gitFolderOf(checkout), "HEAD")) ?? "";
  return /^ref: *refs\/heads\/(.*)/.exec(head)?.[1]?.trim() ?? "";
}
