/**
 * A chat's kept agy process, and its turns. All that agy runs with is fixed when it starts, the model too, and it can't
 * stop a turn and stay running.
 */
import { type Fields, textOf } from "../../../common/rules/loose-json.ts";
import { KeptProcess, launchSignature } from "../processes/kept-process.ts";
import type { KeptProcessPool } from "../processes/kept-process-pool.ts";
import { ONE_WAY } from "../processes/line-protocol.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import { type KeptRunner, ownerOf, startEntry } from "../turn/kept-runner.ts";
import { KeptTurn, type RunOneShot } from "../turn/kept-turn.ts";
import type { Turn } from "../turn/turn.ts";
import { cutEnding, type Ending, interruptedEnding, naturalEnding } from "../turn/turn-result.ts";
import { AGY_LIMIT, agyReader } from "./agy-reader.ts";

/** The only sign that agy has cut a turn short is on its error output, perhaps a moment after the result. */
const AGY_STDERR_SETTLE_MS = 100;

export const AGY_KEPT: KeptRunner = {
  oneShotSwitch: "TAMSEL_AGY_ONESHOT",
  // A one-shot run gets its prompt in a file. To open that takes a request more, and so seconds of each pass.
  runsEveryTurn: true,
  // agy waits for its background commands inside a turn, so whatever it says while parked is work that no
  // chat shows.
  startsTurn: (record) => "event" in record,
  adopts: false,

  async run(turn, pool, runOneShot) {
    const owner = ownerOf(turn);
    const parked = pool.take(agySignature(turn.setup), owner);
    const entry = parked ?? startAgy(turn.setup, owner.sessionId);
    if (!(entry instanceof AgyEntry)) return runOneShot();
    return new AgyTurn(turn, entry, pool, parked ? undefined : runOneShot).run();
  },

  startAhead(setup, pool, owner) {
    if (pool.keepOnly(agySignature(setup), owner)) return { ok: true, reused: true };
    const entry = startAgy(setup, owner.sessionId);
    if (!entry) return { ok: false, skipped: "start-failed" };
    entry.startedAhead = true;
    pool.give(entry);
    return { ok: true, started: true };
  },
};

class AgyEntry extends KeptProcess {
  /** No turn has taken it yet. */
  startedAhead = false;
  /** What it said when it had started, for the turn that takes it. */
  pendingInit?: Fields;

  override deliver(record: Fields): void {
    if (this.startedAhead && !this.pendingInit && record.event === "init") {
      this.pendingInit = record;
      this.unclaimed = !this.sessionId;
      this.sessionId ||= textOf(record.conversation_id);
    } else super.deliver(record);
  }
}

class AgyTurn extends KeptTurn {
  readonly #agy: AgyEntry;
  /** The way out while a new process has printed nothing: an older agy takes no stream of messages. */
  #runOneShot?: RunOneShot;
  #answered = false;

  constructor(turn: Turn, entry: AgyEntry, pool: KeptProcessPool, runOneShot?: RunOneShot) {
    super(turn, entry, pool, agyReader(turn.setup));
    this.#agy = entry;
    this.#runOneShot = runOneShot;
  }

  protected async begin(): Promise<void> {
    const agy = this.#agy;
    if (agy.startedAhead && agy.pendingInit) this.reader.handleRecord(agy.pendingInit);
    agy.startedAhead = false;
    const message = { role: "user", content: this.turn.setup.turnPrompt };
    if (this.interrupted || agy.send({ event: "user", message })) return;
    this.reader.protocolError = "Tamsel could not send the message to Gemini.";
    agy.process.kill();
  }

  protected terminate(): void {
    this.entry.process.kill();
  }

  onRequest(): boolean {
    return false;
  }

  /** agy answers the end of its process with an error and a total of nothing, which must not be read. */
  onRecord(record: Fields): void {
    if (this.interrupted || this.#answered) return;
    this.#runOneShot = undefined;
    this.reader.handleRecord(record);
    if (record.event !== "result") return;
    this.#answered = true;
    this.after(AGY_STDERR_SETTLE_MS, () => {
      const ending = this.#ending();
      // After a cut, agy works on, and the next message would have to wait for that.
      this.finish(ending, { keep: ending.result.ok });
    });
  }

  onClose(): void {
    if (this.#answered) this.finish(this.#ending());
    else if (this.#runOneShot && !this.interrupted) this.fallBack(this.#runOneShot);
    else this.finish(this.endingAtClose(this.entry.process.exitError));
  }

  #ending(): Ending {
    const { turn, reader } = this;
    const wasCut = !reader.protocolError && AGY_LIMIT.sign.test(this.entry.process.stderr);
    return (
      interruptedEnding(turn, this.limit.struck) ??
      (wasCut ? cutEnding(turn, AGY_LIMIT, reader.sawText) : naturalEnding(turn, {}, reader.protocolError))
    );
  }
}

function agySignature(setup: TurnSetup): string {
  return launchSignature(setup.launch(setup.argv({ kept: true, sessionId: "" }).args), setup.settings.cwd);
}

function startAgy(setup: TurnSetup, sessionId: string): AgyEntry | undefined {
  const launch = setup.launch(setup.argv({ kept: true, sessionId }).args);
  const entry = startEntry(setup, launch, ONE_WAY, agySignature(setup), AgyEntry);
  return entry && Object.assign(entry, { sessionId });
}
