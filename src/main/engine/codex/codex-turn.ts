/** One chat turn on a kept Codex process. */
import { resolve } from "node:path";
import type { Decision } from "../../../common/rules/approvals/approval-card.ts";
import {
  askedTool,
  BROWSER_SERVER,
  codexAnswer,
  fromCodex,
} from "../../../common/rules/approvals/approval-codex.ts";
import { type Fields, fieldsOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { COPIED_THREAD_NOTE, INTERRUPT_GRACE_MS, LONG_BREAK_MS, UNNAMED_ERROR } from "../engine-constants.ts";
import type { KeptProcessPool } from "../processes/kept-process-pool.ts";
import type { Answer } from "../processes/line-protocol.ts";
import { accessOf } from "../setup/turn-argv.ts";
import type { TurnSetup } from "../setup/turn-setup.ts";
import type { StandingRule } from "../turn/allowed-for-chat.ts";
import { browserRule } from "../turn/browser-rule.ts";
import { fileNow } from "../turn/file-now.ts";
import { KeptTurn, type RunOneShot } from "../turn/kept-turn.ts";
import { standingRule, toolRule } from "../turn/standing-rule.ts";
import { startsOthersIn } from "../turn/start-up-paths.ts";
import type { JoinAnswer, JoinRequest, LiveJoin, Turn, UnjoinAnswer } from "../turn/turn.ts";
import { TurnAsks } from "../turn/turn-asks.ts";
import { answeredEnding, type Ending, failedEnding, interruptedEnding } from "../turn/turn-result.ts";
import type { WorkPlace } from "../turn/work-place.ts";
import { codexTurnLimits, refusalOfLimits } from "./codex-access.ts";
import { codexErrorWords, codexReader, codexServerItem } from "./codex-reader.ts";
import { type CodexServer, codexTokens, TOKEN_USAGE } from "./codex-server.ts";

export class CodexTurn extends KeptTurn implements LiveJoin {
  readonly #server: CodexServer;
  readonly #runOneShot: RunOneShot;
  readonly #asks: TurnAsks;
  /** Messages that were added, and that Codex has not put into the thread yet. */
  readonly #joins = new Set<string>();
  /** What Codex has written of a message that it hasn't finished. */
  #halfWritten = "";
  /** File changes by their item, because the request to approve a change names only its item. */
  readonly #changes = new Map<unknown, unknown>();
  readonly #used = codexTokens({});
  /** The message was written, so the turn can't be run again in another way. */
  #sent = false;
  #turnId = "";
  /** Codex has said that its turn began. Before that it takes no interrupt, though it has named the turn. */
  #running = false;
  #completed = false;
  /** Resolves when Codex has completed its turn, or when the chat's turn ends without that. */
  #completion = Promise.withResolvers<void>();
  /** Ends the chat's turn. Set when Codex has completed its own. */
  #end?: () => void;
  #lastError: Fields = {};
  /** Set while Codex can't reach its service. `said` is what it says about that. */
  #break?: { said: string; isLong: boolean };
  /** The last start of another Codex turn within the chat's turn, for a message that joined late. */
  #startingAnew?: Promise<unknown>;

  constructor(turn: Turn, server: CodexServer, pool: KeptProcessPool, runOneShot: RunOneShot) {
    super(turn, server, pool, codexReader(turn.setup));
    this.#server = server;
    this.#runOneShot = runOneShot;
    this.#asks = new TurnAsks(turn);
  }

  protected async begin(): Promise<void> {
    const { turn } = this;
    const opened = (await this.#server.opened) && (await this.#server.openForTurn());
    if (this.over || this.interrupted) return;
    if (!opened) return this.fallBack(this.#runOneShot);
    const { sessionId } = this.#server;
    const before = turn.sessionId();
    if (sessionId !== before) turn.emit({ kind: "session", sessionId });
    if (before && sessionId !== before) turn.emit({ kind: "note", text: COPIED_THREAD_NOTE });
    if (turn.stopped) return;

    this.#sent = true;
    const answer = await this.#start(turn.setup.turnPrompt);
    if (!answer.ok) this.failOn({ ...answer, error: refusalOfLimits(answer.error) || answer.error });
  }

  async #start(text: string, clientUserMessageId?: string) {
    const input = [{ type: "text", text }];
    const settings = codexTurnSettings(this.turn.setup);
    const answer = await this.#request("turn/start", { input, clientUserMessageId, ...settings });
    if (answer.ok) this.#turnId ||= textOf(fieldsOf(answer.result.turn).id);
    return answer;
  }

  protected terminate(): void {
    const kill = () => this.entry.process.kill();
    // Only its helpers are left, which an interrupt of this thread would not reach.
    if (this.#completed) kill();
    else if (this.#sent) this.after(INTERRUPT_GRACE_MS, kill);
    else kill();
    if (this.#running) void this.#interrupt();
  }

  /**
   * Codex accepts a message at once, but puts it into the thread only after its present step. An answer that it is
   * writing is no step: Codex breaks it off, never delivers what it had written, and forgets it. The user has read
   * that, and may refer to it, so Codex gets it back.
   */
  async join({ id, text }: JoinRequest): Promise<JoinAnswer> {
    if (this.#startingAnew) await this.#startingAnew;
    if (this.interrupted || this.over) return { ok: false, reason: "no-turn" };
    this.#joins.add(id);
    const cutOff = this.#halfWritten.trim();
    const lead = cutOff && `This cut off what you were writing, which the user has read:\n\n${cutOff}\n\n`;
    const input = [{ type: "text", text: lead + text }];
    const steer = { expectedTurnId: this.#turnId, input, clientUserMessageId: id };
    const isNew = this.#completed;
    const answer = await (isNew ? this.#startAnew(text, id) : this.#request("turn/steer", steer));
    if (!answer.ok && !isNew && this.#mayStillBeAsked()) {
      // Codex has just given its last answer, so it refused the message. Its helpers may work for hours yet,
      // so the message then begins another Codex turn.
      await this.#completion.promise;
      return this.#joins.has(id) ? this.join({ id, text }) : { ok: true };
    }
    // A message that has left `#joins` was reported already, as read or as given back.
    if (answer.ok || !this.#joins.delete(id)) return { ok: true };
    return { ok: false, reason: answer.closed ? "closed" : "refused" };
  }

  /**
   * Begins another Codex turn within the chat's turn. Codex has answered, and only its helpers still hold
   * that turn, perhaps for hours.
   */
  async #startAnew(text: string, id: string): Promise<Answer> {
    const end = this.#end;
    this.#end = undefined;
    this.#completed = false;
    this.#completion = Promise.withResolvers();
    this.#running = false;
    this.#turnId = "";
    const starting = this.#start(text, id);
    this.#startingAnew = starting;
    const answer = await starting;
    if (!answer.ok) {
      this.#completed = true;
      this.#completion.resolve();
      this.#end = end;
      this.#endOnceUnasked();
    }
    return answer;
  }

  async unjoin(): Promise<UnjoinAnswer> {
    return { ok: false, reason: "read" };
  }

  onRequest(request: Fields): boolean {
    const { settings } = this.turn.setup;
    const { maskSecrets, cwd } = settings;
    if (!accessOf(settings).asking) return false;
    const method = textOf(request.method);
    const params = fieldsOf(request.params);
    const changes = recordsOf(this.#changes.get(params.itemId)).map((change) =>
      fieldsOf(change.kind).type === "add" ? { ...change, now: fileNow(textOf(change.path), cwd) } : change,
    );
    const { page } = this.#asks.place;
    const card = fromCodex(method, fieldsOf(maskSecrets(params)), maskSecrets(changes), page);
    if (!card) return false;
    const respond = (decision: Decision) => {
      this.entry.respond(request, codexAnswer(method, decision));
      return decision;
    };
    this.#asks.ask(request.id, {
      card: () => card,
      rule: (place) => ruleFor(method, params, changes, place),
      respond,
      refuse: () => respond("deny"),
    });
    return true;
  }

  onRecord(record: Fields): void {
    const { method } = record;
    const params = fieldsOf(record.params);
    const item = fieldsOf(params.item);
    // The cards of the thread's background agents are this turn's too.
    if (method === "serverRequest/resolved") this.#asks.withdraw(params.requestId);
    if (method === "item/started" && item.type === "fileChange") this.#changes.set(item.id, item.changes);
    this.turn.guard.observe(record);
    if (method === "turn/completed") this.#endOnceUnasked();

    const turnId = textOf(params.turnId ?? fieldsOf(params.turn).id);
    if (!this.#sent || this.#completed || (params.threadId ?? this.entry.sessionId) !== this.entry.sessionId)
      return;
    if (method === "turn/started" && !this.#running) this.#began(turnId);
    // A command of an earlier turn may end only now, and a resumed thread repeats its last figures.
    if (turnId && turnId !== this.#turnId) return;

    if (item.type === "agentMessage" || item.type === "userMessage") this.#halfWritten = "";
    if (method === "item/agentMessage/delta") this.#showWords(textOf(params.delta));
    else if (method === "item/started") this.#itemStarted(item);
    else if (method === "item/completed") this.#itemCompleted(item);
    else if (method === TOKEN_USAGE) this.#count(fieldsOf(params.tokenUsage));
    else if (method === "error" && params.willRetry) this.#triesAgain(textOf(fieldsOf(params.error).message));
    else if (method === "error") this.#lastError = fieldsOf(params.error);
    else if (method === "turn/completed") void this.#turnCompleted(fieldsOf(params.turn));
  }

  onClose(): void {
    if (this.#sent || this.interrupted) this.finish(this.endingAtClose("Codex stopped unexpectedly."));
    else this.fallBack(this.#runOneShot);
  }

  protected override wrapUp(): void {
    const { turn } = this;
    this.#asks.refuseAll();
    const reason = turn.stopped ? "stopped" : this.#completed ? "ended" : "closed";
    for (const id of this.#joins) turn.emit({ kind: "join-returned", id, reason });
    this.#joins.clear();
    this.#completion.resolve();
    if (this.#used.input || this.#used.output)
      turn.emit({ kind: "usage", ...this.#used, totalAfter: this.#server.threadUsage });
    for (const request of this.#server.helperRequests.splice(0)) turn.emit({ kind: "usage", ...request });
  }

  #began(turnId: string): void {
    this.#turnId ||= turnId;
    if (turnId !== this.#turnId) return;
    this.#running = true;
    if (this.turn.stopped) void this.#interrupt();
    else this.turn.liveJoin = this;
  }

  #showWords(text: string): void {
    this.#halfWritten += text;
    if (text && !this.turn.stopped) this.turn.emit({ kind: "delta", channel: "text", text });
  }

  /**
   * Tells the user of a lost connection once it lasts. Most are over before anybody could read of them, but
   * without a network Codex tries for ever.
   */
  #triesAgain(said: string): void {
    const known = this.#break;
    const present = Object.assign(known ?? { isLong: false }, { said });
    this.#break = present;
    const tell = () => {
      if (this.#break === present && !this.turn.stopped)
        this.turn.emit({ kind: "retry", message: present.said });
    };
    if (present.isLong) tell();
    if (known) return;
    this.after(LONG_BREAK_MS, () => {
      present.isLong = true;
      tell();
    });
  }

  #itemStarted(item: Fields): void {
    if (this.#break) this.turn.emit({ kind: "retry", message: this.#break.said, recovered: true });
    this.#break = undefined;
    this.reader.handleRecord({ type: "item.started", item });
  }

  #itemCompleted(item: Fields): void {
    const id = textOf(item.clientId);
    if (item.type === "userMessage" && this.#joins.delete(id)) this.turn.emit({ kind: "joined", id });
    else this.reader.handleRecord({ type: "item.completed", item: codexServerItem(item) });
  }

  /** Adds up the tokens that the thread itself uses in the turn. */
  #count({ last, total }: Fields): void {
    if (total && this.#server.isRepeated(this.#server.sessionId, total)) return;
    const { input, output, cacheRead } = codexTokens(last);
    for (const field of ["input", "output", "cacheRead", "cacheWrite"] as const)
      this.#used[field] += codexTokens(last)[field];
    if (input || output)
      this.turn.emit({ kind: "usage-live", input: Math.max(0, input - cacheRead), output });
  }

  async #turnCompleted({ status, error }: Fields): Promise<void> {
    this.#completed = true;
    this.#completion.resolve();
    // Codex might read an unread message in its next turn, though the chat has sent it again. Such a process
    // isn't kept.
    const keep = this.#joins.size === 0;
    const interrupted = interruptedEnding(this.turn, this.limit.struck);
    if (!interrupted) {
      this.#end = () => this.finish(this.#ending(status, error), { keep });
      return this.#endOnceUnasked();
    }
    // An interrupt leaves the turn's commands running. The end of the process ends them too.
    const mayKeep = keep && !this.#server.hadHelpers;
    const cleaned = mayKeep && (await this.#request("thread/backgroundTerminals/clean")).ok;
    if (cleaned) this.finish(interrupted, { keep });
    else this.entry.process.kill();
  }

  #endOnceUnasked(): void {
    if (!this.#mayStillBeAsked()) this.#end?.();
  }

  /** Helpers that still work may ask, and only a turn can show their cards. */
  #mayStillBeAsked(): boolean {
    return accessOf(this.turn.setup.settings).asking === "ask" && this.#server.helpersAtWork.size > 0;
  }

  #ending(status: unknown, error: unknown): Ending {
    const { turn } = this;
    if (status === "completed") return answeredEnding(turn);
    if (status === "interrupted") return failedEnding(turn, "Codex stopped the turn before it finished.");
    const message = textOf(fieldsOf(error).message || this.#lastError.message);
    return failedEnding(turn, codexErrorWords(message) || UNNAMED_ERROR);
  }

  async #interrupt(): Promise<void> {
    const answer = await this.#request("turn/interrupt", { turnId: this.#turnId });
    if (!answer.ok && !this.#completed) this.entry.process.kill();
  }

  #request(method: string, params: Fields = {}) {
    return this.entry.request({ method, params: { threadId: this.entry.sessionId, ...params } }, 0);
  }
}

/** Every turn names all of these, because a thread keeps what its last turn had, whatever the command line says. */
function codexTurnSettings({ settings, choice, effort, facts, services: { models } }: TurnSetup): Fields {
  const { fast = false, ultrafast } = settings;
  const { asking } = accessOf(settings);
  return {
    model: choice.model,
    effort,
    serviceTier: models.codexServiceTier(choice.id, fast, ultrafast),
    approvalPolicy: asking ? "on-request" : "never",
    ...(asking && { approvalsReviewer: asking === "auto" ? "auto_review" : "user" }),
    ...codexTurnLimits(settings),
    // Codex passes these instructions on when they are new or have changed.
    additionalContext: facts.words
      ? { "project-instructions": { kind: "application", value: facts.words } }
      : undefined,
  };
}

function ruleFor(method: string, params: Fields, changes: Fields[], place: WorkPlace): StandingRule | null {
  const { cwd, home } = place;
  const tool = askedTool(method, params);
  if (tool && params.serverName === BROWSER_SERVER)
    return browserRule(fieldsOf(fieldsOf(params._meta).tool_params), place.page);
  if (tool) return toolRule(tool);
  const asked = fromCodex(method, params);
  if (asked?.kind === "command") return standingRule(asked, place);
  const paths = changes.map(({ path }) => resolve(cwd, textOf(path)));
  const isUsual = changes.every(({ path, kind }) => {
    const { type, move_path } = fieldsOf(kind);
    return path && type !== "delete" && !move_path;
  });
  if (paths.length === 0 || !isUsual || paths.some((path) => startsOthersIn(cwd, path, home))) return null;
  return { covers: paths.map((path) => `edit ${realPathIfMade(path)}`), words: "edits of these files" };
}
