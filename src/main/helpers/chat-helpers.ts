/** All that the app keeps of one chat's helpers: the watch over them, their rows, and the turns that report on them. */
import { createHash } from "node:crypto";
import { basename } from "node:path";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import type { HelperAgentView, WaitItem } from "../../common/contract/records/chat-work.ts";
import type { AgentCli } from "../../common/contract/records/clis.ts";
import { taskLabel } from "../../common/rules/helpers/task-label.ts";
import type { Fields } from "../../common/rules/loose-json.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import type { ReportError } from "../base/reporting.ts";
import type { Chats } from "../chats/index.ts";
import { type AgentEvent, type Engine, readClaudeEvent } from "../engine/index.ts";
import type { Turn, TurnHooks, Turns } from "../turns/index.ts";
import { HelperRows } from "./rows/helper-rows.ts";
import { WatchedRows } from "./rows/watched-rows.ts";
import { ChatWatch } from "./watch/chat-watch.ts";
import { FOLLOWERS } from "./watch/followers.ts";
import type { ReportItem } from "./watch/report-queue.ts";
import type { WatchedHelper } from "./watch/watched-helper.ts";

/** Claude starts the turn that reports on a helper 0.3 s after that one's end, or never. */
const UNCLAIMED_MS = 10_000;

export interface ChatHelpersParts {
  chats: Chats;
  engine: Engine;
  turns: Turns;
  clock: Clock;
  reportError: ReportError;
  /** What the chat's process has printed, before anything is made of it. */
  onRecord(chat: ChatHelpers, record: Fields): void;
  onChange(chat: ChatHelpers): void;
}

export class ChatHelpers {
  address: ChatAddress;
  readonly #parts: ChatHelpersParts;
  readonly #rows: HelperRows;
  readonly #watchedRows: WatchedRows;
  #watch?: ChatWatch;
  /** The newest turn. Its way to write rows, and its secrets, hold on after it. */
  #turn?: Pick<Turn, "rows" | "redact">;
  #saidWaiting = "[]";
  #cancelUnclaimed?: CancelTimer;

  constructor(address: ChatAddress, parts: ChatHelpersParts) {
    this.address = address;
    this.#parts = parts;
    this.#rows = new HelperRows(parts.clock);
    this.#watchedRows = new WatchedRows(parts.clock);
  }

