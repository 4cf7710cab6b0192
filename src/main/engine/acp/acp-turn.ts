/** One turn on a process that speaks the Agent Client Protocol: open its session if it has none, set it up, and prompt. */
import { denyEndsTurn } from "../../../common/rules/approvals/approval-acp.ts";
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { INTERRUPT_GRACE_MS, LONG_BREAK_MS } from "../engine-constants.ts";
import type { KeptProcessPool } from "../processes/kept-process-pool.ts";
import { asWords, withStanding } from "../setup/standing-prompt.ts";
import { KeptTurn, type RunOneShot } from "../turn/kept-turn.ts";
import type { Turn } from "../turn/turn.ts";
import {
  answeredEnding,
  type Ending,
  failedEnding,
  interruptedEnding,
  lostSessionEnding,
  stoppedEnding,
  unansweredMessage,
} from "../turn/turn-result.ts";
import { AcpAsks } from "./acp-asks.ts";
import type { AcpCli } from "./acp-clis.ts";
import { unapprovedMessage } from "./acp-readers.ts";
import { type AcpRecords, acpStartsTurn, grokUpdateIn, sessionUpdateIn } from "./acp-records.ts";
import { type AcpAccess, AcpRefusal, type AcpServer } from "./acp-server.ts";
import type { SessionSettings } from "./acp-settings.ts";

const LOST_SESSION = /session\b.*\b(not found|does not exist)|(unknown|no such) session|^resource not found/i;

/** OpenCode opens a session whose project was moved, and then fails at every message. It says no more than this. */
const UNUSABLE_SESSION = /OpenCode service failure$/;

/** What a turn asks of its process. */
interface AcpPlan {
  cli: AcpCli;
  access: AcpAccess;
  settings: SessionSettings;
  /** The way out of a process that fails before it has the message, for a CLI that has one. */
  runOneShot?: RunOneShot;
  /** Runs the turn on a new process. Set if this one has been kept, and no background agent works in it. */
  startAnew?: RunOneShot;
}

export class AcpTurn extends KeptTurn {
  readonly #server: AcpServer;
  readonly #records: AcpRecords;
  readonly #asks: AcpAsks;
  readonly #plan: AcpPlan;
  readonly #keep: boolean;
  /** The CLI works on the turn. From here on it is never run again in another way. */
  #started: boolean;
  /** The agent has said or done something about the message, so nobody else may be sent it. */
  #hasBegun = false;
  /** Tells what the turn has used, in place of the figures in the answer to its prompt. */
  #countedUsage?: () => Promise<Fields>;

  constructor(turn: Turn, server: AcpServer, pool: KeptProcessPool, plan: AcpPlan) {
    const { cli } = plan;
    const { warm, lean } = turn.setup.settings;
    super(turn, server, pool, cli.reader(turn.setup));
    this.#server = server;
    this.#records = cli.records();
    this.#asks = new AcpAsks(turn, server, plan);
    this.#plan = plan;
    this.#keep = Boolean(warm && !lean);
    this.#started = turn.adopt;
  }

