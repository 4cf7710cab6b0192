/** A main process that takes its time with every answer, and now and then has an error in the place of one. */
import type { ScriptedBridge } from "../../../../../../test/pages/agents/bridge.ts";
import { seededRandom } from "../../../../../../test/random.ts";
import type { Chance } from "./story.fixture.ts";

/** Most answers come within this time. */
const QUICK_MS = 60;
/** Those for a large picture or a new worktree may take this long. */
const SLOW_MS = 600;
const SLOW = ["prepareAgent", "saveDroppedFile", "savePastedText"];
/** Timers of the page that take longer give up on an answer. They run in the play's time too. */
const LONG_WAIT_MS = 4000;

const MAY_FAIL = [
  "chatApproval",
  "chatCreate",
  "chatDelete",
  "chatJoin",
  "chatRename",
  "chatRewind",
  "chatSend",
  "chatStop",
  "prepareAgent",
  "saveDroppedFile",
  "savePastedText",
];
const FAILURE = { ok: false, refused: true, reason: "refused", error: "The disk is full." };

interface Due {
  id: number;
  at: number;
  /** What nobody waits for at the end. */
  isTimer: boolean;
  run(): void;
}

/**
 * Its time is the play's own, and passes only in `pass`. So each answer comes between the same two acts in every run,
 * and no run has to wait for it.
 */
export class LateMain {
  /** The operations that have failed. */
  readonly failed: string[] = [];
  readonly #hasErrors: boolean;
  readonly #restoreTimers: () => void;
  #seed: number;
  readonly #chances = new Map<string, Chance>();
  #now = 0;
  #due: Due[] = [];
  #lastId = 0;
  /** Counts the pages. An answer for one that has ended reaches nobody. */
  #page = 0;

  constructor(bridge: ScriptedBridge, seed: number) {
    this.#seed = seed;
    this.#hasErrors = seededRandom(seed).below(4) === 0;
    this.#restoreTimers = this.#takeLongTimers();
    bridge.around = (name, answer) => this.#answerLate(name, answer);
  }

  /** The seed decides how late the answers to the next calls are, and which of them fail. */
  beginStep(seed: number): void {
    this.#seed = seed;
    this.#chances.clear();
  }

  /** Gives the answers that are due within this time, each once the page has dealt with the one before. */
  async pass(ms: number): Promise<void> {
    const end = this.#now + ms;
    for (;;) {
      await pageReacts();
      const next = this.#due.toSorted((one, other) => one.at - other.at)[0];
      if (!next || next.at > end) break;
      this.#due.splice(this.#due.indexOf(next), 1);
      this.#now = next.at;
      next.run();
    }
    this.#now = end;
  }

  async passUntil(work: Promise<unknown>): Promise<void> {
    let isDone = false;
    void work.finally(() => (isDone = true));
    while (!isDone) await this.pass(QUICK_MS);
  }

  get isIdle(): boolean {
    return this.#due.every(({ isTimer }) => isTimer);
  }

  /** As the page is loaded anew: whatever it still waited for is gone with it. */
  endPage(): void {
    this.#page++;
    this.#due = this.#due.filter(({ isTimer }) => !isTimer);
  }

  end(): void {
    this.#restoreTimers();
  }

  #answerLate(name: string, answer: () => unknown): Promise<unknown> {
    const { below } = this.#chanceOf(name);
    const lateMs = below(SLOW.includes(name) ? SLOW_MS : QUICK_MS);
    const fails = this.#hasErrors && MAY_FAIL.includes(name) && below(5) === 0;
    const page = this.#page;
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    this.#after(lateMs, false, () => {
      Promise.try(() => (fails ? FAILURE : answer())).then((given) => {
        if (!(given as { ok?: boolean } | undefined)?.ok) this.failed.push(name);
        if (page === this.#page) resolve(given);
      }, reject);
    });
    return promise;
  }

  /**
   * Each operation has its own. The page also reads something whenever it draws, which is at another moment in each run
   * and must not change the other answers.
   */
  #chanceOf(name: string): Chance {
    const ofName = [...name].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 2 ** 31, 0);
    const chance = this.#chances.get(name) ?? seededRandom(this.#seed + ofName);
    this.#chances.set(name, chance);
    return chance;
  }

  #after(ms: number, isTimer: boolean, run: () => void): number {
    const id = --this.#lastId;
    this.#due.push({ id, at: this.#now + ms, isTimer, run });
    return id;
  }

  #takeLongTimers(): () => void {
    const { setTimeout, clearTimeout } = window;
    Object.assign(window, {
      setTimeout: (run: () => void, ms = 0, ...values: []) =>
        ms < LONG_WAIT_MS ? setTimeout(run, ms, ...values) : this.#after(ms, true, run),
      clearTimeout: (id: number) => {
        if (id < 0) this.#due = this.#due.filter((due) => due.id !== id);
        else clearTimeout(id);
      },
    });
    return () => Object.assign(window, { setTimeout, clearTimeout });
  }
}

/** Lets the page deal with what it has just been told. */
export const pageReacts = (): Promise<void> => scheduler.postTask(() => {});
