/**
 * Making, reading, changing, listing and deleting chats. Every change is made without an `await`, so none
 * needs a lock within this process. A record that is handed out is shared with the write queue: never edit
 * one.
 */
import { existsSync } from "node:fs";
import { rename } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import type { ChatAddress, ChatIndexRow, ChatRecord } from "../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import { withinDepth } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import type { Unlock } from "../../base/programs/process-lock.ts";
import { isFolder, isTracked, PROJECT_GONE } from "../../projects/index.ts";
import type { ChatAccess } from "../chat-access.ts";
import { CHAT_GONE } from "../chat-address.ts";
import { type NewChatRequest, newChat, revivedChat, worktreeFields } from "../chat-record.ts";
import { withoutTheirChoices } from "../from-elsewhere.ts";
import { applyChatMutation, type ChatMutation } from "./agent-chat-mutation.ts";
import { ChatPersistence, type SaveFailure } from "./agent-chat-persistence.ts";
import { createChatCopies } from "./backup-copies.ts";
import { CHAT_IS_BACK, isLinked, projectOf, type Refused, readStored, stampOf } from "./chat-file-write.ts";
import { createChatIndex } from "./chat-index.ts";
import { lockTurn } from "./chat-locks.ts";
import { CHAT_KIND, hasOtherWords } from "./chat-merge.ts";
import { changesDir, chatPath, chatsDir, INDEX_FILE, indexPath, sanitizeId } from "./chat-paths.ts";
import { cutsAfter, mayTakeOut } from "./chat-versions.ts";
import type { ChatWriter } from "./chat-writer.ts";
import { whyNotSaved } from "./disk-failures.ts";
import { createLostChats } from "./lost-chats.ts";

export interface ChatStoreOptions {
  clock: Clock;
  writer: ChatWriter;
  /** The id of the login that runs a CLI for a chat that is pinned to `accountId`, or to none. */
  loginFor(choiceId: string, accountId: string): string;
  /** With `isAnswered`, the user hears of the failure by the answer to their request. */
  onSaveError(failure: SaveFailure, facts: { isAnswered: boolean }): void;
  /** Called when a file that could not be saved is on disk after all. */
  onSaved(file: string): void;
  /** Called the first time that a save has worked but could not write the chat's second copy. */
  onNoCopy(file: string, why: Required<Refused>): void;
  onIndexRebuilt(repoPath: string): void;
  access: ChatAccess;
  /** The folder for a second copy of each chat. */
  copiesDir: string;
  /** Called when a project is about to get its first chat. */
  onFirstChat(repoPath: string): void;
}

/** Follows on "The latest chat changes could not be saved." */
const KEPT_MEANWHILE =
  "That project folder is gone. Tamsel keeps them until it is back, or you pick it again.";

export type ChatFiles = ReturnType<typeof createChatFiles>;