  protected async begin(): Promise<void> {
    const server = this.#server;
    // A report that the CLI began while it was parked comes before the answer to this turn's message.
    for (const record of server.pendingLines.splice(0)) server.deliver(record);
    const savedId = this.turn.sessionId();
    if (this.turn.adopt || !(await this.#prepare())) return;

    this.#started = true;
    this.#tellOfWaits();
    const answer = await server.prompt(this.#message());
    const used = await this.#countedUsage?.();
    if (this.over) return;
    if (answer.ok) {
      if (!this.turn.isCommand) server.owesRules = false;
      this.#endOn({ ...answer.result, ...used });
    } else if (savedId && !this.#hasBegun && UNUSABLE_SESSION.test(answer.error)) {
      this.finish(lostSessionEnding(this.turn));
    } else if (server.process.usable) {
      this.#readEnd({ ...used });
      this.#fail(answer.error);
    }
  }

  onRecord(notification: Fields): void {
    const { turn } = this;
    const sessionId = this.#server.sessionId;
    // Cursor plays the whole conversation again while it opens a saved session.
    if (!sessionId) return;
    turn.guard.observe(notification, { sessionId });
    const about = fieldsOf(notification.params).sessionId;
    if (about && about !== sessionId) return;

    const update = sessionUpdateIn(notification);
    this.#asks.hear(update);
    if (update.sessionUpdate === "current_mode_update") this.#server.mode = textOf(update.currentModeId);
    this.#hasBegun ||= acpStartsTurn(notification);
    if (this.#asks.refusal && acpStartsTurn(notification)) this.#asks.refusal.goneOn = true;
    this.#read(this.#records.of(notification));

    // No request of the app's waits for the end of a turn that Grok began by itself.
    const own = grokUpdateIn(notification);
    if (turn.adopt && own.sessionUpdate === "turn_completed") this.#endOn({ stopReason: own.stop_reason });
  }

  onRequest(request: Fields): boolean {
    this.#hasBegun = true;
    const call = fieldsOf(fieldsOf(request.params).toolCall);
    this.#read([{ type: "pause" }, ...(this.#records.beforeAsking?.(call) ?? [])]);
    return this.#asks.ask(request);
  }

  onClose(): void {
    const { name } = this.#server.cli;
    const { runOneShot } = this.#plan;
    this.#readRest();
    if (!this.#started && !this.interrupted && runOneShot) this.fallBack(runOneShot);
    else if (!this.turn.adopt || this.interrupted)
      this.finish(this.endingAtClose(`${name} stopped unexpectedly.`));
    else
      this.finish(
        failedEnding(this.turn, `${name} stopped before it finished reporting the background agent.`),
      );
  }

  protected terminate(): void {
    const { process } = this.#server;
    if (this.#started && this.#server.cancel()) this.after(INTERRUPT_GRACE_MS, () => process.kill());
    else process.kill();
  }

  protected override wrapUp(): void {
    this.#asks.cancelAll();
  }

  protected override fallBack(runOneShot: RunOneShot): void {
    this.#asks.cancelAll();
    super.fallBack(runOneShot);
  }

  /** False when the message is not to be sent: the turn has ended then, or the close of its process will end it. */
  async #prepare(): Promise<boolean> {
    const { turn } = this;
    const server = this.#server;
    const goesOn = () => !this.over && server.process.usable;
    let refusal = "";
    try {
      if (!server.sessionId) {
        turn.emit({ kind: "opening", program: server.cli.name });
        await server
          .open(turn.setup.settings.cwd, turn.sessionId())
          .finally(() => this.over || turn.emit({ kind: "opening", program: "" }));
      }
      if (goesOn()) await this.#plan.cli.configure(server, this.#plan.settings);
      if (goesOn()) await server.hearCommandsFor(turn.setup.words);
      if (goesOn()) this.#countedUsage = await this.#plan.cli.countUsage?.(server, turn.setup.settings.cwd);
    } catch (error) {
      if (!(error instanceof AcpRefusal)) throw error;
      refusal = error.message;
    }
    if (!goesOn()) return false;

    const { sessionId } = server;
    // Only now, so that a one-shot run in this one's place doesn't resume a session in which nothing was ever said.
    if (sessionId && sessionId !== turn.sessionId()) turn.emit({ kind: "session", sessionId });
    const { startAnew } = this.#plan;
    if (!sessionId) this.#notOpened(refusal);
    // The CLI reads its settings only when it starts. The user may have added the model since.
    else if (refusal && startAnew) this.fallBack(startAnew);
    else if (refusal) this.#fail(refusal);
    return goesOn();
  }

  #notOpened(refusal: string): void {
    const { turn } = this;
    const { runOneShot } = this.#plan;
    if (turn.sessionId() && LOST_SESSION.test(refusal)) this.finish(lostSessionEnding(turn));
    else if (runOneShot) this.fallBack(runOneShot);
    else this.finish(failedEnding(turn, refusal));
  }

  /**
   * Tells the user why the CLI's model service keeps the turn waiting. Not at once, since most waits are over
   * before anybody could read of them.
   */
  #tellOfWaits(said = ""): void {
    const { waitOf } = this.#plan.cli;
    if (!waitOf) return;
    this.after(LONG_BREAK_MS, async () => {
      const { settings, services } = this.turn.setup;
      const message = await waitOf(this.#server, settings.cwd, services.clock.now());
      if (this.over) return;
      if (message && message !== said && !this.turn.stopped) this.turn.emit({ kind: "retry", message });
      this.#tellOfWaits(message || said);
    });
  }

  #message(): Fields[] {
    const { owesRules, access } = this.#server;
    const { takesImages, runsTypedCommands } = this.#plan.cli;
    const mayRunOwn = !(runsTypedCommands && access.planning);
    const isCommand = this.#server.isCommand(this.turn.setup.words, mayRunOwn);
    const message = this.messageText(isCommand);
    if (isCommand && message.trim() === "/compact") this.turn.emit({ kind: "summed-up" });
    const text = isCommand ? message : asWords(withStanding(message, owesRules ? access.rules : ""));
    const images = takesImages ? this.turn.images : [];
    return [
      { type: "text", text },
      ...images.map(({ source }) => ({ type: "image", data: source.data, mimeType: source.media_type })),
    ];
  }

  #endOn(answer: Fields): void {
    const { turn } = this;
    const isCancelled = answer.stopReason === "cancelled";
    const { refusal } = this.#asks;
    const gaveUp = denyEndsTurn(turn.setup.choice.cli) && (isCancelled || !refusal?.goneOn);
    const endedByRefusal = gaveUp && refusal?.by;
    const isStop = endedByRefusal === "user" || (turn.adopt && isCancelled);
    // The words and the tokens count however the turn ended.
    this.#readEnd({ ...answer, ...((isStop || endedByRefusal) && { stopReason: "" }) });

    if (endedByRefusal === "app") this.#fail(unapprovedMessage(this.#server.cli.name));
    else if (isStop) this.#end(stoppedEnding(turn));
    else if (this.#isSilence(answer)) this.#fail(unansweredMessage(this.#server.cli.name));
    else this.#end(answeredEnding(turn, { error: this.reader.protocolError }));
  }

  /**
   * Whether the turn has ended without a word. OpenCode ends one like this if it took the message for a
   * command that it doesn't know.
   */
  #isSilence({ stopReason }: Fields): boolean {
    return stopReason === "end_turn" && !this.#hasBegun && !this.turn.adopt;
  }

  #readEnd(answer: Fields): void {
    this.#readRest();
    this.#read([{ type: "end", stopReason: answer.stopReason, ...this.#records.figures(answer) }]);
  }

  #readRest(): void {
    this.#read(this.#records.rest?.() ?? []);
  }

  #read(records: Fields[]): void {
    for (const record of records) this.reader.handleRecord(record);
  }

  /** OpenCode puts the protocol's name for any failure before the words of its model service. */
  #fail(error: string): void {
    this.#end(failedEnding(this.turn, error.replace(/^Internal error: /, "")));
  }

  #end(ending: Ending): void {
    this.finish(interruptedEnding(this.turn, this.limit.struck) ?? ending, {
      keep: this.#keep && !this.#server.inDoubt,
    });
  }
}
