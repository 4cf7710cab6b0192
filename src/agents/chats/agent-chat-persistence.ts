/**
 * The write queue between the chat store and the disk. It keeps the latest value of the files in use, so that every
 * reader sees a change at once, and holds each save for a while, so that the many of a busy turn become one write.
 *
 * Values are shared with their readers and never edited: a change makes a new one.
 */
import { basename, dirname } from "node:path";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import { readJsonFile } from "../../base/whole-file.ts";
import type { ChatRecord } from "../../contract/records/chat.ts";
import type { ChatMutation } from "./agent-chat-mutation.ts";
import { type ChatWriteRequest, isLinked, stampOf } from "./chat-file-write.ts";
import { INDEX_FILE } from "./chat-paths.ts";
import { type ChatWriter, WRITER_DIED } from "./chat-writer.ts";

const CHAT_HOLD_MS = 2000;
const INDEX_HOLD_MS = 10_000;
const MAX_CACHED = 24;

export interface SaveFailure {
  file: string;
  error: string;
  /** The system's name for it, such as "ENOSPC"; may be empty. */
  code: string;
}

export interface ChatPersistenceOptions {
  clock: Clock;
  writer: ChatWriter;
  /** Told when a file's saves begin to fail, and not again before one has worked. */
  onError(failure: SaveFailure): void;
}

interface Entry {
  /** Null stands for a deleted file. */
  value: object | null;
  /** The file's stamp when it was last read or written; empty when the disk doesn't have it. */
  stamp: string;
  waiting?: Save;
  writing?: Save;
  /** The last save failed, so the disk lacks changes that only `value` still has. */
  failed?: boolean;
}

interface Save {
  dueAt: number;
  /** What has changed since the file was written. Null when the whole value goes. */
  changes: ChatMutation[] | null;
  done: PromiseWithResolvers<SaveFailure | null>;
}

export class ChatPersistence {
  readonly #options: ChatPersistenceOptions;
  /** The least recently used first. */
  readonly #entries = new Map<string, Entry>();
  readonly #kept = new Set<string>();
  #writing = false;
  #cancelWake: CancelTimer | undefined;

  constructor(options: ChatPersistenceOptions) {
    this.#options = options;
  }

