/** A project's chats are one JSON file each in its state folder, with an index beside them for the lists. */
import { basename, join } from "node:path";
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import { stateFolder } from "../../projects/index.ts";

export const INDEX_FILE = "index.json";

export function chatsDir(repoPath: string): string {
  return stateFolder(repoPath, "chats");
}

export function chatPath({ repoPath, chatId }: ChatAddress): string {
  return join(chatsDir(repoPath), chatFileName(chatId));
}

/** The folder with what each of the chat's turns has changed on disk. */
export function changesDir({ repoPath, chatId }: ChatAddress): string {
  return join(chatsDir(repoPath), `${sanitizeId(chatId)}.changes`);
}

export function chatFileName(chatId: string): string {
  return `${sanitizeId(chatId)}.json`;
}

/** Whether a file has the name of a chat. Any other file in the folder is somebody else's. */
export function isChatFile(file: string): boolean {
  return basename(file).startsWith("chat-");
}

export function indexPath(repoPath: string): string {
  return join(chatsDir(repoPath), INDEX_FILE);
}

/** A file name for any id, one that can't leave the folder. */
export function sanitizeId(chatId: string): string {
  const name = chatId
    .replaceAll(/[^\w.-]/g, "-")
    .replaceAll(/\.{2,}/g, "-")
    .replace(/^[.-]+/, "")
    .slice(0, 120);
  return name || "chat";
}
