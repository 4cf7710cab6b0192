import { EventEmitter } from "node:events";
import { CLI_FACTS } from "../../common/rules/clis/agent-clis.ts";
import { messageOf } from "../base/page-registry.ts";
import { type AgentEvent, type TurnResult, turnFailure } from "./agent-events.ts";
import { type AgentOptions, type AgentSettings, isChatTurn, settingsFrom } from "./agent-options.ts";
import type { CliEngine, CliEngines } from "./cli-engines.ts";
import type { EngineServices } from "./engine-services.ts";
import { type TurnSetup, turnSetup } from "./setup/turn-setup.ts";
import { AgentInterruptGuard } from "./stopping/agent-interrupt-guard.ts";
import { awaitAccess } from "./turn/held-access.ts";
import type { StartAhead } from "./turn/kept-runner.ts";
import { runOnce } from "./turn/one-shot-run.ts";
import type { ImageBlock, JoinAnswer, JoinRequest, Turn, UnjoinAnswer } from "./turn/turn.ts";
import { TurnApprovals } from "./turn/turn-approvals.ts";
import { stoppedBeforeStart, untilStopped } from "./turn/turn-result.ts";

export interface SendOptions {
  /** What the agent is told before the message. A command goes without it, and a `command` event says so. */
  preface?: string;
  /** Only a kept process takes them. Their paths are in the prompt either way. */
  images?: readonly ImageBlock[];
  /** The paths of the files that the user has attached. The agent may read these. */
  attached?: readonly string[];
  /** Asked when all waits are over, right before the agent begins. A text fails the turn, as its error. */
  objection?: () => Promise<string>;
  /** Sends nothing, and runs the turn that the chat's process began by itself to report on its background agents. */
  adopt?: boolean;
}

/** One conversation with one agent CLI, one turn at a time. Made by `createHeadlessEngine(...).createAgent`. */
export class HeadlessAgent extends EventEmitter<{ event: [AgentEvent] }> {
  /** The session that the next turn resumes. A turn that fails or is stopped leaves the last one known. */
  sessionId: string;
  standingSent: boolean;

  readonly #settings: AgentSettings;
  readonly #services: EngineServices;
  readonly #engines: CliEngines;
  readonly #approvals: TurnApprovals;
  #turn?: Turn;
  #busy = false;

  constructor(options: AgentOptions, services: EngineServices, engines: CliEngines) {
    super();
    this.#settings = settingsFrom(options);
    this.#services = services;
    this.#engines = engines;
    this.#approvals = new TurnApprovals(services.clock, (event) => this.#tell(event));
    this.sessionId = options.sessionId?.trim() ?? "";
    this.standingSent = options.standingSent ?? false;
  }

  get busy(): boolean {
    return this.#busy;
  }

