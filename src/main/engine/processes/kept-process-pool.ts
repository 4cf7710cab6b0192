/** Starting a CLI takes longer than many an answer, so a chat's process waits here for the chat's next turn. */

import type { Fields } from "../../../common/rules/loose-json.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import { accessKey } from "../setup/turn-argv.ts";
import { isHeld, type KeptProcess } from "./kept-process.ts";

export const IDLE_MS = 300_000;
/** The longest that a busy process is held, since a background agent or a command may never end. */
export const HELD_MS = 24 * 3_600_000;
/** The most processes that may be parked, not counting held ones. Each takes some 350 MB. */
const MAX_IDLE = 4;

export type MemoryPressure = "normal" | "warning" | "critical";

const LIMITS: Record<MemoryPressure, { most: number; waitMs: number }> = {
  normal: { most: MAX_IDLE, waitMs: IDLE_MS },
  warning: { most: 2, waitMs: 60_000 },
  critical: { most: 0, waitMs: 60_000 },
};

/** Whose process: the session's, or the chat's while it has no session. */
export interface Owner {
  sessionId: string;
  chatId: string;
}

export interface PoolRules {
  /** Whether this record of a parked process opens a turn that nobody asked for. */
  startsTurn(record: Fields): boolean;
  /** A chat can run such a turn as its own. */
  adopts: boolean;
}

/** Every CLI that keeps processes has one of these. */
export class KeptProcessPool {
  readonly #clock: Clock;
  readonly #rules: PoolRules;
  /** In the order of parking, so the oldest comes first. */
  readonly #parked = new Map<KeptProcess, { since: number; idleSince: number; cancelTimer?: CancelTimer }>();
  #limits = LIMITS.normal;
  #closed = false;

  constructor(clock: Clock, rules: PoolRules) {
    this.#clock = clock;
    this.#rules = rules;
  }

  get size(): number {
    return this.#parked.size;
  }

  /**
   * Takes out the chat's process and ends its others. A held one is taken even under another signature, because a
   * new process would be the end of the work in it.
   */
  take(signature: string, owner: Owner): KeptProcess | undefined {
    const owned = this.#ownedBy(owner);
    const taken = owned.find(isHeld) ?? owned.find((entry) => entry.fits(signature));
    for (const entry of owned) if (entry !== taken) this.drop(entry);
    return taken && this.#forget(taken);
  }

  /** Ends the chat's processes that `take` would, and leaves the one that it would take parked. False when there is none. */
  keepOnly(signature: string, owner: Owner): boolean {
    const kept = this.take(signature, owner);
    if (kept) this.give(kept);
    return kept !== undefined;
  }

  has(signature: string, owner: Owner): boolean {
    return this.#ownedBy(owner).some((entry) => entry.fits(signature));
  }

  /** Background agents work in the chat's process, or it has begun a turn by itself. */
  isHeld(owner: Owner): boolean {
    return this.#ownedBy(owner).some(isHeld);
  }

  /** Background agents hold the chat's process, and it was started for another access. */
  isHeldOtherwise(access: string, owner: Owner): boolean {
    return this.#ownedBy(owner).some(
      (entry) => isHeld(entry) && accessKey(entry.firstAccess ?? {}) !== access,
    );
  }

  /** Takes out the chat's process that has begun a turn by itself. */
  takeAdoptable(owner: Owner): KeptProcess | undefined {
    const entry = this.adoptable(owner);
    return entry && this.#forget(entry);
  }

  adoptable(owner: Owner): KeptProcess | undefined {
    return this.#ownedBy(owner).find((entry) => entry.pendingLines.length > 0);
  }

  /** Parks a process that has nothing left to answer. */
  give(entry: KeptProcess): void {
    if (this.#closed || !entry.process.usable || !(entry.sessionId || entry.keptFor)) {
      this.drop(entry);
      return;
    }
    entry.process.stderr = "";
    entry.holder = {
      onRecord: (record) => this.#hear(entry, record),
      onRequest(request) {
        // A request is kept only for a turn that waits to be adopted: in any other the user would never see it.
        if (entry.pendingLines.length === 0) return false;
        entry.pendingLines.push(request);
        return true;
      },
      onClose: () => this.#forget(entry),
    };
    const now = this.#clock.steady();
    this.#parked.set(entry, { since: now, idleSince: now });
    this.#review(entry);
    this.endIdle(this.#limits.most);
  }

  drop(entry: KeptProcess): void {
    this.#forget(entry).process.kill();
  }

  /** Ends the parked processes of these sessions or chats, and returns how many. */
  stopSessions(ids: readonly string[], { keepHeld = false } = {}): number {
    const named = ids.flatMap((id) => [
      ...this.#ownedBy({ sessionId: id, chatId: "" }),
      ...this.#ownedBy({ sessionId: "", chatId: id }),
    ]);
    const ending = new Set(named.filter((entry) => !(keepHeld && isHeld(entry))));
    for (const entry of ending) this.drop(entry);
    return ending.size;
  }

  setMemoryPressure(level: MemoryPressure): void {
    this.#limits = LIMITS[level];
    for (const entry of this.#parked.keys()) this.#review(entry);
    this.endIdle(this.#limits.most);
  }

  /** Ends the parked processes in which nothing works, or the oldest of them when some may stay. */
  endIdle(spared = 0): void {
    const idle = [...this.#parked.keys()].filter((entry) => !isHeld(entry));
    for (const entry of idle.slice(0, Math.max(0, idle.length - spared))) this.drop(entry);
  }

  /** Closes the pool for good: a process that is parked later is ended at once. */
  closeAll(): void {
    this.#closed = true;
    for (const entry of this.#parked.keys()) this.drop(entry);
  }

  #ownedBy({ sessionId, chatId }: Owner): KeptProcess[] {
    if (!sessionId && !chatId) return [];
    const owns = (entry: KeptProcess) =>
      sessionId
        ? entry.sessionId === sessionId
        : entry.keptFor === chatId && (!entry.sessionId || entry.unclaimed);
    return [...this.#parked.keys()].filter((entry) => entry.process.usable && owns(entry));
  }

  #hear(entry: KeptProcess, record: Fields): void {
    const { watch, pendingLines } = entry;
    if (watch?.claims(record)) return;
    if (pendingLines.length > 0) {
      pendingLines.push(record);
      return;
    }
    if (!this.#rules.startsTurn(record)) return;
    if (watch && this.#rules.adopts) {
      pendingLines.push(record);
      watch.wantsTurn();
      return;
    }
    // No chat would show this work. The CLI's session file keeps it, and the next turn resumes from there.
    this.drop(entry);
  }

  /** Ends a process that has been idle for long enough, else looks again in time. */
  #review(entry: KeptProcess): void {
    const parking = this.#parked.get(entry);
    if (!parking) return;
    parking.cancelTimer?.();
    const now = this.#clock.steady();
    const { waitMs } = this.#limits;
    if (entry.watch?.busy() && now - parking.since < HELD_MS) parking.idleSince = now;
    const left = (isHeld(entry) ? IDLE_MS : waitMs) - (now - parking.idleSince);
    if (left <= 0) this.drop(entry);
    else parking.cancelTimer = this.#clock.after(Math.min(left, waitMs), () => this.#review(entry));
  }

  #forget(entry: KeptProcess): KeptProcess {
    this.#parked.get(entry)?.cancelTimer?.();
    this.#parked.delete(entry);
    entry.holder = undefined;
    return entry;
  }
}