export function createChatFiles(options: ChatStoreOptions) {
  const { access, clock } = options;
  /** The files of the chats that wait in `flushOrRefuse`. */
  const answered = new Set<string>();
  const copies = createChatCopies(options.copiesDir);
  let hasToldOfCopies = false;
  const writer: ChatWriter = async (request) => {
    const { file } = request;
    const result = await options.writer({ ...request, copy: copies.copyOf(file) });
    if ("stamp" in result && result.copyFailure && !hasToldOfCopies) {
      hasToldOfCopies = true;
      options.onNoCopy(file, result.copyFailure);
    }
    return result;
  };
  const queue = new ChatPersistence({
    clock,
    writer,
    otherCopyOf: copies.otherCopyOf,
    onCompared(file, { stamp, found, value }) {
      if (value === found) return void writer({ file, baseStamp: stamp, renewsCopy: true });
      void bringHome(file);
    },
    onError: (failure) => options.onSaveError(failure, { isAnswered: answered.has(failure.file) }),
    onSaved: options.onSaved,
  });
  const index = createChatIndex({
    queue,
    copies,
    writer,
    clock,
    bringHome,
    onRebuilt: options.onIndexRebuilt,
  });
  const lost = createLostChats({ copies, queue, writer, deletedIn: index.deletedIn });
  /** The chats that this copy of the app has locked, by file. Each promise resolves when the lock is free. */
  const locks = new Map<string, Promise<void>>();

  /**
   * Writes a chat that has more than its file. One that Git tracks waits for its next change: after a
   * checkout, a changed file would keep the user from going back to the former branch.
   */
  async function bringHome(file: string): Promise<void> {
    if (!(await isTracked(file))) queue.bringHome(file);
  }

  function createChat(repoPath: string, request: NewChatRequest): ChatRecord {
    if (!existsSync(chatsDir(repoPath))) options.onFirstChat(repoPath);
    const chat = newChat(request, clock.now());
    access.keep({ repoPath, chatId: chat.id }, chat);
    queue.write(chatPath({ repoPath, chatId: chat.id }), CHAT_KIND, chat);
    index.put(repoPath, chat);
    return chat;
  }

  /** The chat, with what its agent really may do. Null when it is missing or can't be read. */
  function readChat(address: ChatAddress): ChatRecord | null {
    const chat = storedChat(address);
    return chat && access.allowed(address, chat);
  }

  function storedChat(address: ChatAddress): ChatRecord | null {
    if (!address.repoPath || isIndexName(address)) return null;
    const chat = queue.read(chatPath(address), CHAT_KIND);
    // The id "../x" finds the file of "x". Under that second name, the chat could run two turns at once.
    return chat?.id === address.chatId ? chat : null;
  }

  /** The same as `readChat`, but other work goes on while a long chat is read from disk. */
  async function loadChat(address: ChatAddress): Promise<ChatRecord | null> {
    if (address.repoPath && !isIndexName(address)) await queue.load(chatPath(address), CHAT_KIND);
    return readChat(address);
  }

  /** Why a chat could not be read, for the user. */
  function whyUnread({ repoPath, chatId }: ChatAddress): string {
    if (repoPath && !isFolder(repoPath)) return PROJECT_GONE;
    return lost.whyUnread(chatPath({ repoPath, chatId })) || CHAT_GONE.error;
  }

  /** Whether the chat exists. It isn't read, because this is asked every few seconds. */
  function hasChat(address: ChatAddress): boolean {
    const file = chatPath(address);
    return existsSync(file) || queue.unsaved().includes(file);
  }

  /**
   * Whether a chat is gone for good, without a copy. None is while the whole folder of chats is missing:
   * somebody may be moving that.
   */
  function isDeleted(address: ChatAddress): boolean {
    const file = chatPath(address);
    return !hasChat(address) && existsSync(dirname(file)) && !existsSync(copies.copyOf(file));
  }

  /** Lists are ordered by when a chat was last talked to, so the app's own bookkeeping is `quiet`. */
  function updateChat(address: ChatAddress, updates: Partial<ChatRecord>, { quiet = false } = {}) {
    const fields = { ...updates, id: address.chatId, ...(!quiet && { updatedAt: clock.now() }) };
    return changeChat(address, { fields });
  }

  function changeChat(address: ChatAddress, mutation: ChatMutation): ChatRecord | null {
    const chat = changeUnlisted(address, mutation);
    if (chat) index.put(address.repoPath, chat);
    return chat;
  }

  /** For what changes many times in a turn: the chat's row in the index follows with its next other change. */
  function changeUnlisted(address: ChatAddress, change: ChatMutation): ChatRecord | null {
    const chat = storedChat(address);
    if (!chat) return null;
    const { fields = {}, append = [] } = change;
    const setsAccess = "approvalLevel" in fields || "mode" in fields || "fullPermissions" in fields;
    const isWrittenIn = append.some(({ role }) => role === "user");
    // From now on the settings in the chat's file count, so those that a stranger may have made are replaced.
    const becomesKept = !access.isKept(address) && (setsAccess || isWrittenIn);
    const mutation = withinDepth({
      ...change,
      fields: { ...worktreeFields(chat), ...(becomesKept && withoutTheirChoices(chat)), ...fields },
    });
    let next = applyChatMutation(chat, mutation);
    const cuts = mayTakeOut(mutation) ? cutsAfter(chat, next) : chat.cuts;
    if (cuts !== chat.cuts) {
      mutation.fields = { ...mutation.fields, cuts };
      next = { ...next, cuts };
    }
    queue.change(chatPath(address), CHAT_KIND, next, mutation);
    if (setsAccess || becomesKept)
      access.keep(address, { ...access.allowed(address, chat), ...fields }, becomesKept);
    if (isWrittenIn) {
      access.noteWritten(address);
      access.saveAgain();
    }
    return access.allowed(address, next);
  }

  /**
   * Deletes a chat. If the disk refuses, the chat stays as it was, and the reason is returned. With `ifLost`,
   * only a chat that its project has lost is deleted, and one that is back stays.
   */
  async function deleteChat(address: ChatAddress, { ifLost = false } = {}): Promise<SaveFailure | null> {
    const { repoPath, chatId } = address;
    const file = chatPath(address);
    const onlyAs = ifLost ? stampOf(file) : undefined;
    if (ifLost && !(await lost.find(repoPath)).some(({ id }) => id === chatId))
      return { file, code: CHAT_IS_BACK, error: "The chat is back" };
    // A damaged chat can be deleted too, but never by an id that is another file's name.
    if (isIndexName(address) || (sanitizeId(chatId) !== chatId && !readChat(address))) return null;
    const failure = await queue.remove(file, onlyAs);
    if (failure) return failure;
    access.forget(address);
    index.remove(repoPath, chatId);
    return null;
  }

  /** Puts another record, of another id, in the chat's place. A chat whose successor can't be written stays. */
  async function replaceChat(address: ChatAddress, successor: ChatRecord): Promise<void> {
    const next = { ...address, chatId: successor.id };
    if (isLinked(chatsDir(address.repoPath))) return;
    access.handOn(address, next);
    queue.write(chatPath(next), CHAT_KIND, successor);
    index.put(address.repoPath, successor);
    if (await flushOrRefuse(next)) return discardChat(next);
    await rename(changesDir(address), changesDir(next)).catch(() => {});
    if (!(await deleteChat(address))) return;
    await rename(changesDir(next), changesDir(address)).catch(() => {});
    await deleteChat(next);
  }

  /** Takes back a new chat that could not be written. */
  function discardChat(address: ChatAddress): void {
    queue.drop(chatPath(address));
    copies.forgetChat(chatPath(address));
    index.remove(address.repoPath, address.chatId);
    access.forget(address);
  }

  /**
   * Locks the chat for this copy of the app, for a turn or a cut. It also stays in memory, so that no word of
   * a turn depends on its file staying where it is. Null while another copy of the app has it. Flush before
   * unlocking.
   */
  async function lockChat(address: ChatAddress): Promise<Unlock | null> {
    const file = chatPath(address);
    // Our own lock may still be closing after a cut, and must not be taken for that of another copy.
    while (locks.has(file)) await locks.get(file);
    const { promise, resolve } = Promise.withResolvers<void>();
    locks.set(file, promise);
    const unlock = await lockTurn(file);
    const letGo = unlock && (await queue.keep(file));
    function leave(): void {
      letGo?.();
      unlock?.();
      locks.delete(file);
      resolve();
    }
    if (unlock) return leave;
    leave();
    return null;
  }

  async function listChats(repoPath: string): Promise<ChatIndexRow[]> {
    const rows = await index.list(repoPath);
    return rows.map((row) => access.allowed({ repoPath, chatId: row.id }, row));
  }

  /** Makes the chat's second copy if it has none, and gives it the changes of the chat's turns. */
  async function renewCopy(address: ChatAddress): Promise<void> {
    await writer({ file: chatPath(address), baseStamp: "", renewsCopy: true });
  }

  /** Restores lost chats from their copies, with `note` at the end. Returns the ids of those restored. */
  async function bringBack(repoPath: string, chatIds: string[], note: ChatMessage): Promise<string[]> {
    const chats = (await lost.find(repoPath)).flatMap(({ id, copy }) =>
      copy && chatIds.includes(id) ? copy : [],
    );
    const outcomes = chats.map(async (chat) => {
      const address = { repoPath, chatId: chat.id };
      const broughtBack = { ...chat, messages: [...chat.messages, note] };
      queue.write(chatPath(address), CHAT_KIND, broughtBack);
      const failure = await flushOrRefuse(address);
      if (failure) {
        queue.drop(chatPath(address));
        return failure;
      }
      index.put(repoPath, broughtBack);
      await renewCopy(address);
      return null;
    });
    const failure = (await Promise.all(outcomes)).find((outcome) => outcome !== null);
    if (failure) throw new Error(whyNotSaved(failure));
    return chats.map(({ id }) => id);
  }

  /** Why words of the chat are still in memory alone, for the user. Empty when none are. */
  function whyUnsaved(address: ChatAddress): string {
    const failure = queue.failureOf(chatPath(address));
    if (!failure || !holdsUnsavedWords(failure.file)) return "";
    return holdsUnsavedWords(failure.file, placeOf(failure.file)) ? whyNotSaved(failure) : KEPT_MEANWHILE;
  }

  /** Waits until the chat is on disk as it is now, and returns why when it can't be. */
  async function flushChat(address: ChatAddress): Promise<SaveFailure | null> {
    const file = chatPath(address);
    const failures = await queue.flush([file, indexPath(address.repoPath)]);
    // An index that lags behind is mended from the chats the next time it is read.
    return failures.find((failure) => failure.file === file) ?? null;
  }

  /** Saves the chat without the index, which would take every other chat of the project along. */
  async function flushWords(address: ChatAddress): Promise<void> {
    await queue.flush([chatPath(address)]);
  }

  /** Saves for a caller that takes its change back when it fails, and says why itself. */
  async function flushOrRefuse(address: ChatAddress): Promise<SaveFailure | null> {
    const file = chatPath(address);
    answered.add(file);
    const [failure] = await queue.flush([file]);
    answered.delete(file);
    return failure ?? null;
  }

  /** Whether nothing of the project is left to write. Only then may its state folder be moved. */
  async function flushProject(repoPath: string): Promise<boolean> {
    // A read of the index is finished first: after the folder has moved, it would find the remaining chats gone.
    await index.list(repoPath);
    await queue.flush(unsavedIn(repoPath));
    return unsavedIn(repoPath).length === 0;
  }

  /** Gives up what is left to write of a project whose folder is no longer there. */
  function dropProject(repoPath: string): void {
    for (const file of unsavedIn(repoPath)) queue.drop(file);
  }

  /**
   * Gives up the unsaved chats of a project that the user has removed while its folder is away. If the folder
   * comes back one day, the copies have the last words.
   */
  function leaveToCopies(repoPath: string): void {
    for (const file of unsavedIn(repoPath))
      if (!holdsUnsavedWords(file, copies.copyOf(file))) queue.drop(file);
  }

  function unsavedIn(repoPath: string): string[] {
    return queue.unsaved().filter((file) => projectOf(file) === resolve(repoPath));
  }

  /** Waits until nothing at all is left to write, and returns the first chat whose words can't be. */
  async function flushWrites(): Promise<SaveFailure | null> {
    access.saveAgain();
    for (let files = queue.unsaved(); files.length > 0; files = queue.unsaved()) {
      const failures = await queue.flush(files);
      // The app isn't kept open for a read mark or an index, nor for words that the chat's copy has while its
      // project is away.
      const lost = failures.filter(({ file }) => holdsUnsavedWords(file, placeOf(file)));
      for (const failure of failures) if (!lost.includes(failure)) queue.drop(failure.file);
      if (lost[0]) return lost[0];
    }
    await queue.fold();
    return null;
  }

  /** The file that must have a chat's words before the app ends: the copy, while the project is away. */
  function placeOf(file: string): string {
    return existsSync(projectOf(file)) ? file : copies.copyOf(file);
  }

  function holdsUnsavedWords(file: string, place = file): boolean {
    if (basename(file) === INDEX_FILE) return false;
    const held = queue.read(file, CHAT_KIND);
    return held !== null && hasOtherWords(held, revivedChat(readStored(place).stored));
  }

  return {
    createChat,
    readChat,
    loadChat,
    whyUnread,
    whyUnsaved,
    hasChat,
    isDeleted,
    updateChat,
    changeChat,
    changeUnlisted,
    deleteChat,
    replaceChat,
    discardChat,
    listChats,
    isOwnChat: access.isOwn,
    homeOf: access.homeOf,
    moveAccess: access.move,
    lockChat,
    flushChat,
    flushWords,
    flushOrRefuse,
    flushProject,
    dropProject,
    leaveToCopies,
    flushWrites,
    /** For the quit, after the last save. */
    close: () => queue.close(),
    /** To be called before another program reads the chats' files: last words may still be in a journal. */
    foldChats: () => queue.fold(),
    renewCopy,
    lostChats: lost.find,
    bringBack,
    /** The user has deleted the whole project. */
    forgetCopies: copies.forgetProject,
  };
}

function isIndexName({ chatId }: ChatAddress): boolean {
  return sanitizeId(chatId).toLowerCase() === "index";
}
