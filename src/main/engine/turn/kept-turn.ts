/** What the turns of all kept processes share: taking hold of the process, and ending exactly once. */

import { looksSignedOut } from "../../../common/rules/clis/agent-signed-out.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { CancelTimer } from "../../base/clock.ts";
import type { TurnResult } from "../agent-events.ts";
import { isChatTurn } from "../agent-options.ts";
import { UNFINISHED_MESSAGE } from "../engine-constants.ts";
import type { KeptProcess } from "../processes/kept-process.ts";
import type { KeptProcessPool } from "../processes/kept-process-pool.ts";
import type { Answer, Holder } from "../processes/line-protocol.ts";
import { startTimeLimit, type TimeLimit } from "./time-limit.ts";
import type { Turn } from "./turn.ts";
import { type StreamReader, TurnReader } from "./turn-reader.ts";
import { crashedEnding, type Ending, failedEnding, interruptedEnding, naturalEnding } from "./turn-result.ts";

/** Runs the same turn as a one-shot run, which resumes the session that the turn has at that moment. */
export type RunOneShot = () => Promise<TurnResult>;

export abstract class KeptTurn implements Holder {
  protected readonly turn: Turn;
  protected readonly entry: KeptProcess;
  protected readonly reader: TurnReader;
  protected readonly limit: TimeLimit;
  readonly #pool: KeptProcessPool;
  readonly #result = Promise.withResolvers<TurnResult>();
  readonly #timers: CancelTimer[] = [];
  #over = false;

  constructor(turn: Turn, entry: KeptProcess, pool: KeptProcessPool, stream: StreamReader) {
    this.turn = turn;
    this.entry = entry;
    this.#pool = pool;
    this.reader = new TurnReader(turn, stream);
    this.limit = startTimeLimit(turn, entry.process, this.reader);
  }

  run(): Promise<TurnResult> {
    const { turn, entry } = this;
    const { settings } = turn.setup;
    entry.firstAccess ??= settings;
    settings.agentWatch?.attach(entry);
    turn.terminate = () => this.terminate();
    entry.holder = this;
    // A listener may have stopped the turn since its process was taken.
    if (turn.stopped) this.terminate();
    this.begin().catch((error) => {
      turn.setup.services.reportError("agent-turn", error);
      this.finish(failedEnding(turn, "The agent stopped unexpectedly."));
    });
    return this.#result.promise;
  }

  abstract onRecord(record: Fields): void;
  abstract onRequest(request: Fields): boolean;
  abstract onClose(): void;
  /** Opens the session where that is needed, and sends the message. */
  protected abstract begin(): Promise<void>;
  /** Stop was pressed. The turn must still come to its end. */
  protected abstract terminate(): void;
  /** The last events of a turn that has settled, after its errors and before `done`. */
  protected wrapUp(): void {}

  /** The turn has ended, or goes on in another process. To be asked after every wait. */
  protected get over(): boolean {
    return this.#over;
  }

  /** Stop or the time limit has come. */
  protected get interrupted(): boolean {
    return this.turn.stopped || this.limit.struck;
  }

  /** The message as the CLI gets it. A command such as `/compact` has to come first, so it has no preface. */
  protected messageText(isCommand: boolean): string {
    const { turn } = this;
    if (!isCommand) return turn.setup.turnPrompt;
    turn.isCommand = true;
    turn.emit({ kind: "command" });
    return turn.setup.words;
  }

  /** A timer that ends with the turn. */
  protected after(ms: number, act: () => void): void {
    this.#timers.push(this.turn.setup.services.clock.after(ms, act));
  }

  /** Ends the turn, which can't go on without this answer. If the process has died, `onClose` says why. */
  protected failOn(answer: Extract<Answer, { ok: false }>): void {
    if (!this.entry.process.usable) return;
    const ending = interruptedEnding(this.turn, this.limit.struck) ?? failedEnding(this.turn, answer.error);
    this.finish(ending, { keep: !answer.late });
  }

  /** How a turn ends whose process has closed. `silence` is the error for a crash without last words. */
  protected endingAtClose(silence: string): Ending {
    const { turn, reader } = this;
    const { exitError, stderr, startFailure } = this.entry.process;
    const interrupted = interruptedEnding(turn, this.limit.struck);
    if (interrupted) return interrupted;
    if (reader.protocolError) return failedEnding(turn, reader.protocolError);
    if (exitError) return crashedEnding(turn, startFailure || stderr.trim() ? exitError : silence);
    return naturalEnding(turn, { message: UNFINISHED_MESSAGE, resumable: "unfinished" }, "");
  }

  /** Only the first call counts. With `keep` the process waits for the chat's next turn. */
  protected finish({ result, reports }: Ending, { keep = false } = {}): void {
    const { turn, entry } = this;
    if (!this.#letGo()) return;
    turn.settled = true;
    this.reader.flush();
    for (const message of reports) this.reader.reportError(message);
    this.wrapUp();
    entry.sessionId = turn.sessionId() || entry.sessionId;
    entry.keptFor = turn.setup.settings.keptFor;
    entry.unclaimed = false;
    entry.watch?.released();
    // A CLI may read its login only when it starts, so a process without one isn't kept.
    const isSignedOut = !result.ok && looksSignedOut(result.error ?? "");
    if (keep && !isSignedOut && isChatTurn(turn.setup.settings)) this.#pool.give(entry);
    else entry.process.kill();
    turn.emit({ kind: "done" });
    this.#result.resolve(result);
  }

  /** Leaves the turn to a one-shot run. Only before the CLI can have begun on it, or work is done twice. */
  protected fallBack(runOneShot: RunOneShot): void {
    if (!this.#letGo()) return;
    this.entry.process.kill();
    this.turn.liveJoin = undefined;
    this.#result.resolve(runOneShot());
  }

  #letGo(): boolean {
    if (this.#over) return false;
    this.#over = true;
    this.entry.holder = undefined;
    this.limit.cancel();
    for (const cancel of this.#timers) cancel();
    return true;
  }
}
