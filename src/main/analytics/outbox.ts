/** Product events on their way to the cloud. They outlive a restart, and however long the cloud is away they stay few. */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { eventRule, isProductEvent } from "../../common/rules/analytics/events.ts";
import { cleanProperties } from "../../common/rules/analytics/values.ts";
import { fieldsOf, numberOf, parseJson, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import type { EventOptions } from "../base/analytics.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import { writeWholeAside } from "../base/files/whole-file.ts";

const MOST_EVENTS = 2000;
const MOST_IN_BATCH = 50;
const WRITE_MS = 25;
const SEND_MS = 5000;
const LONGEST_PAUSE_MS = 300_000;
/** After so many refusals of a batch by a cloud that was reached, its events are sent one by one. */
const REFUSALS_BEFORE_SINGLES = 3;

export interface QueuedEvent {
  type: string;
  props: Record<string, unknown>;
  time: number;
  insertId: string;
  sessionId: number;
  deviceId: string;
  /** The account's `sub`, or empty. It stays on this computer. */
  owner: string;
}

/** "refused": the cloud was reached, and will not take this. "later": it was not, or has no time. */
export type Delivery = "taken" | "refused" | "later";

export interface OutboxParts {
  file: string;
  clock: Clock;
  /** What every event starts from. */
  context(): { deviceId: string; owner: string; sessionId: number; properties: Record<string, unknown> };
  /** Whether that account's events may be sent now. */
  isEligible(owner: string): boolean;
  send(events: Omit<QueuedEvent, "owner">[], owner: string): Promise<Delivery>;
}

export class AnalyticsOutbox {
  readonly #parts: OutboxParts;
  #queue: QueuedEvent[] = [];
  readonly #ids = new Set<string>();
  /** Each event as JSON. It is made only once, since every write holds the whole queue. */
  readonly #texts = new WeakMap<QueuedEvent, string>();
  #loaded: Promise<void> | undefined;
  #lastWrite: Promise<boolean> = Promise.resolve(true);
  /** A write that was asked for and has not begun. It will hold all that is queued by the time it begins. */
  #nextWrite: Promise<boolean> | undefined;
  #flushing: Promise<void> | undefined;
  #cancelWrite: CancelTimer | undefined;
  #cancelSend: CancelTimer | undefined;
  #pause = SEND_MS;
  #refusals = 0;
  #isClosed = false;

  constructor(parts: OutboxParts) {
    this.#parts = parts;
  }

  get size(): number {
    return this.#queue.length;
  }

  has(insertId: string | undefined): boolean {
    return insertId !== undefined && this.#ids.has(insertId);
  }

  /** False when there is no such event, or the outbox is closed. */
  track(type: string, props: Record<string, unknown> = {}, options: EventOptions = {}): boolean {
    const rule = eventRule(type);
    if (this.#isClosed || !rule) return false;
    if (this.has(options.insertId)) return true;
    const { properties, deviceId, owner, sessionId } = this.#parts.context();
    const event: QueuedEvent = {
      type,
      props: cleanProperties(type, { ...properties, feature: rule.feature, ...props }) ?? {},
      time: options.time ?? this.#parts.clock.now(),
      insertId: options.insertId ?? randomUUID(),
      sessionId: options.sessionId ?? sessionId,
      deviceId,
      owner: options.owner ?? owner,
    };
    this.#queue.push(event);
    this.#ids.add(event.insertId);
    this.#dropOldest();
    this.#persistSoon();
    this.#schedule(this.#queue.length >= MOST_IN_BATCH && this.#pause === SEND_MS ? 0 : this.#pause);
    return true;
  }

  /** True when all that was queued before is on the disk. */
  persist(): Promise<boolean> {
    this.#cancelWrite?.();
    this.#cancelWrite = undefined;
    this.#nextWrite ??= this.#lastWrite.then(() => {
      this.#nextWrite = undefined;
      return this.#write();
    });
    this.#lastWrite = this.#nextWrite;
    return this.#nextWrite;
  }

  flush(): Promise<void> {
    this.#cancelSend?.();
    this.#cancelSend = undefined;
    this.#flushing ??= this.#sendAll().finally(() => {
      this.#flushing = undefined;
    });
    return this.#flushing;
  }

  /** Drops the events of an account that was deleted. */
  async clearOwner(owner: string): Promise<boolean> {
    await this.#load();
    this.#remove((event) => event.owner === owner);
    return this.persist();
  }

  /** Takes nothing more, and sends nothing: what is queued goes in the next run. */
  close(): Promise<boolean> {
    this.#isClosed = true;
    this.#cancelSend?.();
    return this.persist();
  }

  async #sendAll(): Promise<void> {
    await this.persist();
    while (!this.#isClosed && this.#queue.length > 0) {
      const first = this.#queue.find(({ owner }) => this.#parts.isEligible(owner));
      if (!first) return this.#schedule(this.#pause);
      const batch = this.#queue.filter(({ owner }) => owner === first.owner).slice(0, MOST_IN_BATCH);
      const delivery = await this.#deliver(batch);
      if (delivery !== "taken") {
        this.#refusals = delivery === "refused" ? this.#refusals + 1 : 0;
        const isHopeless = this.#refusals >= REFUSALS_BEFORE_SINGLES;
        if (!isHopeless || !(await this.#sendSingly(batch))) return this.#retryLater();
      }
      this.#pause = SEND_MS;
      this.#refusals = 0;
      await this.persist();
    }
  }

  async #deliver(events: QueuedEvent[]): Promise<Delivery> {
    const told = events.map(({ owner: _, ...event }) => event);
    const delivery = await this.#parts.send(told, events[0]!.owner).catch((): Delivery => "later");
    if (delivery === "taken") this.#removeAll(events);
    return delivery;
  }

  /** One event that the cloud will never take must not keep back all that follow it. */
  async #sendSingly(batch: QueuedEvent[]): Promise<boolean> {
    for (const event of batch) {
      if (this.#isClosed) return false;
      const delivery = await this.#deliver([event]);
      if (delivery === "later") return false;
      if (delivery === "refused") this.#removeAll([event]);
    }
    return true;
  }

  #retryLater(): void {
    this.#pause = Math.min(this.#pause * 2, LONGEST_PAUSE_MS);
    this.#schedule(this.#pause);
  }

  #schedule(pause: number): void {
    if (this.#isClosed) return;
    this.#cancelSend ??= this.#parts.clock.after(pause, () => void this.flush());
  }

  /** A long queue is written less often: with the cloud away, it would else cost a large write for every click. */
  #persistSoon(): void {
    const pause = WRITE_MS + this.#queue.length;
    this.#cancelWrite ??= this.#parts.clock.after(pause, () => void this.persist());
  }

  async #write(): Promise<boolean> {
    await this.#load();
    try {
      await writeWholeAside(
        this.#parts.file,
        `[${this.#queue.map((event) => this.#textOf(event)).join(",\n")}]`,
      );
      return true;
    } catch {
      // The queue stays in memory, and the next write holds all of it.
      return false;
    }
  }

  #textOf(event: QueuedEvent): string {
    const text = this.#texts.get(event) ?? JSON.stringify(event);
    this.#texts.set(event, text);
    return text;
  }

  /**
   * Reads the last run's events. The first write waits for them, so that none is lost. The window never does.
   */
  #load(): Promise<void> {
    this.#loaded ??= this.#readStored();
    return this.#loaded;
  }

  async #readStored(): Promise<void> {
    const text = await readFile(this.#parts.file, "utf8").catch(() => "");
    const stored = recordsOf(parseJson(text)).flatMap(({ type, insertId, props, ...rest }): QueuedEvent[] => {
      if (!isProductEvent(type) || typeof insertId !== "string" || this.#ids.has(insertId)) return [];
      this.#ids.add(insertId);
      return [
        {
          type,
          // The rules may have changed since an older version stored it.
          props: cleanProperties(type, fieldsOf(props)) ?? {},
          time: numberOf(rest.time),
          insertId,
          sessionId: numberOf(rest.sessionId),
          deviceId: textOf(rest.deviceId),
          owner: textOf(rest.owner),
        },
      ];
    });
    this.#queue = [...stored, ...this.#queue];
    this.#dropOldest();
  }

  #dropOldest(): void {
    const tooMany = this.#queue.length - MOST_EVENTS;
    for (const { insertId } of tooMany > 0 ? this.#queue.splice(0, tooMany) : []) this.#ids.delete(insertId);
  }

  #removeAll(events: QueuedEvent[]): void {
    const gone = new Set(events);
    this.#remove((event) => gone.has(event));
  }

  #remove(isGone: (event: QueuedEvent) => boolean): void {
    this.#queue = this.#queue.filter((event) => {
      if (isGone(event)) this.#ids.delete(event.insertId);
      return !isGone(event);
    });
  }
}
