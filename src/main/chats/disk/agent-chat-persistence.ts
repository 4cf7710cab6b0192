/**
 * The write queue between the chat store and the disk. It keeps the latest value of the files in use, so that
 * every reader sees a change at once. Each save is held for a while, so that the many changes of a busy turn
 * become one write.
 *
 * A save replaces only the file that was read. When somebody else has written it since, their version is read and
 * merged first. Values are shared with their readers and never edited: a change makes a new one.
 */
import { existsSync } from "node:fs";
import { basename, dirname } from "node:path";
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import type { ChatMutation } from "./agent-chat-mutation.ts";
import {
  FILE_CHANGED,
  isFolded,
  projectOf,
  type Refused,
  readStored,
  readStoredChat,
  type StoredFile,
  stampOf,
} from "./chat-file-write.ts";
import { INDEX_FILE } from "./chat-paths.ts";
import { type ChatWriter, WRITER_DIED } from "./chat-writer.ts";

const CHAT_HOLD_MS = 2000;
const INDEX_HOLD_MS = 10_000;
/** How long a long chat's changes may stay in its journal, which older versions of the app don't read. */
const FOLD_HOLD_MS = 30_000;
/** How many chats stay in memory. Indexes always do: they are small, and windows keep asking for them. */
const MAX_CACHED = 24;
/** After so long without use, a chat leaves memory, where it takes room for all its words. */
const RESTS_AFTER_MS = 60 * 60_000;
/** The wait before a failed save is tried again doubles from the first of these up to the second. */
const FIRST_RETRY_MS = 5000;
const LAST_RETRY_MS = 30_000;
/** How often one save merges a file that keeps changing, before it counts as failed. */
const MAX_MERGES = 5;

/** With `copyFailure`, the app's own copy of the chat could not be written either. */
export type SaveFailure = { file: string; copyFailure?: Required<Refused> | undefined } & Refused;

/** What the queue has to know about a chat, or about an index. */
export interface FileKind<Value extends object> {
  /** Makes the value of what the disk holds. Null for what it can't use. */
  revive(stored: unknown): Value | null;
  /** Merges our version with somebody else's. Null discards ours. */
  merge(versions: Versions<Value>): Value | null;
}

export interface Versions<Value> {
  file: string;
  /** What the disk held when we last read or wrote it. */
  base: Value | null;
  ours: Value;
  /** What it holds now. Null when the file is gone. */
  theirs: Value | null;
  isKept: boolean;
}

export interface ChatPersistenceOptions {
  clock: Clock;
  writer: ChatWriter;
  /** The path of the chat's copy if it is missing, or may differ from the file with this stamp. Else "". */
  otherCopyOf(file: string, stamp: string): string;
  /**
   * Called when a file was compared with its copy, or has none. `found` is what the file holds. If `value` is
   * another object, it also has words from the copy, which the file lacks.
   */
  onCompared(file: string, compared: { stamp: string; found: object; value: object }): void;
  /** Called when a file's saves begin to fail, and not again before one has worked. */
  onError(failure: SaveFailure): void;
  /** Called when a save of such a file has worked again. */
  onSaved(file: string): void;
}

interface Entry {
  kind: FileKind<object>;
  value: object;
  /** What the file held when it was last read or written, and its stamp then; empty when there was none. */
  base: object | null;
  stamp: string;
  usedAt: number;
  /** The file with that stamp could not be read. */
  isDamaged?: boolean;
  /** The mutations that turn the file into `value`. Null when the whole value has to be written. */
  changes: ChatMutation[] | null;
  waiting?: Save;
  writing?: Save;
  /** The value that the chat's copy was given, because the project's folder has refused it. */
  copied?: object;
  /** When the chat's journal is due to be put into its file. */
  foldAt?: number;
  /** The last save failed, so the disk lacks changes that only `value` still has. */
  retry?: { at: number; waitMs: number; failure: SaveFailure };
}

interface Save {
  dueAt: number;
  done: PromiseWithResolvers<SaveFailure | null>;
}

