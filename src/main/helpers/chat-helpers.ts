/** All that the app keeps of one chat's helpers: the watch over each of its processes, their rows, and their reports. */
import { createHash } from "node:crypto";
import { basename } from "node:path";
import type { ChatAddress, ChatRecord, ChatSendRequest } from "../../common/contract/records/chat.ts";
import type { HelperAgentView, WaitItem } from "../../common/contract/records/chat-work.ts";
import type { AgentCli } from "../../common/contract/records/clis.ts";
import { taskLabel } from "../../common/rules/helpers/task-label.ts";
import type { Fields } from "../../common/rules/loose-json.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import type { ReportError } from "../base/reporting.ts";
import type { Chats } from "../chats/index.ts";
import {
  type AgentEvent,
  type AgentOptions,
  type Engine,
  type KeptProcess,
  readClaudeEvent,
} from "../engine/index.ts";
import type { Errand, Turn, TurnHooks, Turns } from "../turns/index.ts";
import { HelperRows } from "./rows/helper-rows.ts";
import { WatchedRows } from "./rows/watched-rows.ts";
import type { Follow } from "./watch/follower.ts";
import { FOLLOWERS } from "./watch/followers.ts";
import { ProcessWatch } from "./watch/process-watch.ts";
import { errandsOf, type ReportItem } from "./watch/report-queue.ts";
import type { WatchedHelper } from "./watch/watched-helper.ts";

/** How long a report is waited for. Claude begins its turn for it 0.3 s after the helper's end, or never. */
const UNCLAIMED_MS = 10_000;
/** Each try to report takes the whole beginning of a turn, so a full disk is not asked again at once. */
const REFUSED_MS = 30_000;
const ENDED_KEPT = 20;

export interface ChatHelpersParts {
  chats: Chats;
  engine: Engine;
  turns: Turns;
  clock: Clock;
  reportError: ReportError;
  /** Called with each record that one of the chat's processes prints, before the watch reads it. */
  onRecord(chat: ChatHelpers, watch: ProcessWatch, record: Fields): void;
  onChange(chat: ChatHelpers): void;
  /** Called with what was cut off, but for work whose message was taken out of the chat. */
  onCut(chat: ChatHelpers, items: WaitItem[]): void;
}

export class ChatHelpers {
  address: ChatAddress;
  readonly #parts: ChatHelpersParts;
  readonly #rows: HelperRows;
  /** A watch for each process, the oldest first, with the rows of helpers of which the turns say nothing. */
  readonly #watches = new Map<ProcessWatch, WatchedRows>();
  /** The newest turn. Its rows can still be written after its end, and its secrets must still be masked. */
  #turn?: Pick<Turn, "rows" | "redact" | "errands">;
  #saidWaiting = "[]";
  readonly #unclaimed = new Map<ProcessWatch, CancelTimer>();

  constructor(address: ChatAddress, parts: ChatHelpersParts) {
    this.address = address;
    this.#parts = parts;
    this.#rows = new HelperRows(parts.clock);
  }

