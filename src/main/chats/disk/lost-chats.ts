/**
 * Chats that their project has lost, though nobody has deleted them in the app. The file of some has vanished: an agent
 * has cleaned the project out, or it was cloned anew. That of others can't be read. They come back from their copies, and
 * only when the user says so.
 */
import { existsSync, readdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import { attempt } from "../../base/thrown.ts";
import { isFolder } from "../../projects/index.ts";
import { revivedChat } from "../chat-record.ts";
import type { ChatPersistence } from "./agent-chat-persistence.ts";
import type { ChatCopies } from "./backup-copies.ts";
import { isLinked, readStored } from "./chat-file-write.ts";
import { CHAT_KIND } from "./chat-merge.ts";
import { chatFileName, chatsDir, INDEX_FILE, isChatFile } from "./chat-paths.ts";
import type { ChatWriter } from "./chat-writer.ts";
import { whyNotRead } from "./disk-failures.ts";

export interface LostChat {
  id: string;
  /** The chat as its copy has it. Null without one that can be read. */
  copy: ChatRecord | null;
  /** Why its file can't be read. Empty when there is none. */
  reason: string;
}

interface LostParts {
  copies: ChatCopies;
  queue: Pick<ChatPersistence, "read" | "remove" | "unread">;
  writer: ChatWriter;
  /** The ids of the chats that the user has deleted, at whichever computer. */
  deletedIn(repoPath: string): string[];
}

export function createLostChats({ copies, queue, writer, deletedIn }: LostParts) {
  async function find(repoPath: string): Promise<LostChat[]> {
    const folder = chatsDir(repoPath);
    if (!isFolder(repoPath) || isLinked(folder)) return [];
    const here = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(".json")) : [];
    await makeMissingCopies(repoPath, here);
    const vanished = copies.names(repoPath).filter((name) => !here.includes(name));
    const deleted = new Set(deletedIn(repoPath).map(chatFileName));
    // Deleted on another computer. Their copies go too, unless this computer has words that the other lacked.
    for (const file of vanished.filter((name) => deleted.has(name)).map((name) => join(folder, name)))
      if (!queue.read(file, CHAT_KIND)) await queue.remove(file, "");
    const unread = [...queue.unread.keys()]
      .filter((file) => dirname(file) === folder && basename(file) !== INDEX_FILE)
      .map((file) => basename(file));
    return [...new Set([...vanished, ...unread])].flatMap((name) => lostChat(repoPath, name) ?? []);
  }

  function lostChat(repoPath: string, name: string): LostChat | undefined {
    const file = join(chatsDir(repoPath), name);
    // The chat isn't lost: this copy of the app has yet to write it, or somebody has mended its file.
    if (queue.read(file, CHAT_KIND)) return undefined;
    const reason = whyUnread(file);
    const copy = copyNamed(repoPath, name);
    // Nobody misses a vanished chat in which nothing was said. And without a copy, only a file with a chat's
    // name counts.
    const isWorthIt = copy ? reason || copy.messages.length > 0 || copy.notes : reason && isChatFile(name);
    return isWorthIt ? { id: copy?.id ?? name.slice(0, -".json".length), copy, reason } : undefined;
  }

  /** Empty when the file is missing, or was sound when it was last read. */
  function whyUnread(file: string): string {
    const code = queue.unread.get(file);
    if (code === undefined) return "";
    return code ? whyNotRead(file, code) : "Its file is damaged.";
  }

  function copyNamed(repoPath: string, name: string): ChatRecord | null {
    const copy = revivedChat(readStored(join(copies.folderOf(repoPath), name)).stored);
    return copy && chatFileName(copy.id) === name ? copy : null;
  }

  /**
   * Copies the chats that were never opened here, one after the other. So a save that becomes due waits for
   * one file at most.
   */
  async function makeMissingCopies(repoPath: string, names: string[]): Promise<void> {
    // A failure is ignored here: if the folder of copies can't be written, the next save reports it.
    attempt(() => copies.followFolder(repoPath));
    const copied = new Set(copies.names(repoPath));
    for (const name of names.filter((name) => isChatFile(name) && !copied.has(name)))
      await writer({ file: join(chatsDir(repoPath), name), baseStamp: "", renewsCopy: true });
  }

  return { find, whyUnread };
}
