/**
 * The write queue between the chat store and the disk. It keeps the latest value of the files in use, so that every
 * reader sees a change at once, and holds each save for a while, so that the many of a busy turn become one write.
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
/** How long a long chat's changes may lie beside its file, where only this version of the app looks. */
const FOLD_HOLD_MS = 30_000;
/** Of chats. An index is small, and a window asks for those of all projects again and again, so it stays. */
const MAX_CACHED = 24;
/** A chat in memory has all its words there. One that nobody has used for so long is read again when it is needed. */
const RESTS_AFTER_MS = 60 * 60_000;
/** The wait before a failed save is tried again doubles from the first of these up to the second. */
const FIRST_RETRY_MS = 5000;
const LAST_RETRY_MS = 30_000;
/** How often one save merges a file that keeps changing, before it counts as failed. */
const MAX_MERGES = 5;

/** `copyFailure`: the app's own copy doesn't have it either. */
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
  /** The app's own copy of the file, unless that surely holds the same as the file with this stamp. Then empty. */
  otherCopyOf(file: string, stamp: string): string;
  /** The two were compared, or there is no copy. When `value` is not the very same as `found`, the file lacks something that it has. */
  onCompared(file: string, compared: { stamp: string; found: object; value: object }): void;
  /** Told when a file's saves begin to fail, and not again before one has worked. */
  onError(failure: SaveFailure): void;
  /** Told of such a file when a save has worked again. */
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
  /** What the app's own copy has, since the project doesn't take it. */
  copied?: object;
  /** When what lies beside the file is due to be put into it. */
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
  /** Until the caller has returned. It may take out by its place what it has just read, so the value must stay the same. */
  readonly #lookedAt = new Set<string>();
  /** The files that were there when they were last read, and of no use. Each has the system's reason, if it gave one. */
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

  /** Takes a value that has more than its file, and that the next change writes. */
  hold<Value extends object>(file: string, value: Value): void {
    const entry = this.#entries.get(file);
    if (entry) Object.assign(entry, { value, changes: null });
  }

  /** Writes a value that has more than its file. */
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
    // What others wrote before now is theirs to decide, and while a save is under way the stamp can't tell.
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
   * Writes these files now, and returns those that could not be written even at a second try with the whole value.
   * Saves that are made meanwhile don't hold it open.
   */
  async flush(files: string[]): Promise<SaveFailure[]> {
    const failures = await this.#hurry(files);
    return failures.length > 0 ? this.#hurry(failures.map(({ file }) => file)) : [];
  }

  /** Puts all that lies beside the files into them, for whoever reads them without the app. */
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

  /** Another copy of the app may share the project, and an agent may clean it out or have git set it back. */
  #catchUp(file: string): void {
    if (this.#lookedAt.has(file)) return;
    if (this.#lookedAt.size === 0) queueMicrotask(() => this.#lookedAt.clear());
    this.#lookedAt.add(file);
    const entry = this.#entries.get(file);
    if (!entry || entry.writing || stampOf(file) === entry.stamp) return;
    if (isUnsaved(entry) || this.#kept.has(file)) this.#merge(file, entry);
    else this.#entries.delete(file);
  }

  /** Returns false when our version was given up. */
  #merge(file: string, entry: Entry): boolean {
    // A project that is away has deleted nothing.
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

  /** Where a file changes again and again, neither it nor what was last read of it need have all that the copy has. */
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
    // A value that has more than its file is in the copy alone, which a fold would make alike to the file.
    const besides = [...this.#entries].filter(([, { foldAt, changes }]) => foldAt !== undefined && changes);
    const folding = besides.filter(([, { foldAt }]) => foldAt! <= now);
    if (due.length + folding.length === 0) {
      if (this.#isClosed) return;
      const times = [...waiting.map(({ save }) => save.dueAt), ...besides.map(([, { foldAt }]) => foldAt!)];
      const soonest = Math.min(...times);
      if (times.length > 0) this.#cancelWake = clock.after(soonest - now, () => this.#pump());
      return;
    }

    // An index takes the chats of its folder along and goes last. So on disk it never says more than they do, and
    // after a crash the chats that it lags behind are exactly those with a newer file.
    const indexes = due.filter(({ file }) => isIndex(file));
    const folders = new Set(indexes.map(({ file }) => dirname(file)));
    const chats = waiting.filter(
      ({ file, save }) => !isIndex(file) && (save.dueAt <= now || folders.has(dirname(file))),
    );

    const writes = [...chats, ...indexes].map(({ file, entry, save }) => this.#save(file, entry, save));
    // Whoever waits for a save needn't wait for these.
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
    // A long chat is not written whole again and again while its project is away.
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

  /** It changes nothing that is promised, so nobody hears of a failure. */
  async #fold(file: string, entry: Entry): Promise<void> {
    const { clock, writer } = this.#options;
    entry.writing = newSave(0);
    const result = await writer({ file, baseStamp: entry.stamp, changes: [], folds: true });
    entry.foldAt = undefined;
    if ("stamp" in result) this.#noteStamp(entry, result.stamp);
    // What somebody else has written is read before it is next needed.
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
      // Of one that has more than its file, the user would be told again.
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