  /** The watch for a turn of that CLI, or undefined when its helpers can't be followed. */
  watchFor(cli: AgentCli | ""): AgentOptions["agentWatch"] {
    const follow = cli && FOLLOWERS[cli];
    return follow ? { attach: (entry) => this.#attach(cli, follow, entry) } : undefined;
  }

  #attach(cli: AgentCli, follow: Follow, entry: KeptProcess): void {
    for (const watch of this.#watches.keys()) watch.loseIfEnding();
    this.#trim();
    const known = [...this.#watches.keys()].find((watch) => watch === entry.watch);
    (known ?? this.#follow(cli, follow, entry)).turnBegins(this.#turn?.errands ?? []);
    this.#sayWaiting();
  }

  #follow(cli: AgentCli, follow: Follow, entry: KeptProcess): ProcessWatch {
    const { engine, turns, clock, reportError, onRecord, onCut } = this.#parts;
    const watch: ProcessWatch = new ProcessWatch(cli, follow, entry, {
      chatId: this.address.chatId,
      clock,
      reportError,
      work: turns.work,
      userStops: engine.userStops,
      onRecord: (record) => {
        onRecord(this, watch, record);
        if (cli === "claude") this.#followRows(record);
      },
      // This can't wait until the chat's turn is closed, since a helper's next step may come at once.
      onReleased: () => this.#turnEnds(),
      onChange: () => this.#changed(watch),
      onOwnTurn: () => this.#reportWaiting(),
      onCut: (helpers) =>
        onCut(
          this,
          helpers.filter((helper) => this.#isAsked(helper)).map((helper) => this.#itemOf(helper)),
        ),
    });
    this.#watches.set(watch, new WatchedRows(clock));
    return watch;
  }

  begin(turn: Turn): TurnHooks {
    this.address = turn.address;
    this.#turn = turn;
    turn.onDispose(() => {
      const { rows, redact, errands } = turn;
      if (this.#turn === turn) this.#turn = { rows, redact, errands };
      // The turn still counts as running here, so the reports have to wait a moment.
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

  /** The helpers that work on in the background, and the reports that are still to come. */
  waiting(): WaitItem[] {
    const watches = [...this.#watches.keys()];
    return [
      ...watches.flatMap(({ table, isInTurn }) =>
        table.running
          .filter(({ foreground }) => !foreground)
          .map((helper) => ({ ...this.#itemOf(helper), ...(isInTurn && { inTurn: true as const }) })),
      ),
      ...watches
        .flatMap(({ table }) => table.reports.waiting)
        .map((item) => ({ ...this.#itemOf(item), report: true as const })),
    ];
  }

  /** Whether the chat still holds the message that the helper works for. One that rests no longer names it, and counts. */
  #isAsked({ work }: WatchedHelper): boolean {
    const { messages = [] } = this.#parts.chats.readChat(this.address) ?? {};
    return work?.errands.some(({ rowId }) => messages.some(({ id }) => id === rowId)) ?? true;
  }

  #itemOf({ name, kind, startedAt }: WatchedHelper | ReportItem): WaitItem {
    return { name: taskLabel(this.masked(name)), shell: kind === "shell", startedAt };
  }

  views(): HelperAgentView[] {
    return this.#all().map(([helper, watch]) => this.#viewOf(helper, watch));
  }

  find(id: string): { helper: WatchedHelper; watch: ProcessWatch } | undefined {
    const [helper, watch] = this.#all().find(([{ taskId }]) => this.idOf(taskId) === id) ?? [];
    return helper && watch && { helper, watch };
  }

  isRunning(taskId: string): boolean {
    return [...this.#watches.keys()].some(({ table }) => table.isRunning(taskId));
  }

  idOf(taskId: string): string {
    return createHash("sha256").update(`agent\0${this.address.chatId}\0${taskId}`).digest("hex").slice(0, 24);
  }

  clearEnded(ids?: readonly string[]): number {
    const isMeant = ({ taskId }: WatchedHelper) => ids?.includes(this.idOf(taskId)) ?? true;
    return [...this.#watches.keys()].reduce((sum, { table }) => sum + table.clearEnded(isMeant), 0);
  }

  /** Ends the chat's processes, also of threads that it has left. Their helpers are not reported on. */
  end(): void {
    for (const watch of this.#watches.keys()) watch.end();
    for (const cancel of this.#unclaimed.values()) cancel();
    this.#unclaimed.clear();
  }

  #all(): [WatchedHelper, ProcessWatch][] {
    return [...this.#watches.keys()].flatMap((watch) =>
      [...watch.table.helpers.values()].map((helper): [WatchedHelper, ProcessWatch] => [helper, watch]),
    );
  }

  /**
   * For a thread that begins as a copy of another. Helpers in its history still run in the other thread's
   * process, and the agent would take them for lost.
   */
  #toldOfWork(chat: ChatRecord): string | undefined {
    const running = this.waiting().filter(({ report }) => !report);
    if (running.length === 0 || !this.#parts.chats.threadToCopy(chat)) return undefined;
    const names = running.map(({ name }) => `"${name}"`).join(", ");
    return `Still running in the background of this conversation, whatever a notice says: ${names}. You can't reach it with your own tools for such work.\n\n`;
  }

  #viewOf(helper: WatchedHelper, { cli, canStop }: ProcessWatch): HelperAgentView {
    const { taskId, kind, status, lost, foreground, startedAt, endedAt, tokens, tokenBasis, tools } = helper;
    const { repoPath, chatId } = this.address;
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
    const rows = [this.#rows, ...this.#watches.values()];
    return rows.map((kept) => kept.messageIdOf(helper)).find(Boolean) ?? "";
  }

  masked(text: string): string {
    return this.#turn?.redact(text) ?? text;
  }

  #changed(watch: ProcessWatch): void {
    if (watch.cli === "claude") this.#syncHeldRows(watch);
    else if (this.#turn) this.#watches.get(watch)?.sync(watch.table, this.#turn);
    this.#parts.onChange(this);
    this.#sayWaiting();
    this.#trim();
    setImmediate(() => this.#reportWaiting());
  }

  /** Forgets the oldest of the ended helpers, and processes that are over. Their rows are closed by now. */
  #trim(): void {
    const ended = this.#all().flatMap(([helper]) => (helper.endedAt > 0 ? helper : []));
    const oldest = ended.sort((one, other) => other.endedAt - one.endedAt).slice(ENDED_KEPT);
    for (const watch of this.#watches.keys()) {
      watch.table.clearEnded((helper) => oldest.includes(helper));
      if (watch.isOver && watch.table.helpers.size === 0) this.#watches.delete(watch);
    }
  }

  /** Updates the rows of helpers that outlived their turn. The running turn's events do the others. */
  #syncHeldRows({ table }: ProcessWatch): void {
    for (const helper of table.helpers.values()) {
      if (helper.status === "running") this.#rows.reopen(helper.taskId);
      else this.#rows.close(helper);
    }
  }

  #followRows(record: Fields): void {
    const redact = this.#turn?.redact;
    if (!redact || !this.#rows.holdsAny) return;
    for (const event of readClaudeEvent(record, { cwd: "", maskSecrets: redact.deep }))
      this.#rows.onWatchEvent(maskedWords(event, redact));
  }

  #turnEnds(): void {
    for (const watch of this.#watches.keys()) watch.turnEnds();
    this.#sayWaiting();
    this.#rows.turnEnds((taskId) => this.isRunning(taskId));
    const known = new Set(this.#all().map(([{ taskId }]) => taskId));
    this.#rows.tidy((taskId) => known.has(taskId));
  }

  #sayWaiting(): void {
    const items = this.waiting();
    const said = JSON.stringify(items);
    if (said === this.#saidWaiting) return;
    this.#saidWaiting = said;
    this.#parts.chats.sendChatEvent(this.address.chatId, { kind: "background-wait", items });
  }

  /** Starts a turn for the reports that wait. Called whenever the chat may have become free. */
  #reportWaiting(): void {
    const chat = this.#parts.chats.readChat(this.address);
    if (!chat) return;
    for (const watch of this.#watches.keys()) {
      // A report for one process makes the chat busy, so the next has to wait.
      if (this.#parts.turns.isAnswering(this.address.chatId)) return;
      this.#reportOn(watch, chat);
    }
  }

  #reportOn(watch: ProcessWatch, chat: ChatRecord): void {
    const { chats, engine } = this.#parts;
    const { cli, sessionId, table } = watch;
    const isLeft = sessionId !== "" && sessionId !== chats.firstSession(chat) && sessionId !== chat.sessionId;
    if (isLeft) {
      // After a change of login or agent nobody reads the old thread, so the app asks the present one.
      table.reports.takeOver();
      if (!watch.busy()) engine.dropAdoptable(cli, sessionId, this.address.chatId);
    }
    if (!isLeft && this.#hasOwnTurn(watch)) void this.#adopt(watch);
    else if (table.reports.waitingFor("app").length > 0)
      void this.#askForReport(watch, isLeft ? undefined : watch.access);
    else if (table.reports.waitingFor("cli").length > 0) this.#awaitClaim(watch);
  }

  #hasOwnTurn({ cli, sessionId }: ProcessWatch): boolean {
    return this.#parts.engine.hasAdoptable(cli, sessionId, this.address.chatId);
  }

  /** Drops the reports if the CLI begins no turn for them: it has told its agent within the last turn. */
  #awaitClaim(watch: ProcessWatch): void {
    if (this.#unclaimed.has(watch)) return;
    const items = watch.table.reports.waitingFor("cli");
    const cancel = this.#parts.clock.after(UNCLAIMED_MS, () => {
      this.#unclaimed.delete(watch);
      if (this.#parts.turns.isAnswering(this.address.chatId) || this.#hasOwnTurn(watch)) return;
      watch.table.reports.drop(items);
      this.#changed(watch);
    });
    this.#unclaimed.set(watch, cancel);
  }

  /** Runs the turn that the CLI has begun by itself as one of the chat's. */
  async #adopt(watch: ProcessWatch): Promise<void> {
    const { reports } = watch.table;
    const { note, items } = reports.take("cli");
    const outcome = await this.#send({ text: note, display: note, adopt: true }, errandsOf(items));
    reports.finish(items, { isTold: !outcome.refused });
    // If the chat is busy, the turn that makes it so takes the report along.
    if (outcome.refused && !outcome.busy && this.#hasOwnTurn(watch))
      this.#parts.engine.dropAdoptable(watch.cli, watch.sessionId, this.address.chatId);
    this.#changed(watch);
  }

  async #askForReport({ table: { reports } }: ProcessWatch, access?: ProcessWatch["access"]): Promise<void> {
    const { note, prompt, items } = reports.take("app");
    const settings = access && { mode: access.mode, approvalLevel: access.approval || "full" };
    const outcome = await this.#send({ text: prompt, display: note, settings }, errandsOf(items));
    // If the chat has moved to another agent, that one reads the helpers' answers with the next message.
    if (!outcome.refused || outcome.moved) reports.finish(items, { isTold: !outcome.refused });
    else if (outcome.busy) reports.putBack(items);
    else {
      const cancel = this.#parts.clock.every(REFUSED_MS, () => {
        cancel();
        reports.putBack(items);
        this.#reportWaiting();
      });
    }
    this.#sayWaiting();
  }

  #send(words: Omit<ChatSendRequest, keyof ChatAddress>, errands: readonly Errand[]) {
    this.#sayWaiting();
    return this.#parts.turns.report({ ...this.address, ...words, origin: "agents" }, errands);
  }
}

function maskedWords(event: AgentEvent, redact: Turn["redact"]): AgentEvent {
  if (event.kind === "agent-result") return { ...event, text: redact(event.text) };
  if (event.kind !== "agent-delta") return event;
  return event.tool === undefined
    ? { ...event, text: redact(event.text) }
    : { ...event, detail: redact(event.detail) };
}
