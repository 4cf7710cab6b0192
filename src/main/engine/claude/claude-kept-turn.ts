/**
 * One chat turn on a kept Claude process.
 *
 * A `result` alone does not end it. Claude answers while background work still runs, and starts a turn of its own to
 * report on each piece, or to answer a message that was added late. So the chat's turn ends on a result after which
 * Claude owes nothing, or is released early when a watch will report on what is left.
 *
 * The process is parked only when it has nothing left that it could answer unseen. Otherwise it is ended, and the next
 * message resumes the session in a new one.
 */

import { claudeReply, type FileNow, fromClaude } from "../../../common/rules/approvals/approval-claude.ts";
import { type Fields, fieldsOf, numberOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import type { CancelTimer } from "../../base/clock.ts";
import type { ReturnReason } from "../agent-events.ts";
import { INTERRUPT_GRACE_MS, UNFINISHED_MESSAGE } from "../engine-constants.ts";
import type { KeptProcess } from "../processes/kept-process.ts";
import type { KeptProcessPool } from "../processes/kept-process-pool.ts";
import { accessOf } from "../setup/turn-argv.ts";
import { fileNow } from "../turn/file-now.ts";
import { KeptTurn } from "../turn/kept-turn.ts";
import type { JoinAnswer, JoinRequest, LiveJoin, Turn, UnjoinAnswer } from "../turn/turn.ts";
import { TurnAsks } from "../turn/turn-asks.ts";
import {
  answeredEnding,
  crashedEnding,
  type Ending,
  failedEnding,
  interruptedEnding,
  lostSessionEnding,
  naturalEnding,
  stoppedEnding,
  unansweredMessage,
} from "../turn/turn-result.ts";
import type { BackgroundWork } from "./background-end.ts";
import {
  asksToUseTool,
  claudeMessage,
  claudeStartsTurn,
  control,
  doneByCommand,
  isClaudeCommand,
  NOBODY_TO_ASK,
  NOT_ASKING,
  unasked,
} from "./claude-protocol.ts";
import { claudeReader } from "./claude-reader.ts";
import { readingIn, ruleForClaude } from "./claude-rule.ts";
import { UnreadJoins } from "./claude-turn-joins.ts";
import { isLostSession, startFailureIn } from "./start-failures.ts";

export class ClaudeKeptTurn extends KeptTurn implements LiveJoin {
  readonly #work: BackgroundWork;
  readonly #asks: TurnAsks;
  readonly #joins: UnreadJoins;

  /** The tasks that Claude last listed as running. */
  #background: Fields[] = [];
  /** The turn's message was written, or it has none. From now on, Claude's words can be the answer. */
  #asked = false;
  /** The answer to that message has come, and not just a report of earlier work. */
  #ownResultSeen = false;
  /** Claude is between two turns of its own. */
  #resting = false;
  #answered = false;
  /** The mode in which Claude runs is below full access, whatever it was started with. */
  #isBelowFull = false;
  /** For the user, when the message could not be written. */
  #unsent = "";
  #skippedEmpty = false;
  #withdrawing?: Promise<void>;
  #cancelQuiet?: CancelTimer;
  #returnReason: ReturnReason = "closed";

  constructor(turn: Turn, entry: KeptProcess, pool: KeptProcessPool) {
    const stream = claudeReader(turn.setup);
    super(turn, entry, pool, stream);
    this.#work = stream.work;
    this.#asks = new TurnAsks(turn);
    this.#mayRead(turn.attached);
    this.#joins = new UnreadJoins(turn, entry);
  }

  protected async begin(): Promise<void> {
    const { turn, entry } = this;
    this.#asked = turn.adopt;
    for (const record of entry.pendingLines.splice(0)) entry.deliver(record);
    if (!this.#asked && !turn.stopped) {
      const text = this.messageText(isClaudeCommand(turn.setup.words));
      if (!entry.send(claudeMessage(text, turn.images))) {
        this.#unsent = "Tamsel could not send the message to Claude.";
        entry.process.kill();
      }
    }
    this.#asked = true;
    turn.liveJoin = this;
  }

  async join(message: JoinRequest): Promise<JoinAnswer> {
    if (this.turn.stopped || !this.entry.process.usable) return { ok: false, reason: "no-turn" };
    if (!this.#joins.add(message)) return { ok: false, reason: "closed" };
    this.#mayRead(message.attached);
    // Claude starts a turn for the message at once, so the quiet timer now waits for that turn.
    if (this.#resting) this.#reconsider();
    return { ok: true };
  }

  #mayRead(paths: readonly string[] = []): void {
    for (const path of paths) this.#asks.allowed.add(readingIn(path));
  }

  async unjoin(id: string): Promise<UnjoinAnswer> {
    if (!(await this.#joins.takeBack(id))) return { ok: false, reason: "read" };
    this.#reconsider();
    return { ok: true };
  }

  onRequest(record: Fields): boolean {
    if (!asksToUseTool(record)) return false;
    const { entry, turn } = this;
    const { maskSecrets, cwd } = turn.setup.settings;
    const request = fieldsOf(record.request);
    if (!turn.stopped && !this.#mayAsk) {
      entry.respond(record, unasked(record, NOT_ASKING));
      return true;
    }
    this.#asks.ask(record.request_id, {
      card: () => {
        const { file_path, notebook_path } = fieldsOf(request.input);
        const now = fileNow(textOf(file_path ?? notebook_path), cwd);
        // Claude also names files inside the project here. The card warns only of one outside.
        const blocked_path = holdsPath(cwd, textOf(request.blocked_path)) ? "" : request.blocked_path;
        const shown = fieldsOf(maskSecrets({ ...request, blocked_path, now }));
        return fromClaude(shown, shown.now as FileNow, this.#asks.place.page);
      },
      rule: (place) => ruleForClaude(request, { place, allowed: this.#asks.allowed }),
      respond: (decision, message) => {
        entry.respond(record, claudeReply(request, decision, message));
        return decision;
      },
      refuse: () => entry.respond(record, unasked(record, NOBODY_TO_ASK)),
    });
    return true;
  }

  onRecord(record: Fields): void {
    if (record.type === "control_cancel_request") {
      this.#asks.withdraw(record.request_id);
    } else if (this.#joins.isEcho(record)) {
      this.#goesOn();
      this.#joins.markRead(record);
    } else if (isLostSession(record)) {
      this.#finish(lostSessionEnding(this.turn), "closed");
    } else if (record.type === "result") {
      this.#onResult(record);
    } else {
      // A hook of the user's has refused an addition. It comes back to the chat, is sent by itself, and is told of then.
      if (record.subtype === "informational" && this.#answered) return;
      if (record.type === "assistant" || doneByCommand(record)) this.#answered = true;
      if (record.subtype === "background_tasks_changed") this.#background = recordsOf(record.tasks);
      if (claudeStartsTurn(record)) {
        const { permissionMode = "bypassPermissions" } = record;
        this.#isBelowFull = permissionMode !== "bypassPermissions";
        this.#goesOn();
      }
      this.reader.handleRecord(record);
      this.#awaitWhatIsOwed();
    }
  }

  onClose(): void {
    const { protocolDone } = this.reader;
    const silence = protocolDone ? "The agent stopped unexpectedly." : UNFINISHED_MESSAGE;
    const { stderr, exitError, startFailure: neverStarted } = this.entry.process;
    // A message can't be written to a Claude that never started, or has just ended. That reason says more.
    const unsent = neverStarted || stderr.trim() ? "" : this.#unsent;
    const protocolError = this.entry.endedBecause || this.reader.protocolError || unsent;
    const startFailure = this.#answered ? undefined : startFailureIn(stderr, this.turn);
    const ending = exitError && !protocolError ? crashedEnding : failedEnding;
    const failure = startFailure ?? ending(this.turn, protocolError || exitError || silence);
    this.#finish(interruptedEnding(this.turn, this.limit.struck) ?? failure, "closed");
  }

  #onResult(record: Fields): void {
    // `total_cost_usd` is a running total. An older Claude gives no other figure, so the reader gets this
    // turn's share of it.
    const total = Math.max(this.entry.costTotal, numberOf(record.total_cost_usd));
    const share = total - this.entry.costTotal;
    this.entry.costTotal = total;

    const isEmpty = !this.#answered && isEmptyClaudeResult(record);
    // A report of earlier work can't stand in for the answer to a new message.
    const isReport = fieldsOf(record.origin).kind === "task-notification" && !this.turn.adopt;
    this.#ownResultSeen ||= this.#asked && !isEmpty && !isReport;

    if (isEmpty && !this.turn.stopped) {
      this.#skippedEmpty = true;
      this.#afterQuiet(() => this.#endTurn());
      return;
    }
    this.reader.handleRecord({ ...record, total_cost_usd: share });
    // Before its own result the message is still in Claude's queue, even after an interrupt.
    this.#resting = this.#ownResultSeen;
    // Asked again, because a listener may have stopped the turn on the events just now.
    if (this.turn.stopped) void this.#endStopped();
    else this.#reconsider();
  }

  /** Claude is at work again, so its last answer is still to come. */
  #goesOn(): void {
    this.#resting = false;
    this.#work.hasUnreadReport = false;
    this.#stopQuiet();
  }

  /**
   * Ends the turn, or waits for what Claude still owes. Called when it has answered, and when the unread
   * messages change after that.
   */
  #reconsider(): void {
    if (!this.#waitsOnClaude) return;
    this.#stopQuiet();
    if (this.#joins.any || this.#hasBackgroundWork || this.#work.hasUnreadReport) this.#awaitWhatIsOwed();
    else this.#endTurn();
  }

  #awaitWhatIsOwed(): void {
    if (!this.#waitsOnClaude) return;
    if (this.#releasable) {
      const { protocolError: error } = this.reader;
      this.#finish(answeredEnding(this.turn, { agentsLeft: true, error }), "ended", { keep: true });
    } else if (this.#cancelQuiet) {
      return;
    } else if (this.#joins.any) {
      this.#afterQuiet(() => void this.#joins.withdraw("unread").then(() => this.#reconsider()));
    } else if (this.#background.length === 0) {
      // The list empties a moment before Claude starts the turn that reports the work. But it may never start it.
      this.#afterQuiet(() => this.#endTurn());
    }
  }

  get #waitsOnClaude(): boolean {
    return this.#resting && !this.turn.settled && !this.turn.stopped && !this.limit.struck;
  }

  get #hasBackgroundWork(): boolean {
    return this.#background.length > 0 || this.#work.pendingTasks.size > 0;
  }

  get #releasable(): boolean {
    if (this.#joins.any || this.#mayBeAsked) return false;
    return Boolean(this.entry.watch?.releasable(this.#background, [...this.#work.pendingTasks]));
  }

  /** A card needs a turn that shows it, and an agent in the background may ask at any time. A command there never does. */
  get #mayBeAsked(): boolean {
    if (!this.#mayAsk) return false;
    return this.#asks.any || this.#background.some(({ task_type }) => task_type !== "local_bash");
  }

  /**
   * Whether Claude's questions become cards. The level of its process decides: a message that waits for Claude's
   * report, and shows it, may have another. A company can forbid full access, and then Claude asks there too.
   */
  get #mayAsk(): boolean {
    const { full, asking } = accessOf(this.entry.firstAccess ?? {});
    return asking !== undefined || (full && this.#isBelowFull);
  }

  #afterQuiet(act: () => void): void {
    const { services, settings } = this.turn.setup;
    this.#stopQuiet();
    this.#cancelQuiet = services.clock.after(settings.warmQuietMs, () => {
      this.#cancelQuiet = undefined;
      if (!this.limit.struck) act();
    });
  }

  #stopQuiet(): void {
    this.#cancelQuiet?.();
    this.#cancelQuiet = undefined;
  }

  #endTurn(): void {
    const unanswered = this.#skippedEmpty && !this.#answered ? { message: unansweredMessage("Claude") } : {};
    const shortfall = { ...unanswered, ...this.#work.backgroundEnd("ended the turn") };
    const ending = naturalEnding(this.turn, shortfall, this.reader.protocolError);
    this.#finish(ending, "ended", { keep: !shortfall.message });
  }

  protected terminate(): void {
    const { process } = this.entry;
    this.#stopQuiet();
    // An interrupt would stop the background work too, and leave Claude reports to make.
    if (this.#hasBackgroundWork || !process.usable) {
      process.kill();
      return;
    }
    // First, since an interrupted Claude goes on with the next message that it has.
    this.#withdrawing = this.#joins.withdraw("stopped");
    if (!this.#resting) this.#interrupt();
    if (this.#resting) void this.#endStopped();
  }

  #interrupt(): void {
    const kill = () => {
      if (!this.turn.settled) this.entry.process.kill();
    };
    this.after(INTERRUPT_GRACE_MS, kill);
    void control(this.entry, { subtype: "interrupt" }).then((answer) => answer.ok || kill());
  }

  async #endStopped(): Promise<void> {
    await this.#withdrawing;
    this.#finish(stoppedEnding(this.turn), "stopped", { keep: this.#resting && !this.#hasBackgroundWork });
  }

  #finish(ending: Ending, reason: ReturnReason, { keep = false } = {}): void {
    this.#returnReason = reason;
    this.finish(ending, { keep: keep && !this.#joins.unsafe && !this.#joins.any });
  }

  protected override wrapUp(): void {
    this.#stopQuiet();
    this.#asks.refuseAll();
    this.#joins.returnAll(this.turn.stopped ? "stopped" : this.#returnReason);
  }
}

/**
 * The answer to a turn that Claude never ran. After its process was ended with a background shell still running, a
 * resumed Claude sends this first, and then starts the real turn.
 */
function isEmptyClaudeResult(result: Fields): boolean {
  return !result.is_error && result.num_turns === 0 && !textOf(result.result).trim();
}