  /** Runs one turn. Its resolution is the only certain end of it, and it never rejects. */
  async send(prompt: string, options: SendOptions = {}): Promise<TurnResult> {
    if (this.#busy) return turnFailure("That agent is still answering.");
    const setup = this.#setupFor(prompt, options.preface);
    if (!setup) return turnFailure("Unknown model");

    const turn = this.#newTurn(setup, options);
    this.#turn = turn;
    this.#busy = true;
    const result = await this.#run(turn).catch((error) => turnFailure(messageOf(error)));
    turn.settled = true;
    this.#busy = false;
    if (result.ok && this.sessionId && !turn.adopt && !turn.isCommand) this.standingSent = true;
    if (!turn.stopped || result.outcome === "stopped") return result;
    const { sessionId, exitCode } = result;
    return { ok: false, outcome: "stopped", sessionId, exitCode };
  }

  /**
   * Starts the chat's process, so that its next turn need not wait for that. `isBusy` tells whether a turn has begun
   * meanwhile, perhaps with another agent. It is asked when all waits are over.
   */
  async prewarm(isBusy = () => this.#busy): Promise<StartAhead> {
    const setup = this.#setupFor("");
    if (!setup) return { ok: false, skipped: "unknown-model" };
    const kept = this.#keptWay(setup);
    if (!kept?.runner.startAhead) return { ok: false, skipped: "not-warm" };
    if (!this.sessionId && !this.#settings.keptFor) return { ok: false, skipped: "no-chat" };
    await this.#services.settleIn();
    await this.#updateOf(setup);
    await setup.learnFacts();
    const owner = { sessionId: this.sessionId, chatId: this.#settings.keptFor };
    // A second process would not hear what the one at work adds to their session.
    if (isBusy() || kept.pool.isHeld(owner)) return { ok: false, skipped: "busy" };
    try {
      return kept.runner.startAhead(setup, kept.pool, owner);
    } catch {
      // The turn will fail in the same way, and say why.
      return { ok: false, skipped: "start-failed" };
    }
  }

  /** False when there is nothing to stop, or `preserveWorkers` forbids it: that is for stops the user did not ask for. */
  stop({ preserveWorkers = false } = {}): boolean {
    const turn = this.#running;
    if (!turn || (preserveWorkers && turn.guard.blocked)) return false;
    if (turn.stopped) return true;
    turn.stopped = true;
    this.#approvals.closeApprovals("stopped");
    turn.terminate?.();
    return true;
  }

  /** False when the request is not open, or when `decision` isn't one that a user can make. */
  answerApproval(requestId: string, decision: string, message = ""): boolean {
    return this.#approvals.answerApproval(requestId, decision, message);
  }

  /** Adds a message to the running turn, which carries on. */
  async join(message: JoinRequest): Promise<JoinAnswer> {
    if (!message.id || !message.text.trim()) return { ok: false, reason: "empty" };
    return this.#running?.liveJoin?.join(message) ?? { ok: false, reason: "no-turn" };
  }

  /** Ok only when the agent confirms that it has dropped the message. */
  async unjoin(id: string): Promise<UnjoinAnswer> {
    return this.#running?.liveJoin?.unjoin(id) ?? { ok: false, reason: "no-turn" };
  }

  get #running(): Turn | undefined {
    return this.#turn?.settled ? undefined : this.#turn;
  }

  async #run(turn: Turn): Promise<TurnResult> {
    const { setup } = turn;
    const engine = this.#engineOf(setup);
    const kept = this.#keptWay(setup);
    if (turn.adopt && !kept?.runner.adopts) {
      return turnFailure("Only a Claude or Grok chat reports background agents by itself.");
    }
    await untilStopped(turn, this.#services.settleIn());
    const update = !turn.adopt && !turn.stopped && this.#updateOf(setup);
    if (update) {
      turn.emit({ kind: "opening", program: CLI_FACTS[setup.choice.cli].label, isUpdating: true });
      await untilStopped(turn, update);
      turn.emit({ kind: "opening", program: "" });
    }
    if (turn.stopped) return stoppedBeforeStart(turn);
    if (kept && !turn.adopt) {
      await awaitAccess(turn, kept, () => this.#newTurn(setup, { adopt: true }));
      if (turn.stopped) return stoppedBeforeStart(turn);
    }
    const objection = await turn.objection?.();
    if (turn.stopped) return stoppedBeforeStart(turn);
    if (objection) return turnFailure(objection);
    this.#services.rememberSession(setup.choice.cli, this.sessionId);
    const runOneShot = () => runOnce(turn, engine.reader(setup, turn.sessionId), engine);
    return kept ? kept.runner.run(turn, kept.pool, runOneShot) : runOneShot();
  }

  #setupFor(words: string, preface = ""): TurnSetup | undefined {
    const choice = this.#services.models.findChoice(this.#settings.choiceId);
    // The choice comes from the chat's file, and a model that begins with a dash could pass for a flag.
    if (!choice || choice.model.startsWith("-")) return undefined;
    const input = {
      choice,
      services: this.#services,
      settings: this.#settings,
      standingSent: this.standingSent,
      isResumed: Boolean(this.sessionId || this.#settings.copyOf),
    };
    return turnSetup({ words, preface }, this.#engines[choice.cli], input);
  }

  #updateOf({ choice }: TurnSetup): Promise<unknown> | undefined {
    return this.#services.shell.updateOf(CLI_FACTS[choice.cli].command);
  }

  #engineOf({ choice }: TurnSetup): CliEngine {
    return this.#engines[choice.cli];
  }

  #keptWay(setup: TurnSetup) {
    const runner = this.#engineOf(setup).kept;
    const pool = this.#services.poolOf(setup.choice.cli);
    const isPassAhead = !this.#settings.warm && this.#settings.keptFor && runner?.startsPassesAhead;
    const isKept = isChatTurn(this.#settings) || runner?.runsEveryTurn || isPassAhead;
    if (!runner || !pool || !isKept) return undefined;
    const switchedOff = runner.oneShotSwitch && setup.env()[runner.oneShotSwitch] === "1";
    return switchedOff ? undefined : { runner, pool };
  }

  #newTurn(setup: TurnSetup, { images = [], attached = [], adopt = false, objection }: SendOptions): Turn {
    return {
      setup,
      images,
      attached,
      adopt,
      objection,
      approvals: this.#approvals,
      guard: new AgentInterruptGuard(this.#engineOf(setup).observeWork),
      sessionId: () => this.sessionId,
      emit: (event) => {
        if (event.kind === "session") {
          this.sessionId = event.sessionId;
          this.#services.rememberSession(setup.choice.cli, event.sessionId);
        }
        // No card may go on offering answers after its turn.
        if (event.kind === "done") this.#approvals.closeApprovals("ended");
        this.#tell(event);
      },
      isCommand: false,
      stopped: false,
      settled: false,
    };
  }

  /** A listener's fault must not leave a turn half way through one of its steps. */
  #tell(event: AgentEvent): void {
    try {
      this.emit("event", event);
    } catch (error) {
      this.#services.reportError("agent-event", error);
    }
  }
}
