/**
 * Chats whose files have vanished from their project though nobody has deleted them in the app: an agent has cleaned the
 * project out, or it was cloned anew. They come back from their copies, and only when the user says so.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import { isFolder } from "../../projects/index.ts";
import { revivedChat } from "../chat-record.ts";
import type { ChatCopies } from "./chat-copies.ts";
import { isLinked, readStored } from "./chat-file-write.ts";
import { chatFileName, chatsDir } from "./chat-paths.ts";
import type { ChatWriter } from "./chat-writer.ts";

interface LostParts {
  copies: ChatCopies;
  writer: ChatWriter;
  /** Also while its file is missing, when this copy of the app still has to write it. */
  isHeld(file: string): boolean;
}

export function createLostChats({ copies, writer, isHeld }: LostParts) {
  const matched = new Set<string>();

  /** Without those in which nothing was said. */
  async function find(repoPath: string): Promise<ChatRecord[]> {
    const folder = chatsDir(repoPath);
    if (!isFolder(repoPath) || isLinked(folder)) return [];
    const here = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(".json")) : [];
    if (!matched.has(repoPath)) await matchCopies(repoPath, here);
    return copies
      .names(repoPath)
      .filter((name) => !here.includes(name) && !isHeld(join(folder, name)))
      .flatMap((name) => {
        const chat = revivedChat(readStored(join(copies.folderOf(repoPath), name)).stored);
        const isWorthIt = chat && (chat.messages.length > 0 || chat.notes) && chatFileName(chat.id) === name;
        return isWorthIt ? chat : [];
      });
  }

  /** Once a run is enough: from then on every save keeps the copy alike. */
  async function matchCopies(repoPath: string, names: string[]): Promise<void> {
    matched.add(repoPath);
    copies.forgetFormerPlaces(repoPath, names);
    const files = names.map((name) => join(chatsDir(repoPath), name));
    await Promise.all(files.map((file) => writer({ file, baseStamp: "", renewsCopy: true })));
  }

  return { find };
}
