/**
 * A pasted text or picture exists nowhere else. So it is kept for as long as a chat that it was sent in, or a
 * copy or fork of that chat, and a month longer. Each has a folder of its own, in which empty marker files
 * name those chats.
 */
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import type { Attachment } from "../../common/contract/records/chat-message.ts";
import { FILES_FOLDER, keptFilesIn, PASTES_FOLDER } from "../../common/rules/composer/attachment-kinds.ts";
import type { Clock } from "../base/clock.ts";
import { entriesIn } from "../base/files/folder-entries.ts";
import { attempt } from "../base/thrown.ts";
import { sanitizeId } from "./disk/chat-paths.ts";

const CHAT_PREFIX = "of-";
/**
 * Marks a chat that no longer needs the file. It is kept for a while, because a copy of the project that the
 * app hasn't listed yet may have the same chat.
 */
const FORMER_PREFIX = "was-of-";
/** Marks a folder whose file was never sent. */
const UNSENT = "unsent";
const UNSENT_MS = 24 * 60 * 60 * 1000;
const FORMER_MS = 30 * UNSENT_MS;

type Words = Pick<ChatRecord, "messages" | "rewound" | "keptTalks">;

export type KeptFiles = ReturnType<typeof createKeptFiles>;

export function createKeptFiles(dataDir: string, clock: Clock) {
  const tops = [PASTES_FOLDER, FILES_FOLDER].map((name) => join(dataDir, name));
  /** A file manager may have left a file of its own beside them. */
  const folders = () =>
    tops.flatMap((top) =>
      entriesIn(top).flatMap((entry) => (entry.isDirectory() ? join(top, entry.name) : [])),
    );
  /**
   * The names of all marks of former chats. They are read once, since every chat of a list is looked up here.
   * Marks made later count from the next start on.
   */
  let formerChats: Set<string> | undefined;

  /** The folder of a file that is ours; empty for any other, whatever a chat's file names. */
  function folderOf({ path }: Attachment): string {
    const folder = dirname(path);
    return tops.includes(dirname(folder)) && existsSync(folder) ? folder : "";
  }

  async function newPath(top: string, name: string): Promise<string> {
    const folder = join(dataDir, top, randomUUID());
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(join(folder, UNSENT), "", { mode: 0o600 });
    return join(folder, name);
  }

  const foldersIn = (messages: ChatRecord["messages"]) =>
    messages
      .flatMap((row) => (row.role === "user" && row.attachments) || [])
      .map(folderOf)
      .filter(Boolean);

  /**
   * The folders of all pasted files that a chat needs. Messages that an edit took out are still in the chat's
   * file, and the talks that a fork keeps name their files in the text.
   */
  function foldersOf({ messages, rewound = [], keptTalks = {} }: Words): string[] {
    const inTalks = keptFilesIn(JSON.stringify(keptTalks)).flatMap((name) =>
      tops.map((top) => join(top, name)),
    );
    const all = [...messages, ...rewound.flatMap((rewind) => rewind.messages)];
    return [...foldersIn(all), ...inTalks.filter((folder) => existsSync(folder))];
  }

  function hold(chatId: string, folders: readonly string[]): void {
    for (const folder of folders) {
      writeFileSync(join(folder, CHAT_PREFIX + sanitizeId(chatId)), "", { mode: 0o600 });
      rmSync(join(folder, FORMER_PREFIX + sanitizeId(chatId)), { force: true });
      rmSync(join(folder, UNSENT), { force: true });
    }
  }

  function letGo(chatId: string, folders: readonly string[]): void {
    for (const folder of new Set(folders)) {
      const note = join(folder, CHAT_PREFIX + sanitizeId(chatId));
      if (!existsSync(note)) continue;
      const now = new Date(clock.now());
      utimesSync(note, now, now);
      renameSync(note, join(folder, FORMER_PREFIX + sanitizeId(chatId)));
    }
  }

  const isOlder = (note: string, ms: number) => clock.now() - statSync(note).mtimeMs > ms;

  function isOver(folder: string): boolean {
    const names = readdirSync(folder);
    if (names.includes(UNSENT)) return isOlder(join(folder, UNSENT), UNSENT_MS);
    if (names.some((name) => name.startsWith(CHAT_PREFIX))) return false;
    const former = names.filter((name) => name.startsWith(FORMER_PREFIX));
    return former.length > 0 && former.every((name) => isOlder(join(folder, name), FORMER_MS));
  }

  return {
    newPath,
    sent: (chatId: string, attachments: readonly Attachment[]) =>
      hold(chatId, attachments.map(folderOf).filter(Boolean)),

    /**
     * Marks the files of words that a chat has taken over from another one, which may be deleted first. A
     * failure is ignored: on a full disk, chats must still be listed.
     */
    tookOver: (chatId: string, words: Words) => void attempt(() => hold(chatId, foldersOf(words))),

    /** Whether a chat with this id has marked files as unneeded, which it may need after all. */
    mayLack(chatId: string): boolean {
      formerChats ??= new Set(
        folders().flatMap((folder) => readdirSync(folder).filter((name) => name.startsWith(FORMER_PREFIX))),
      );
      return formerChats.has(FORMER_PREFIX + sanitizeId(chatId));
    },

    /** `chat` is null when it could not be read. */
    deleted(chatId: string, chat: Words | null): void {
      const marked = folders().filter((folder) => existsSync(join(folder, CHAT_PREFIX + sanitizeId(chatId))));
      letGo(chatId, [...foldersIn(chat?.messages ?? []), ...marked]);
    },

    cut(chatId: string, dropped: ChatRecord["messages"], left: Words): void {
      const kept = new Set(foldersOf(left));
      letGo(
        chatId,
        foldersIn(dropped).filter((folder) => !kept.has(folder)),
      );
    },

    /** `used` are the names of the folders whose files still wait in a message box or a queue. */
    sweep(used: readonly string[]): void {
      for (const folder of folders())
        if (!used.includes(basename(folder)) && isOver(folder))
          rmSync(folder, { recursive: true, force: true });
    },
  };
}