export class ChatPersistence {
  readonly #options: ChatPersistenceOptions;
  /** The least recently used first. */
  readonly #entries = new Map<string, Entry>();
  readonly #kept = new Set<string>();
  /**
   * The files that were compared with the disk since the running caller began. Until it returns, their values
   * stay the same: it may take out a message by the index at which it has just found it.
   */
  readonly #lookedAt = new Set<string>();
  /**
   * The files that were there, but could not be used, when they were last read. Each has the system's error
   * code, if there was one.
   */
  readonly unread = new Map<string, string>();
  /** The writes under way. */
  #round: Promise<void> | undefined;
  #cancelWake: CancelTimer | undefined;
  #cancelRetries: CancelTimer | undefined;
  #isClosed = false;

  constructor(options: ChatPersistenceOptions) {
    this.#options = options;
  }

  /** A file's latest value. */
  read<Value extends object>(file: string, kind: FileKind<Value>): Value | null {
    this.#catchUp(file);
    const entry = this.#entries.get(file) ?? this.#readAnew(file, kind);
    if (!entry) return null;
    entry.usedAt = this.#options.clock.steady();
    this.#entries.delete(file);
    this.#entries.set(file, entry);
    if (this.#entries.size > MAX_CACHED) this.#trim();
    return entry.value as Value;
  }

  /** Brings a chat into memory, as `read` does, but lets others go on while a long one is parsed. */
  async load(file: string, kind: FileKind<ChatRecord>): Promise<void> {
    this.#catchUp(file);
    if (this.#entries.has(file)) return;
    const found = await readStoredChat(file);
    const copy = this.#options.otherCopyOf(file, found.stamp);
    const own = copy ? await readStoredChat(copy) : undefined;
    if (!this.#entries.has(file)) this.#hold(file, kind, found, own);
  }

  #readAnew(file: string, kind: FileKind<object>): Entry | undefined {
    const found = readStored(file);
    const copy = this.#options.otherCopyOf(file, found.stamp);
    return this.#hold(file, kind, found, copy ? readStored(copy) : undefined);
  }

  /** `next` is what the mutation makes of the value that was just read. Only the mutation goes to the writer. */
  change(file: string, kind: FileKind<ChatRecord>, next: ChatRecord, mutation: ChatMutation): void {
    this.#queue(file, kind, next).changes?.push(mutation);
  }

  write<Value extends object>(file: string, kind: FileKind<Value>, value: Value): void {
    this.#queue(file, kind, value).changes = null;
  }

  /** Gives a file a value that has more than the disk. It is written with the next change. */
  hold<Value extends object>(file: string, value: Value): void {
    const entry = this.#entries.get(file);
    if (entry) Object.assign(entry, { value, changes: null });
  }

  /** Writes a value that has more than its file now, without waiting for a change. */
  bringHome(file: string): void {
    const entry = this.#entries.get(file);
    if (entry?.changes === null && !isUnsaved(entry)) this.#queue(file, entry.kind, entry.value);
  }

  /** Deletes the file. When the disk refuses that, nothing has changed, and the reason comes back. */
  async remove(file: string, onlyAs?: string): Promise<SaveFailure | null> {
    while (this.#round) await this.#round;
    const removal = this.#options.writer({ file, baseStamp: "", data: null, onlyAs });
    this.#round = removal.then((result) => {
      if ("stamp" in result) this.drop(file);
      this.#endRound();
    });
    const result = await removal;
    return "error" in result ? result : null;
  }

  /** Until the returned function is called, the value stays in memory, whatever becomes of the file. */
  async keep(file: string): Promise<() => void> {
    // What others did to the file before now still counts, even a deletion, so it is taken in first. During a
    // save the stamp can't tell whether there was anything.
    const writing = () => this.#entries.get(file)?.writing;
    while (writing()) await writing()?.done.promise;
    this.#catchUp(file);
    this.#kept.add(file);
    return () => this.#kept.delete(file);
  }

  /** Why the last save of a file has failed. */
  failureOf(file: string): SaveFailure | undefined {
    return this.#entries.get(file)?.retry?.failure;
  }

  /** The files whose latest value is not on disk. */
  unsaved(): string[] {
    return [...this.#entries].filter(([, entry]) => isUnsaved(entry)).map(([file]) => file);
  }

  /**
   * Writes these files now, and returns those that could not be written even at a second try with the whole
   * value. It doesn't wait for saves that are asked for in the meantime.
   */
  async flush(files: string[]): Promise<SaveFailure[]> {
    const failures = await this.#hurry(files);
    return failures.length > 0 ? this.#hurry(failures.map(({ file }) => file)) : [];
  }

  /** Puts all journals into their files, for programs that read the chats without the app. */
  async fold(): Promise<void> {
    const isAsked = () => [...this.#entries.values()].some(({ foldAt }) => foldAt === 0);
    for (const entry of this.#entries.values()) if (entry.foldAt && entry.changes) entry.foldAt = 0;
    this.#pump();
    while (this.#round && isAsked()) await this.#round;
  }

  /** From now on nothing is held for a later save, which would keep the process alive. A flush still writes. */
  close(): void {
    this.#isClosed = true;
    this.#cancelWake?.();
  }

  /** Gives up what a file still has to save. */
  drop(file: string): void {
    this.#entries.get(file)?.waiting?.done.resolve(null);
    this.#entries.delete(file);
  }

  #hold(
    file: string,
    kind: FileKind<object>,
    { stamp, stored, code = "" }: StoredFile,
    copy?: StoredFile,
  ): Entry | undefined {
    const theirs = kind.revive(stored);
    if (theirs || !stamp) this.unread.delete(file);
    else this.unread.set(file, code);
    if (!theirs) return undefined;
    const ours = copy && kind.revive(copy.stored);
    const merged = ours && kind.merge({ file, base: ours, ours, theirs, isKept: false });
    const value = merged ?? theirs;
    const changes = value === theirs ? [] : null;
    const entry: Entry = { kind, value, base: theirs, stamp, changes, usedAt: this.#options.clock.steady() };
    this.#noteStamp(entry, stamp);
    this.#entries.set(file, entry);
    if (ours || copy?.stamp === "") this.#options.onCompared(file, { stamp, found: theirs, value });
    if (entry.foldAt) queueMicrotask(() => this.#pump());
    return entry;
  }

  /**
   * Takes in what others have done to the file. Another copy of the app may share the project, and an agent
   * may clean it out or have git set it back.
   */
  #catchUp(file: string): void {
    if (this.#lookedAt.has(file)) return;
    if (this.#lookedAt.size === 0) queueMicrotask(() => this.#lookedAt.clear());
    this.#lookedAt.add(file);
    const entry = this.#entries.get(file);
    if (!entry || entry.writing || stampOf(file) === entry.stamp) return;
    if (isUnsaved(entry) || this.#kept.has(file)) this.#merge(file, entry);
    else this.#entries.delete(file);
  }

  /** Merges our value with what the file holds now. Returns false when ours was given up. */
  #merge(file: string, entry: Entry): boolean {
    // The whole project is away, such as an unplugged disk. That deletes no chat.
    if (!existsSync(projectOf(file))) return true;
    const { kind, base, value: ours } = entry;
    const { stamp, stored } = readStored(file);
    const theirs = kind.revive(stored);
    const isDamaged = stamp !== "" && !theirs;
    const isKept = this.#kept.has(file);
    const merged = isDamaged ? ours : kind.merge({ file, base, ours, theirs, isKept });
    const value = merged && this.#withCopy(file, stamp, kind, merged);
    if (value)
      Object.assign(entry, { value, base: isDamaged ? base : theirs, stamp, isDamaged, changes: null });
    else this.drop(file);
    return value !== null;
  }

  /**
   * Adds what only the chat's copy has. When others keep writing the file, words may be missing both there
   * and in the value that was last read.
   */
  #withCopy(file: string, stamp: string, kind: FileKind<object>, value: object): object {
    const copy = this.#options.otherCopyOf(file, stamp);
    const theirs = copy && kind.revive(readStored(copy).stored);
    return theirs ? (kind.merge({ file, base: null, ours: value, theirs, isKept: true }) ?? value) : value;
  }

  #queue(file: string, kind: FileKind<object>, value: object): Entry {
    const now = this.#options.clock.steady();
    const entry = this.#entries.get(file) ?? {
      kind,
      value,
      base: null,
      stamp: "",
      changes: null,
      usedAt: now,
    };
    const hold = isIndex(file) ? INDEX_HOLD_MS : CHAT_HOLD_MS;
    entry.value = value;
    // A change does not restart the timer of a pending save, so a file that changes all the time is still written.
    entry.waiting ??= newSave(now + hold);
    this.#entries.set(file, entry);
    this.unread.delete(file);
    // The write starts only after the caller has returned, because the caller still has to add the chat's row to the
    // index.
    queueMicrotask(() => this.#pump());
    return entry;
  }

  async #hurry(files: string[]): Promise<SaveFailure[]> {
    const saves = files.flatMap((file) => {
      const entry = this.#entries.get(file);
      if (!entry) return [];
      if (entry.retry && !entry.writing) entry.waiting ??= newSave(0);
      if (entry.waiting) entry.waiting.dueAt = 0;
      return (entry.waiting ?? entry.writing)?.done.promise ?? [];
    });
    this.#pump();
    return (await Promise.all(saves)).filter((failure) => failure !== null);
  }

  #pump(): void {
    if (this.#round) return;
    this.#cancelWake?.();
    const { clock } = this.#options;
    const now = clock.steady();
    const waiting = [...this.#entries].flatMap(([file, entry]) =>
      entry.waiting ? [{ file, entry, save: entry.waiting }] : [],
    );
    const due = waiting.filter(({ save }) => save.dueAt <= now);
    // A value that has more than its file (`changes` is null) isn't folded. Its other words are in the copy
    // alone, and a fold would replace the copy by the file.
    const besides = [...this.#entries].filter(([, { foldAt, changes }]) => foldAt !== undefined && changes);
    const folding = besides.filter(([, { foldAt }]) => foldAt! <= now);
    if (due.length + folding.length === 0) {
      if (this.#isClosed) return;
      const times = [...waiting.map(({ save }) => save.dueAt), ...besides.map(([, { foldAt }]) => foldAt!)];
      const soonest = Math.min(...times);
      if (times.length > 0) this.#cancelWake = clock.after(soonest - now, () => this.#pump());
      return;
    }

    // Before an index, all waiting chats of its folder are written. So on disk it never says more than they
    // do, and after a crash the chats that it lags behind are exactly those with a newer file.
    const indexes = due.filter(({ file }) => isIndex(file));
    const folders = new Set(indexes.map(({ file }) => dirname(file)));
    const chats = waiting.filter(
      ({ file, save }) => !isIndex(file) && (save.dueAt <= now || folders.has(dirname(file))),
    );

    const writes = [...chats, ...indexes].map(({ file, entry, save }) => this.#save(file, entry, save));
    // Saves go first, so that those who wait for one needn't wait for a fold.
    const folds = folding
      .filter(([, entry]) => !entry.writing)
      .map(([file, entry]) => this.#fold(file, entry));
    this.#round = Promise.all([...writes, ...folds]).then(() => this.#endRound());
  }

  #endRound(): void {
    this.#round = undefined;
    this.#trim();
    this.#pump();
  }

  async #save(file: string, entry: Entry, save: Save): Promise<void> {
    entry.waiting = undefined;
    entry.writing = save;
    let failure = await this.#send(file, entry);
    for (let merges = 0; failure?.code === FILE_CHANGED && merges < MAX_MERGES; merges++)
      failure = this.#merge(file, entry) ? await this.#send(file, entry) : null;
    entry.writing = undefined;

    const hadFailed = entry.retry !== undefined;
    if (failure) this.#noteFailure(entry, failure);
    else entry.retry = undefined;
    save.done.resolve(failure);
    if (hadFailed && !failure) this.#options.onSaved(file);
  }

  async #send(file: string, entry: Entry): Promise<SaveFailure | null> {
    const { value, changes, stamp: baseStamp, retry } = entry;
    // While the project is away, its chat isn't written to the copy again: that has this value already.
    if (retry && entry.copied === value && !existsSync(projectOf(file))) return retry.failure;
    // An index is made again from the chats, so a damaged one is not worth keeping.
    const setsAside = entry.isDamaged && !isIndex(file);
    entry.changes = [];
    const result = await this.#options.writer(
      changes && baseStamp ? { file, baseStamp, changes } : { file, baseStamp, data: value, setsAside },
    );
    if ("error" in result) {
      if (changes === null && !result.copyFailure) entry.copied = value;
      entry.changes = null;
      return result;
    }
    Object.assign(entry, { base: value, isDamaged: false });
    this.#noteStamp(entry, result.stamp);
    return null;
  }

  /** Puts a chat's journal into its file. A failure isn't reported, because no word depends on it. */
  async #fold(file: string, entry: Entry): Promise<void> {
    const { clock, writer } = this.#options;
    entry.writing = newSave(0);
    const result = await writer({ file, baseStamp: entry.stamp, changes: [], folds: true });
    entry.foldAt = undefined;
    if ("stamp" in result) this.#noteStamp(entry, result.stamp);
    // Tried again later, unless somebody else has written the file. Then the next read takes that in.
    else if (result.code !== FILE_CHANGED) entry.foldAt = clock.steady() + FOLD_HOLD_MS;
    entry.writing.done.resolve(null);
    entry.writing = undefined;
  }

  #noteStamp(entry: Entry, stamp: string): void {
    entry.stamp = stamp;
    entry.foldAt = isFolded(stamp)
      ? undefined
      : (entry.foldAt ?? this.#options.clock.steady() + FOLD_HOLD_MS);
  }

  #noteFailure(entry: Entry, failure: SaveFailure): void {
    const { clock, onError } = this.#options;
    const earlier = entry.retry;
    const waitMs = earlier ? Math.min(earlier.waitMs * 2, LAST_RETRY_MS) : FIRST_RETRY_MS;
    entry.retry = { at: clock.steady() + waitMs, waitMs, failure };
    // A repeating timer, because that kind doesn't keep the process alive for a disk that stays full.
    this.#cancelRetries ??= clock.every(FIRST_RETRY_MS, () => this.#retryFailed());
    if (earlier) return;
    if (failure.code === WRITER_DIED) entry.waiting ??= newSave(0);
    onError(failure);
  }

  #retryFailed(): void {
    const now = this.#options.clock.steady();
    const failed = [...this.#entries].flatMap(([file, { retry }]) => (retry ? [{ file, ...retry }] : []));
    void this.#hurry(failed.filter(({ at }) => at <= now).map(({ file }) => file));
    if (failed.length > 0) return;
    this.#cancelRetries?.();
    this.#cancelRetries = undefined;
  }

  #trim(): void {
    const chats = [...this.#entries].filter(([file]) => !isIndex(file));
    const restedSince = this.#options.clock.steady() - RESTS_AFTER_MS;
    let surplus = chats.length - MAX_CACHED;
    for (const [file, entry] of chats) {
      // A value that has more than its file (`changes` is null) stays, or the next read would have to merge
      // it with the copy again.
      const rests = entry.usedAt < restedSince && entry.changes;
      if (surplus <= 0 && !rests) continue;
      if (isUnsaved(entry) || entry.foldAt !== undefined || this.#kept.has(file)) continue;
      this.#entries.delete(file);
      surplus--;
    }
  }
}

function newSave(dueAt: number): Save {
  return { dueAt, done: Promise.withResolvers() };
}

function isUnsaved(entry: Entry): boolean {
  return Boolean(entry.waiting || entry.writing || entry.retry);
}

function isIndex(file: string): boolean {
  return basename(file) === INDEX_FILE;
}
