/**
 * Follows the helpers that work in one of a chat's processes, from the first record that names them until that process
 * is gone. It reads all that the process prints, whoever holds it.
 */

import type { AgentCli } from "../../../common/contract/records/clis.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import type { ReportError } from "../../base/reporting.ts";
import type { AgentWatch, Engine, KeptProcess } from "../../engine/index.ts";
import type { Errand, Work, WorkRecord } from "../../turns/index.ts";
import { releasable } from "./clis/claude-helpers.ts";
import type { Follow, HelperFollower } from "./follower.ts";
import { HelperTable } from "./helper-table.ts";
import { errandsOf } from "./report-queue.ts";
import type { WatchedHelper } from "./watched-helper.ts";

export interface WatchParts {
  chatId: string;
  clock: Clock;
  userStops: Engine["userStops"];
  work: Pick<WorkRecord, "begin" | "ended" | "close">;
  reportError: ReportError;
  /** Called with each record before the watch itself reads it. */
  onRecord(record: Fields): void;
  /** Called when the chat's turn has stopped reading the process. The turn itself may still go on. */
  onReleased(): void;
  /** Anything that lists, rows or reports show has changed. */
  onChange(): void;
  /** The CLI began a turn by itself, while no turn of the chat held its process. */
  onOwnTurn(): void;
  /** These end although nobody has stopped them: their process does, or a later answer was stopped. */
  onCut(helpers: readonly WatchedHelper[]): void;
}

export class ProcessWatch implements AgentWatch {
  readonly cli: AgentCli;
  readonly table: HelperTable;
  readonly releasable = releasable;
  /** What the helpers may do. */
  readonly access: KeptProcess["firstAccess"];
  readonly #follower: HelperFollower;
  readonly #parts: WatchParts;
  /** Undefined once it is gone. */
  #process?: KeptProcess;
  /** The errands of the process's present turn, or of its last one. */
  #errands: readonly Errand[] = [];
  /** A turn of the chat holds the process now, and ends the helpers in it when it is stopped. */
  isInTurn = false;
  /** What ran already when the process's present turn began. */
  #leftBefore: readonly WatchedHelper[] = [];
  /** What is cut off has been told of. */
  #isCutTold = false;
  /** Stands for what goes on in the process besides the helpers in the table. */
  #otherWork?: Work;

  constructor(cli: AgentCli, follow: Follow, process: KeptProcess, parts: WatchParts) {
    const { chatId, clock, userStops, work } = parts;
    this.cli = cli;
    this.#parts = parts;
    this.#process = process;
    this.access = process.firstAccess;
    this.table = new HelperTable(clock, {
      begin: (kind) => work.begin({ chatId, kind, errands: this.#presentErrands }),
      ended: (done, status, answer) => work.ended(done, status, answer),
      close: (done, how) => work.close(done, how),
    });
    this.#follower = follow({
      table: this.table,
      clock,
      userStops,
      onChange: () => this.#changed(),
      onCut: () => this.#tellCut(),
    });
    process.watch = this;
    process.tap = (record) => this.#safely(() => (record ? this.#read(record) : this.lose()));
  }

  /** Empty while the process has none, and when it is gone. */
  get sessionId(): string {
    return this.#process?.sessionId ?? "";
  }

  get canStop(): boolean {
    return this.#follower.stop !== undefined;
  }

  /** Whether the process is gone and no report waits. */
  get isOver(): boolean {
    return !this.#process && this.table.reports.all.length === 0;
  }

  /** Whether the process has begun a turn by itself that no turn of the chat has taken up. */
  get hasOwnTurn(): boolean {
    return (this.#process?.pendingLines.length ?? 0) > 0;
  }

  turnBegins(errands: readonly Errand[]): void {
    this.#errands = errands;
    this.#leftBefore = this.table.running;
    this.#isCutTold = false;
    this.isInTurn = true;
  }

  busy(): boolean {
    return this.table.running.length > 0 || Boolean(this.#follower.lists?.());
  }

  claims(record: Fields): boolean {
    return this.#follower.claims?.(record) ?? false;
  }

  released(): void {
    this.isInTurn = false;
    this.#safely(() => this.#parts.onReleased());
  }

  wantsTurn(): void {
    this.#noteOtherWork();
    this.#parts.onOwnTurn();
  }

  /** Ends the helpers that the turn waited for, since they can't go on without it. */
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
    if (!this.#process?.process.usable) throw new Error("That agent is no longer running.");
    if (!stop) throw new Error(cannotStop);
    const answer = await stop(helper, this.#process);
    if (!answer.ok) throw new Error(answer.error);
  }

  /** A process that was told to end takes its helpers along, and may close only after its successor has begun. */
  loseIfEnding(): void {
    if (this.#process && !this.#process.process.usable) this.lose();
  }

  /** The process is gone, and with it all that ran in it and all that it would have reported. */
  lose(): void {
    if (!this.#process) return;
    this.#tellCut();
    this.#process.watch = undefined;
    this.#process.tap = undefined;
    this.#process = undefined;
    this.#noting(() => {
      const { reports } = this.table;
      this.#follower.lost?.();
      // Between turns, only the CLI's own reports are lost. The app can still ask for the others.
      if (this.isInTurn) reports.clear();
      else reports.drop(reports.waitingFor("cli"));
      this.table.lose();
    });
  }

  /** Ends the process, and reports on none of its helpers. */
  end(): void {
    this.#tellCut();
    this.#process?.process.kill();
    this.table.reports.clear();
  }

  /** Tells of what runs, since it is about to end. That a stopped turn ends what it has begun itself is no news. */
  #tellCut(): void {
    if (this.#isCutTold) return;
    this.#isCutTold = true;
    const { running } = this.table;
    const cut = this.isInTurn ? running.filter((helper) => this.#leftBefore.includes(helper)) : running;
    if (cut.length > 0) this.#parts.onCut(cut);
  }

  /** A turn that the CLI began by itself belongs to the errands of the helpers on which it reports. */
  get #presentErrands(): readonly Errand[] {
    const reported = this.hasOwnTurn ? this.table.reports.waitingFor("cli") : [];
    return reported.length > 0 ? errandsOf(reported) : this.#errands;
  }

  /** Reports what fails here instead of throwing it, because the engine calls in the middle of a turn. */
  #safely(work: () => void): void {
    try {
      work();
    } catch (error) {
      this.#parts.reportError("helper-watch", error);
    }
  }

  #read(record: Fields): void {
    this.#parts.onRecord(record);
    // A CLI that was told to end may first say of each helper that it has stopped.
    if (!this.#process?.process.usable) this.#tellCut();
    this.#noting(() => this.#follower.read(record));
  }

  #noting(work: () => void): void {
    const state = () => `${this.table.revision} ${this.busy()}`;
    const before = state();
    work();
    this.#noteOtherWork();
    if (state() !== before) this.#changed();
  }

  #noteOtherWork(): void {
    const { chatId, work } = this.#parts;
    const isAtWork = this.hasOwnTurn || (this.busy() && !this.table.running.some(({ work }) => work));
    if (isAtWork) this.#otherWork ??= work.begin({ chatId, kind: "command", errands: this.#errands });
    else if (this.#otherWork) {
      const over = this.#otherWork;
      this.#otherWork = undefined;
      work.close(over, { isTold: true });
    }
  }

  #changed(): void {
    this.#parts.onChange();
  }
}
