/**
 * Whoever copies a project's folder copies its chats, ids included. All that the app holds for a chat goes by its id, so
 * the two would show each other's words. Each chat of the copy gets an id of its own when the copy is first listed.
 */
import type { ChatAddress, ChatIndexRow, ChatRecord } from "../../common/contract/records/chat.ts";
import { behindLinks } from "../base/files/links.ts";
import type { ChatStore } from "./agent-chats.ts";
import { newChatId } from "./chat-record.ts";
import { chatPath } from "./disk/chat-paths.ts";
import type { KeptFiles } from "./kept-files.ts";
import { NO_THREADS } from "./thread-knowledge.ts";

type Files = Pick<ChatStore, "listChats" | "loadChat" | "hasChat" | "homeOf" | "replaceChat">;

export function createOwnChatList(
  files: Files,
  keptFiles: Pick<KeptFiles, "mayLack" | "tookOver">,
  now: () => number,
) {
  /** The project to which each listed chat id belongs. */
  const owners = new Map<string, string>();
  /**
   * The files of the chats that were listed under their own id. Such a chat may be at work by now, so it
   * keeps the id until the next start.
   */
  const listed = new Set<string>();
  const renewals = new Map<string, Promise<void>>();

  function isCopied(repoPath: string, { id, cwd }: ChatIndexRow): boolean {
    const file = chatPath({ repoPath, chatId: id });
    if (listed.has(file)) return false;
    // `homeOf` may not know a chat from elsewhere. That belongs to the project that was listed first, or else
    // to the one that its file names.
    const owner = files.homeOf({ repoPath, chatId: id }) ?? owners.get(id) ?? (cwd || repoPath);
    const isTaken =
      owner !== repoPath &&
      files.hasChat({ repoPath: owner, chatId: id }) &&
      behindLinks(owner) !== behindLinks(repoPath);
    if (!isTaken) {
      owners.set(id, repoPath);
      listed.add(file);
      // The chat's files are marked as unneeded if the original was deleted before this copy was listed, or
      // if the chat was lost and has come back.
      if (keptFiles.mayLack(id)) void keepFilesOf({ repoPath, chatId: id });
    }
    return isTaken;
  }

  async function keepFilesOf(address: ChatAddress): Promise<void> {
    const chat = await files.loadChat(address);
    if (chat) keptFiles.tookOver(address.chatId, chat);
  }

  async function renew(repoPath: string, rows: ChatIndexRow[]): Promise<void> {
    const ids = new Map(rows.map(({ id }) => [id, newChatId(now())]));
    for (const [chatId, id] of ids) {
      const chat = await files.loadChat({ repoPath, chatId });
      if (!chat) continue;
      keptFiles.tookOver(id, chat);
      await files.replaceChat({ repoPath, chatId }, copyOf(chat, id, ids));
    }
  }

  return async function listOwnChats(repoPath: string): Promise<ChatIndexRow[]> {
    await renewals.get(repoPath);
    const rows = await files.listChats(repoPath);
    const copied = rows.filter((row) => isCopied(repoPath, row));
    if (copied.length === 0) return rows;
    const renewal = renewals.get(repoPath) ?? renew(repoPath, copied);
    renewals.set(repoPath, renewal);
    await renewal.finally(() => renewals.delete(repoPath));
    return files.listChats(repoPath);
  };
}

/** The copied chat under its new id. It has no threads, because they would go on in the original's folder. */
function copyOf(chat: ChatRecord, id: string, ids: Map<string, string>): ChatRecord {
  const idInCopy = (other: string) => ids.get(other) ?? other;
  const keptTalks = Object.entries(chat.keptTalks ?? {}).map(([other, talk]) => [idInCopy(other), talk]);
  return {
    ...chat,
    id,
    contextChatIds: chat.contextChatIds.map(idInCopy),
    ...(chat.keptTalks && { keptTalks: Object.fromEntries(keptTalks) }),
    ...NO_THREADS,
    handoverPending: chat.messages.length > 0,
  };
}
