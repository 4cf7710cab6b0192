/**
 * A project's index lets a list of hundreds of chats be drawn without opening one. It is only ever a summary of the
 * chat files: whenever it is read from disk it is brought in line with them, so losing it loses nothing.
 */

import { readdirSync, rm, type Stats, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { ChatIndexRow, ChatRecord } from "../../../common/contract/records/chat.ts";
import { fieldsOf, listOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import { hideStateFolder } from "../../base/files/hide-folder.ts";
import { codeOf } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";
import { isFolder, isTracked } from "../../projects/index.ts";
import { newChat, withDefaults, worktreeFields } from "../chat-record.ts";
import type { ChatPersistence, FileKind, Versions } from "./agent-chat-persistence.ts";
import type { ChatCopies } from "./backup-copies.ts";
import { isLinked, projectOf, stampOf, TEMPORARY_ENDING } from "./chat-file-write.ts";
import { summarise } from "./chat-index-row.ts";
import { JOURNAL_ENDING, journalOf } from "./chat-journal.ts";
import { CHAT_KIND, hasOtherWords } from "./chat-merge.ts";
import { chatFileName, INDEX_FILE, indexPath, isChatFile } from "./chat-paths.ts";
import type { ChatWriter } from "./chat-writer.ts";
import { whyNotRead } from "./disk-failures.ts";

/** No write takes this long, so a temporary file of that age is what a crash left. */
const ABANDONED_AFTER_MS = 10 * 60_000;

/**
 * How a sync program names another computer's version beside a chat, in whatever language: with a word for the conflict, a
 * date, a number, or the computer's name.
 */
const OTHER_VERSION =
  /^(chat-[0-9a-z]+-[0-9a-z]{5})(?:.*(?:conflict|\d{4}-\d\d-\d\d).*| \(?\d+\)?|-[\w-]+)\.json$/i;

/** How long until a chat that the system refused to read is tried again. */
const LOOK_AGAIN_AFTER_MS = 10_000;

/**
 * How many deleted chats an index remembers. If more are deleted before another computer sees the folder, it
 * offers to bring the first ones back.
 */
const MAX_DELETED = 500;

interface Index {
  chats: ChatIndexRow[];
  /** The ids of the chats that were deleted last. By these, other computers know that they aren't lost. */
  deleted: string[];
}

/**
 * Reads a project's rows. Before it opens a chat it yields that chat's file, so that the caller can load it
 * first and let other work go on.
 */
type Reading = Generator<string, ChatIndexRow[]>;

export interface ChatIndexOptions {
  queue: ChatPersistence;
  copies: Pick<ChatCopies, "followFolder" | "compareIn">;
  writer: ChatWriter;
  clock: Clock;
  /** Writes what the queue holds for a file, unless Git tracks that. */
  bringHome(file: string): Promise<void>;
  /** Called when an index that could not be read was made again from the project's chats. */
  onRebuilt(repoPath: string): void;
}

export function createChatIndex(options: ChatIndexOptions) {
  const { queue, copies, writer, clock, bringHome, onRebuilt } = options;
  const kind: FileKind<Index> = { revive: revivedIndex, merge };

  /** The indexes that were compared with their chats. One that has just come from the disk wasn't yet. */
  const checked = new WeakSet<Index>();
  /** The projects with a chat that the system refused to read, and when it is tried again. */
  const refusing = new Map<string, number>();

  /** The readings under way, by project. A second caller goes on with the one that the first has begun. */
  const readings = new Map<string, Reading>();
  /** The load that such a reading waits for, by project. */
  const loads = new Map<string, Promise<void>>();

  /**
   * A project's rows, the newest first. Without an index, a large project takes a second to read. So this
   * waits after each chat, for the turns that are streaming.
   */
  async function list(repoPath: string): Promise<ChatIndexRow[]> {
    for (;;) {
      while (loads.has(repoPath)) await loads.get(repoPath);
      const rows = readFurther(repoPath);
      if (typeof rows !== "string") return rows;
      const load = queue.load(rows, CHAT_KIND);
      loads.set(repoPath, load);
      await load.finally(() => loads.delete(repoPath));
    }
  }

  /**
   * Changes the rows at once, which holds up the main process while they are read. If the folder can't be
   * read now, nothing changes: the index is mended from the chats as soon as it can.
   */
  function change(
    repoPath: string,
    changed: (rows: ChatIndexRow[]) => ChatIndexRow[],
    deleted: string[] = [],
  ): void {
    if (!isFolder(repoPath)) return;
    let rows: ChatIndexRow[] | string;
    try {
      do rows = readFurther(repoPath);
      while (typeof rows === "string");
    } catch {
      return;
    }
    const next = changed(rows);
    if (next !== rows) save(repoPath, next, deleted);
  }

  /** Takes the project's reading a step further. Returns the rows, or the file of the next chat. */
  function readFurther(repoPath: string): ChatIndexRow[] | string {
    const reading = readings.get(repoPath) ?? read(repoPath);
    readings.delete(repoPath);
    const step = reading.next();
    if (!step.done) readings.set(repoPath, reading);
    return step.value;
  }

  function* read(repoPath: string): Reading {
    const file = indexPath(repoPath);
    const folder = dirname(file);
    // A folder that is away says nothing about its chats. What is known of them holds until it is back.
    if (!isFolder(repoPath)) return [];
    const index = queue.read(file, kind);
    const isDue = clock.steady() >= (refusing.get(repoPath) ?? Number.POSITIVE_INFINITY);
    if (index && checked.has(index) && !isDue) return index.chats;
    if (isLinked(folder)) return [];
    hideStateFolder(dirname(folder));

    const writtenAt = modifiedAt(file);
    const { rows, outdated } = yield* matchedWithFiles(folder, index?.chats ?? [], writtenAt);
    if (!isFolder(repoPath)) return [];
    const damaged = !index && writtenAt > 0;
    const unread = [...queue.unread].filter(([path]) => dirname(path) === folder && isChatFile(path));
    if (unread.some(([, code]) => code)) refusing.set(repoPath, clock.steady() + LOOK_AGAIN_AFTER_MS);
    else refusing.delete(repoPath);
    if (damaged && unread.length === 0) onRebuilt(repoPath);
    if (!index) return outdated || damaged ? save(repoPath, rows) : rows;
    const matched = outdated ? indexWith(rows, index.deleted) : index;
    checked.add(matched);
    if (outdated) {
      queue.hold(file, matched);
      void bringHome(file);
    }
    return matched.chats;
  }

  function put(repoPath: string, chat: ChatRecord): void {
    change(repoPath, (rows) => {
      const at = rows.findIndex((row) => row.id === chat.id);
      return at < 0 ? [...rows, summarise(chat)] : rows.with(at, summarise(chat));
    });
  }

  function remove(repoPath: string, chatId: string): void {
    change(repoPath, (rows) => rows.filter((row) => row.id !== chatId), [chatId]);
  }

  /** The chats that the user has deleted, at whichever computer. */
  function deletedIn(repoPath: string): string[] {
    return queue.read(indexPath(repoPath), kind)?.deleted ?? [];
  }

  function save(repoPath: string, rows: ChatIndexRow[], deleted: string[] = []): ChatIndexRow[] {
    const index = indexWith(rows, [...deletedIn(repoPath), ...deleted]);
    checked.add(index);
    queue.write(indexPath(repoPath), kind, index);
    return index.chats;
  }

  /** Opens only the chats that the index lacks, or that were written after it. */
  function* matchedWithFiles(folder: string, listed: ChatIndexRow[], indexWrittenAt: number) {
    const names = new Set(namesIn(folder));
    sweep(folder, names);
    const repoPath = projectOf(join(folder, INDEX_FILE));
    // A failure is ignored here: if the folder of copies can't be written, the next save reports it.
    const formerCopies = attempt(() => copies.followFolder(repoPath)) ?? [];
    const hasOtherCopy = copies.compareIn(repoPath);
    const versions = [
      ...otherVersionsIn(names).map(([name, chat]) => [join(folder, name), chat] as const),
      ...formerCopies.map((copy) => [copy, basename(copy)] as const),
    ];
    for (const [version, chat] of versions) {
      yield version;
      yield join(folder, chat);
      takeIn(version, join(folder, chat));
    }
    const unsaved = new Set(queue.unsaved().filter((file) => dirname(file) === folder));
    const rows = new Map(listed.map((row) => [join(folder, chatFileName(row.id)), row]));
    const files = new Set([
      ...[...names].filter((name) => name.endsWith(".json")).map((name) => join(folder, name)),
      ...rows.keys(),
      ...unsaved,
    ]);
    files.delete(join(folder, INDEX_FILE));

    let outdated = false;
    for (const file of files) {
      const facts = factsOf(file);
      const isListed = rows.has(file) && facts && facts.mtimeMs < indexWrittenAt;
      const isWhole = !unsaved.has(file) && !names.has(basename(journalOf(file)));
      if (isListed && isWhole && !hasOtherCopy(basename(file), facts)) continue;
      yield file;
      const row = rowFrom(file);
      // A chat that can't be read is still there, and keeps the row that it had.
      if (!row && queue.unread.has(file)) continue;
      if (row) rows.set(file, row);
      if (row || rows.delete(file)) outdated = true;
    }
    return { rows: [...rows.values()], outdated };
  }

  /** Where two versions of the index disagree about a chat, the chat decides. */
  function merge({ file, ours, theirs }: Versions<Index>): Index {
    if (!theirs) return { ...ours };
    const [ourRows, theirRows] = [rowsById(ours), rowsById(theirs)];
    const rows = [...new Map([...theirRows, ...ourRows])].flatMap(([id, row]) => {
      const isAgreed = isDeepStrictEqual(ourRows.get(id), theirRows.get(id));
      return isAgreed ? row : (rowFrom(join(dirname(file), chatFileName(id))) ?? []);
    });
    return indexWith(rows, [...theirs.deleted, ...ours.deleted]);
  }

  function rowFrom(file: string): ChatIndexRow | null {
    const chat = queue.read(file, CHAT_KIND);
    // A chat's file that somebody has copied under another name would be listed too, and open the original.
    return chat && basename(file) === chatFileName(chat.id) ? summarise(chat) : null;
  }

  /**
   * Gives a chat the words of another version of its file. In memory it has them at once; `settle` sees to
   * the disk.
   */
  function takeIn(version: string, own: string): void {
    const ours = queue.read(own, CHAT_KIND);
    const merged = withVersion(version, own);
    const hasMore = merged !== null && hasOtherWords(merged, ours);
    if (hasMore) queue.hold(own, merged);
    if (merged) void settle(version, own, hasMore);
  }

  function withVersion(version: string, own: string): ChatRecord | null {
    const [theirs, ours] = [queue.read(version, CHAT_KIND), queue.read(own, CHAT_KIND)];
    if (!theirs || !ours || theirs.id !== ours.id) return null;
    return CHAT_KIND.merge({ file: own, base: null, ours, theirs, isKept: false });
  }

  /** Once its words are on disk in the chat's own file, the other version goes. What Git tracks waits for the next change. */
  async function settle(version: string, own: string, hasMore: boolean): Promise<void> {
    const isInGit = (await isTracked(own)) || (await isTracked(version));
    const stamp = stampOf(version);
    const merged = withVersion(version, own);
    if (!merged) return;
    if (isInGit) {
      if (hasMore) await writer({ file: own, baseStamp: "", forCopy: merged });
      return;
    }
    queue.write(own, CHAT_KIND, merged);
    if ((await queue.flush([own])).length === 0) await queue.remove(version, stamp);
  }

  function sweep(folder: string, names: Set<string>): void {
    // Older versions of the app delete a chat without its journal.
    const isLeft = (name: string) =>
      name.endsWith(JOURNAL_ENDING) && !names.has(name.slice(0, -JOURNAL_ENDING.length));
    for (const name of [...names].filter((name) => name.endsWith(TEMPORARY_ENDING) || isLeft(name))) {
      const file = join(folder, name);
      if (clock.now() - modifiedAt(file) > ABANDONED_AFTER_MS) rm(file, () => {});
    }
  }

  return { list, put, remove, deletedIn };
}

function revivedIndex(stored: unknown): Index | null {
  const { chats, deleted } = fieldsOf(stored);
  if (!Array.isArray(chats)) return null;
  const blank = summarise(newChat({}, 0));
  const rows = recordsOf(chats).filter((row) => typeof row.id === "string");
  return {
    chats: rows.map((row) => ({ ...withDefaults(blank, row), ...worktreeFields(row) })),
    deleted: listOf(deleted).map(textOf),
  };
}

/** An index with the newest chats first. A deleted chat that is here again no longer counts as deleted. */
function indexWith(rows: ChatIndexRow[], deleted: string[]): Index {
  const here = new Set(rows.map(({ id }) => id));
  return {
    chats: rows.toSorted((one, other) => (other.updatedAt || 0) - (one.updatedAt || 0)),
    deleted: [...new Set(deleted)].filter((id) => !here.has(id)).slice(-MAX_DELETED),
  };
}

function rowsById({ chats }: Index): Map<string, ChatIndexRow> {
  return new Map(chats.map((row) => [row.id, row]));
}

/** Throws when the folder is there and can't be read. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (codeOf(error) === "ENOENT") return [];
    throw new Error(whyNotRead(folder, codeOf(error)));
  }
}

/** The files with another version of a chat that is there too, each with the name of the chat's own file. */
function otherVersionsIn(names: ReadonlySet<string>): [name: string, chat: string][] {
  return [...names].flatMap((name) => {
    const chat = `${OTHER_VERSION.exec(name)?.[1]}.json`;
    return names.has(chat) ? [[name, chat]] : [];
  });
}

const factsOf = (file: string): Stats | undefined => attempt(() => statSync(file));

/** 0 when there is no such file. */
const modifiedAt = (file: string) => factsOf(file)?.mtimeMs ?? 0;
