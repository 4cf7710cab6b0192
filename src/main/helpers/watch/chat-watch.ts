/**
 * Follows the helpers of one chat, from the first record that names them until long after their turn. It reads all that
 * the chat's process prints, whoever holds that.
 */

import type { AgentCli } from "../../../common/contract/records/clis.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import type { ReportError } from "../../base/reporting.ts";
import type { AgentWatch, Engine, KeptProcess } from "../../engine/index.ts";
import { releasable } from "./clis/claude-helpers.ts";
import type { Follow, HelperFollower } from "./follower.ts";
import { HelperTable } from "./helper-table.ts";
import type { WatchedHelper } from "./watched-helper.ts";

export interface WatchParts {
  clock: Clock;
  userStops: Engine["userStops"];
  reportError: ReportError;
  /** Before the watch itself reads it. */
  onRecord(record: Fields): void;
  /** The chat's turn, which may go on without it, reads the process no more. */
  onReleased(): void;
  /** Anything that lists, rows or reports show has changed. */
  onChange(): void;
  /** The CLI began a turn by itself, while no turn of the chat held its process. */
  onOwnTurn(): void;
}

export class ChatWatch implements AgentWatch {
  readonly cli: AgentCli;
  readonly table: HelperTable;
  readonly releasable = releasable;
  readonly #follower: HelperFollower;
  readonly #parts: WatchParts;
  #process?: KeptProcess;
  /** What went on in each process that the chat has left, as after a change of login. */
  readonly #leftBehind = new Map<KeptProcess, WatchedHelper[]>();

  constructor(cli: AgentCli, follow: Follow, parts: WatchParts) {
    const { clock, userStops } = parts;
    this.cli = cli;
    this.table = new HelperTable(clock);
    this.#parts = parts;
    this.#follower = follow({ table: this.table, clock, userStops, onChange: () => this.#changed() });
  }

  /** The session of the process that it follows; empty when there is none. */
  get sessionId(): string {
    return this.#process?.sessionId ?? "";
  }

  get canStop(): boolean {
    return this.#follower.stop !== undefined;
  }

  /** The process has begun a turn that no turn of the chat has taken up. */
  get hasOwnTurn(): boolean {
    return (this.#process?.pendingLines.length ?? 0) > 0;
  }

  attach(entry: KeptProcess): void {
    const former = this.#process;
    if (entry === former) return;
    if (former?.process.usable) this.#leftBehind.set(former, this.#helpersIn(former));
    // It was told to end, takes its helpers along, and may close only after its successor has begun.
    else if (former) this.#lose(former);
    this.#leftBehind.delete(entry);
    this.#process = entry;
    entry.watch = this;
    entry.tap = (record) => this.#safely(() => (record ? this.#read(record, entry) : this.#lose(entry)));
  }

  busy(): boolean {
    return this.table.running.length > 0 || Boolean(this.#follower.lists?.());
  }

  claims(record: Fields): boolean {
    return this.#follower.claims?.(record) ?? false;
  }

  released(): void {
    this.#safely(() => this.#parts.onReleased());
  }

  wantsTurn(entry: KeptProcess): void {
    if (entry === this.#process) this.#parts.onOwnTurn();
    // Its thread is no longer the chat's, so nobody would see that turn.
    else if (this.#helpersIn(entry).length === 0) entry.process.kill();
  }

  /** A helper that the turn waited for can't go on without it. */
  turnEnds(): void {
    this.#noting(() => {
      this.#follower.turnEnds?.();
      for (const { taskId, foreground } of this.table.running)
        if (foreground) this.table.end(taskId, "stopped", { reporter: "none" });
    });
  }

  /** Rejects with a sentence for the user. The helper ends when its CLI says so. */
  async stop(taskId: string): Promise<void> {
    const helper = this.table.helpers.get(taskId);
    const { cannotStop, stop } = this.#follower;
    if (helper?.status !== "running") throw new Error("That agent is not running.");
    const process = this.#processOf(helper);
    if (!process?.process.usable) throw new Error("That agent is no longer running.");
    if (!stop) throw new Error(cannotStop);
    const answer = await stop(helper, process);
    if (!answer.ok) throw new Error(answer.error);
  }

  #processOf(helper: WatchedHelper): KeptProcess | undefined {
    const [left] = [...this.#leftBehind].find(([, helpers]) => helpers.includes(helper)) ?? [];
    return left ?? this.#process;
  }

  #helpersIn(entry: KeptProcess): WatchedHelper[] {
    return this.table.running.filter((helper) => this.#processOf(helper) === entry);
  }

  /** The engine calls in the middle of a turn, which must come to its end whatever fails here. */
  #safely(work: () => void): void {
    try {
      work();
    } catch (error) {
      this.#parts.reportError("helper-watch", error);
    }
  }

  #read(record: Fields, entry: KeptProcess): void {
    this.#parts.onRecord(record);
    this.table.reports.process = entry;
    this.#noting(() => this.#follower.read(record));
  }

  /** The process is gone, and with it all that ran in it and all that it would have reported. */
  #lose(entry: KeptProcess): void {
    const helpers = this.#helpersIn(entry);
    const isPresent = entry === this.#process;
    this.#leftBehind.delete(entry);
    if (isPresent) this.#process = undefined;
    else if (helpers.length === 0) return;
    entry.watch = undefined;
    entry.tap = undefined;
    this.#noting(() => {
      this.#follower.lost?.();
      if (isPresent) this.table.reports.clear();
      this.table.lose(helpers);
    });
  }

  #noting(work: () => void): void {
    const state = () => `${this.table.revision} ${this.busy()}`;
    const before = state();
    work();
    if (state() !== before) this.#changed();
  }

  #changed(): void {
    this.#parts.onChange();
    this.table.trim();
  }
}