  /** Undefined for a CLI whose helpers can't be followed, and while helpers of another one still work in the chat. */
  watchFor(cli: AgentCli | ""): ChatWatch | undefined {
    if (this.#watch?.cli === cli) return this.#watch;
    const follow = cli && FOLLOWERS[cli];
    const former = this.#watch;
    if (!follow || former?.busy()) return undefined;
    const { engine, clock, reportError, onRecord } = this.#parts;
    // The turn that it has begun meanwhile would be seen by nobody, like those that it begins from now on.
    if (former?.hasOwnTurn) engine.dropAdoptable(former.cli, former.sessionId, this.address.chatId);
    const watch: ChatWatch = new ChatWatch(cli, follow, {
      clock,
      reportError,
      userStops: engine.userStops,
      onRecord: (record) => {
        onRecord(this, record);
        this.#followRows(record);
      },
      // What a helper does next may come at once, long before the chat's turn is closed.
      onReleased: () => this.#turnEnds(),
      onChange: () => this.#changed(),
      onOwnTurn: () => {
        if (watch === this.#watch) this.#reportWaiting();
        // The chat has gone on to another agent, and nobody would see that turn.
        else engine.dropAdoptable(cli, watch.sessionId, this.address.chatId);
      },
    });
    this.#watch = watch;
    return watch;
  }

  get watch(): ChatWatch | undefined {
    return this.#watch;
  }

  /** Helpers work, or the chat is still to hear of one. */
  get areOut(): boolean {
    return Boolean(this.#watch?.busy() || this.#watch?.hasOwnTurn) || this.waiting().length > 0;
  }

  begin(turn: Turn): TurnHooks {
    this.address = turn.address;
    this.#turn = turn;
    turn.onDispose(() => {
      const { rows, redact } = turn;
      if (this.#turn === turn) this.#turn = { rows, redact };
      // The turn still counts as running here.
      setImmediate(() => this.#reportWaiting());
    });
    return {
      brief: () => this.#toldOfWork(turn.chat),
      onEvent: (event) => this.#rows.onTurnEvent(event, turn.rows),
      beforeClosingRow: () => this.#turnEnds(),
    };
  }

  logOf(messageId: string) {
    return this.#rows.logOf(messageId);
  }

  /** What the chat goes on with by itself. */
  waiting(): WaitItem[] {
    if (!this.#watch) return [];
    const { running, reports } = this.#watch.table;
    const itemOf = ({ name, kind, startedAt }: WatchedHelper | ReportItem): WaitItem => ({
      name: taskLabel(this.masked(name)),
      shell: kind === "shell",
      startedAt,
    });
    return [
      ...running.filter(({ foreground }) => !foreground).map(itemOf),
      ...reports.all.map((item) => ({ ...itemOf(item), report: true as const })),
    ];
  }

  views(): HelperAgentView[] {
    return [...(this.#watch?.table.helpers.values() ?? [])].map((helper) => this.#viewOf(helper));
  }

  find(id: string): WatchedHelper | undefined {
    const helpers = [...(this.#watch?.table.helpers.values() ?? [])];
    return helpers.find(({ taskId }) => this.idOf(taskId) === id);
  }

  idOf(taskId: string): string {
    return createHash("sha256").update(`agent\0${this.address.chatId}\0${taskId}`).digest("hex").slice(0, 24);
  }

  clearEnded(ids?: readonly string[]): number {
    return this.#watch?.table.clearEnded(({ taskId }) => ids?.includes(this.idOf(taskId)) ?? true) ?? 0;
  }

  dispose(): void {
    this.#cancelUnclaimed?.();
  }

  /** A thread that begins as a copy has work in its history that runs in another process, and takes it for lost. */
  #toldOfWork(chat: ChatRecord): string | undefined {
    const running = this.waiting().filter(({ report }) => !report);
    if (running.length === 0 || !this.#parts.chats.threadToCopy(chat)) return undefined;
    const names = running.map(({ name }) => `"${name}"`).join(", ");
    return `Still running in the background of this conversation, whatever a notice says: ${names}. You can't reach it with your own tools for such work.\n\n`;
  }

  #viewOf(helper: WatchedHelper): HelperAgentView {
    const { taskId, kind, status, lost, foreground, startedAt, endedAt, tokens, tokenBasis, tools } = helper;
    const { repoPath, chatId } = this.address;
    const { cli, canStop } = this.#watch!;
    return {
      id: this.idOf(taskId),
      kind: "agent",
      shell: kind === "shell",
      cli,
      canStop,
      name: this.masked(helper.name),
      activity: this.masked(helper.activity),
      status: lost ? "lost" : status,
      running: status === "running",
      foreground,
      startedAt,
      endedAt,
      tokens,
      tokenBasis,
      tools,
      messageId: this.#messageIdOf(helper),
      repoPath,
      projectName: basename(repoPath),
      chatId,
      chatTitle: "",
    };
  }

  #messageIdOf(helper: WatchedHelper): string {
    return this.#watchedRows.messageIdOf(helper) || this.#rows.messageIdOf(helper);
  }

  masked(text: string): string {
    return this.#turn?.redact(text) ?? text;
  }

  #changed(): void {
    const { turns, onChange } = this.#parts;
    const watch = this.#watch!;
    if (watch.cli === "claude") this.#syncHeldRows(watch);
    else if (this.#turn) this.#watchedRows.sync(watch.table, this.#turn);
    onChange(this);
    this.#sayWaiting();
    setImmediate(() => this.#reportWaiting());
    if (!this.areOut) turns.workEnded(this.address.chatId);
  }

  /** A turn's own helpers are told of by its events. */
  #syncHeldRows({ table }: ChatWatch): void {
    for (const helper of table.helpers.values()) {
      if (helper.status === "running") this.#rows.reopen(helper.taskId);
      else if (helper.lost) this.#rows.lose(helper);
    }
  }

  #followRows(record: Fields): void {
    const redact = this.#turn?.redact;
    if (!redact || this.#watch?.cli !== "claude" || !this.#rows.holdsAny) return;
    for (const event of readClaudeEvent(record, { cwd: "", maskSecrets: redact.deep }))
      this.#rows.onWatchEvent(maskedWords(event, redact));
  }

  #turnEnds(): void {
    this.#watch?.turnEnds();
    const table = this.#watch?.table;
    this.#rows.turnEnds((taskId) => table?.isRunning(taskId) ?? false);
    this.#rows.tidy((taskId) => table?.helpers.has(taskId) ?? false);
  }

  #sayWaiting(): void {
    const items = this.waiting();
    const said = JSON.stringify(items);
    if (said === this.#saidWaiting) return;
    this.#saidWaiting = said;
    this.#parts.chats.sendChatEvent(this.address.chatId, { kind: "background-wait", items });
  }

  /** Passes reports on that wait. It is called whenever the chat may have become free. */
  #reportWaiting(): void {
    const watch = this.#watch;
    const { chats, engine, turns } = this.#parts;
    const chat = chats.readChat(this.address);
    if (!watch || !chat || turns.isAnswering(this.address.chatId)) return;
    const { reports } = watch.table;
    const thread = chats.firstSession(chat);
    // After a change of login or agent, the old thread's agent talks to nobody.
    reports.takeOver(thread);
    const isLeft = watch.sessionId !== "" && watch.sessionId !== thread;
    if (isLeft && !watch.busy()) engine.dropAdoptable(watch.cli, watch.sessionId, this.address.chatId);
    if (!isLeft && this.#hasOwnTurn(watch)) void this.#adopt();
    else if (reports.waitingFor("app").length > 0) void this.#askForReport(watch);
    else if (reports.waitingFor("cli").length > 0) this.#awaitClaim(watch);
  }

  #hasOwnTurn({ cli, sessionId }: ChatWatch): boolean {
    return this.#parts.engine.hasAdoptable(cli, sessionId, this.address.chatId);
  }

  /** The CLI told its agent within the last turn, and begins none for it. */
  #awaitClaim(watch: ChatWatch): void {
    const items = watch.table.reports.waitingFor("cli");
    this.#cancelUnclaimed ??= this.#parts.clock.after(UNCLAIMED_MS, () => {
      this.#cancelUnclaimed = undefined;
      const isClaimed = this.#parts.turns.isAnswering(this.address.chatId) || this.#hasOwnTurn(watch);
      if (isClaimed || watch !== this.#watch) return;
      watch.table.reports.drop(items);
      this.#changed();
    });
  }

  /** Runs the turn that the CLI has begun by itself as one of the chat's. */
  async #adopt(): Promise<void> {
    const { engine } = this.#parts;
    const watch = this.#watch!;
    const { reports } = watch.table;
    const { note, items } = reports.take("cli");
    const outcome = await this.#send({ text: note, display: note, adopt: true });
    reports.finish(items);
    // When the chat is busy, the message that makes it so takes the report along.
    if (outcome.refused && !outcome.busy && this.#hasOwnTurn(watch))
      engine.dropAdoptable(watch.cli, watch.sessionId, this.address.chatId);
    this.#changed();
  }

  async #askForReport({ table: { reports } }: ChatWatch): Promise<void> {
    const { note, prompt, items } = reports.take("app");
    const outcome = await this.#send({ text: prompt, display: note });
    if (outcome.refused) reports.putBack(items);
    else reports.finish(items);
    this.#sayWaiting();
    if (!this.areOut) this.#parts.turns.workEnded(this.address.chatId);
  }

  #send(words: { text: string; display: string; adopt?: boolean }) {
    return this.#parts.turns.send({ ...this.address, ...words, origin: "agents" }, "background_continuation");
  }
}

function maskedWords(event: AgentEvent, redact: Turn["redact"]): AgentEvent {
  if (event.kind === "agent-result") return { ...event, text: redact(event.text) };
  if (event.kind !== "agent-delta") return event;
  return event.tool === undefined
    ? { ...event, text: redact(event.text) }
    : { ...event, detail: redact(event.detail) };
}