  /** A file's latest value. `revive` makes it of what the disk holds, and answers null for what it can't use. */
  read<Value extends object>(file: string, revive: (stored: unknown) => Value | null): Value | null {
    let entry = this.#entries.get(file);
    if (!entry || !this.#stillHolds(file, entry)) entry = load(file, revive);
    this.#entries.delete(file);
    if (!entry) return null;
    this.#entries.set(file, entry);
    this.#trim();
    return entry.value as Value | null;
  }

  /** Whether it is in memory. */
  has(file: string): boolean {
    return this.#entries.has(file);
  }

  /** `next` is what the mutation makes of the value that was just read. Only the mutation goes to the writer. */
  change(file: string, next: ChatRecord, mutation: ChatMutation): void {
    this.#queue(file, next, mutation);
  }

  /** Null deletes the file. */
  write(file: string, value: object | null): void {
    this.#queue(file, value, null);
  }

  /** Until the answered function is called, the value in memory holds, whatever becomes of the file. */
  keep(file: string): () => void {
    this.#kept.add(file);
    return () => this.#kept.delete(file);
  }

  /** The files whose latest value is not on disk. */
  unsaved(): string[] {
    return [...this.#entries].filter(([, entry]) => isUnsaved(entry)).map(([file]) => file);
  }

  /**
   * Writes these files now, and answers those that could not be written even at a second try with the whole value.
   * Saves that are made meanwhile don't hold it open.
   */
  async flush(files: string[]): Promise<SaveFailure[]> {
    const failures = await this.#hurry(files);
    return failures.length > 0 ? this.#hurry(failures.map(({ file }) => file)) : [];
  }

  /** Gives up what a file still has to save. */
  drop(file: string): void {
    this.#entries.get(file)?.waiting?.done.resolve(null);
    this.#entries.delete(file);
  }

  /** Another copy of the app may share the project, and an agent may clean it out or have git set it back. */
  #stillHolds(file: string, entry: Entry): boolean {
    if (isUnsaved(entry) || stampOf(file) === entry.stamp) return true;
    // Without a stamp its next save is a whole one.
    entry.stamp = "";
    return this.#kept.has(file);
  }

  #queue(file: string, value: object | null, mutation: ChatMutation | null): void {
    const entry = this.#entries.get(file) ?? { value, stamp: "" };
    const hold = isIndex(file) ? INDEX_HOLD_MS : CHAT_HOLD_MS;
    entry.value = value;
    // A save that joins another keeps its time, so a file that never rests is still written once per hold.
    entry.waiting ??= newSave(this.#options.clock.now() + hold, []);
    if (mutation) entry.waiting.changes?.push(mutation);
    else entry.waiting.changes = null;
    if (!value) entry.waiting.dueAt = 0;

    this.#entries.set(file, entry);
    // Not before the caller is done: a chat's new row must be in the index before that is written after the chat.
    queueMicrotask(() => this.#pump());
  }

  async #hurry(files: string[]): Promise<SaveFailure[]> {
    const saves = files.flatMap((file) => {
      const entry = this.#entries.get(file);
      if (!entry) return [];
      if (entry.failed && !entry.writing) entry.waiting ??= newSave(0, null);
      if (entry.waiting) entry.waiting.dueAt = 0;
      return (entry.waiting ?? entry.writing)?.done.promise ?? [];
    });
    this.#pump();
    return (await Promise.all(saves)).filter((failure) => failure !== null);
  }

  #pump(): void {
    if (this.#writing) return;
    this.#cancelWake?.();
    const { clock } = this.#options;
    const now = clock.now();
    const waiting = [...this.#entries].flatMap(([file, entry]) =>
      entry.waiting ? [{ file, entry, save: entry.waiting }] : [],
    );
    const due = waiting.filter(({ save }) => save.dueAt <= now);
    if (due.length === 0) {
      const soonest = Math.min(...waiting.map(({ save }) => save.dueAt));
      if (waiting.length > 0) this.#cancelWake = clock.after(soonest - now, () => this.#pump());
      return;
    }

    // An index takes the chats of its folder along and goes last. So on disk it never says more than they do, and
    // after a crash the chats that it lags behind are exactly those with a newer file.
    const indexes = due.filter(({ file }) => isIndex(file));
    const folders = new Set(indexes.map(({ file }) => dirname(file)));
    const chats = waiting.filter(
      ({ file, save }) => !isIndex(file) && (save.dueAt <= now || folders.has(dirname(file))),
    );

    this.#writing = true;
    const writes = [...chats, ...indexes].map(({ file, entry, save }) => this.#save(file, entry, save));
    void Promise.all(writes).then(() => {
      this.#writing = false;
      this.#trim();
      this.#pump();
    });
  }

  async #save(file: string, entry: Entry, save: Save): Promise<void> {
    const request: ChatWriteRequest =
      save.changes && entry.stamp && !entry.failed
        ? { file, changes: save.changes, baseStamp: entry.stamp }
        : { file, data: entry.value };
    entry.waiting = undefined;
    entry.writing = save;
    const result = await this.#options.writer(request);
    entry.writing = undefined;

    if ("stamp" in result) {
      entry.stamp = result.stamp;
      entry.failed = false;
      return save.done.resolve(null);
    }
    if (!entry.failed) {
      entry.failed = true;
      if (result.code === WRITER_DIED) entry.waiting ??= newSave(0, null);
      this.#options.onError(result);
    }
    save.done.resolve(result);
  }

  #trim(): void {
    let surplus = this.#entries.size - MAX_CACHED;
    for (const [file, entry] of this.#entries) {
      if (surplus <= 0) return;
      if (isUnsaved(entry) || this.#kept.has(file)) continue;
      this.#entries.delete(file);
      surplus--;
    }
  }
}

function load(file: string, revive: (stored: unknown) => object | null): Entry | undefined {
  // Taken first: should the file change while it is read, the next look notices.
  const stamp = stampOf(file);
  if (!stamp || isLinked(dirname(file))) return undefined;
  const stored = readJsonFile(file);
  const value = stored.state === "read" ? revive(stored.value) : null;
  return value ? { value, stamp } : undefined;
}

function newSave(dueAt: number, changes: Save["changes"]): Save {
  return { dueAt, changes, done: Promise.withResolvers() };
}

function isUnsaved(entry: Entry): boolean {
  return Boolean(entry.waiting || entry.writing || entry.failed);
}

function isIndex(file: string): boolean {
  return basename(file) === INDEX_FILE;
}
