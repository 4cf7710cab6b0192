/**
 * The account's schedules. A run is claimed in the file before anything is sent, so a quit at any moment leaves a run
 * that the next start finds and marks, and never sends again. What an agent proposes stays off until the user turns it
 * on.
 */
import { isAbsolute } from "node:path";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { Schedule, ScheduleInput, ScheduleRun } from "../../common/contract/schedules.ts";
import { computerWord } from "../../common/rules/computer-word.ts";
import { type Fields, fieldsOf, numberOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import { FREQUENCIES, isTime, isWeekday, isZone } from "../../common/rules/schedules/rule-times.ts";
import { keepTrying } from "./keep-trying.ts";
import { MAX_ROWS, type OwnedRow, openRowsFile, type RowHooks } from "./rows-file.ts";
import { checkedInput, clean, nameFrom, nextAtOf } from "./schedule-input.ts";

const MAX_ACTIVE_PER_PROJECT = 20;
const MAX_RUNS_KEPT = 50;
const MAX_IN_FLIGHT = 3;
const MAX_BYTES = 2 * 1024 * 1024;
const MAX_LINE_CHARS = 300;

const GONE = "This schedule is no longer available.";
const CUT_SHORT = "Tamsel closed during this run. Open its chat to see how far it got.";
const ATTENTION: readonly string[] = [
  "missed",
  "needs-you",
  "failed",
  "interrupted",
] satisfies ScheduleRun["status"][];

export interface ScheduleRow extends Schedule, OwnedRow {}

/** How a run ended, as far as the sender knows. */
export type RunOutcome =
  /** Another turn began in the chat after the claim. */
  | { status: "busy"; moved?: undefined }
  /** `moved`: another agent or login than the one at work would have been handed the chat, so nothing was sent. */
  | (Pick<ScheduleRun, "status" | "summary" | "error"> & { moved?: true });

export interface ScheduleHooks extends RowHooks {
  os: string;
  projectExists(repoPath: string): boolean;
  chatExists(address: ChatAddress): boolean;
  /** Throws a sentence about an account that the run can't use. */
  checkAccounts(row: ScheduleRow): Promise<void>;
  /** Whether the chat's agent waits at a card for the user. */
  asksUser(chatId: string): boolean;
  createChat(row: ScheduleRow): Promise<string>;
  /** `check` throws once the run is no longer wanted. */
  send(row: ScheduleRow, chatId: string, check: () => void): Promise<RunOutcome>;
  changed(): void;
  finished(row: Schedule, run: ScheduleRun): void;
  count(kind: "created" | "changed" | "removed" | "run", facts?: Fields): void;
}

export type AgentSchedules = ReturnType<typeof createAgentSchedules>;

export function createAgentSchedules(hooks: ScheduleHooks) {
  const { clock, os, report } = hooks;
  const file = openRowsFile<ScheduleRow>({
    file: hooks.file,
    noun: "schedules",
    maxBytes: MAX_BYTES,
    revive: (stored) => revivedRow(stored, hooks.chatExists),
    shorten: dropOldestRuns,
    full: "Delete an old schedule first. There is no room for more.",
    report,
    damaged: hooks.damaged,
  });
  /** The schedules with a run on its way: its chat, and whether the user has paused the schedule since. */
  const inFlight = new Map<string, { paused: boolean; chatId: string }>();
  let isClosed = false;

  function owner(): string {
    const id = hooks.ownerId();
    if (!id) throw new PlainError("Sign in to Tamsel to use schedules.");
    return id;
  }

  function own(rows: readonly ScheduleRow[], id: string): ScheduleRow {
    const ownerId = owner();
    const row = rows.find((one) => one.id === id && one.ownerId === ownerId);
    if (!row) throw new PlainError(GONE);
    return row;
  }

  function ownRows(): ScheduleRow[] {
    const ownerId = owner();
    return file.rows().filter((row) => row.ownerId === ownerId);
  }

  const checked = (input: ScheduleInput) => checkedInput(fieldsOf(input), { ...hooks, now: clock.now() });

  function create(input: ScheduleInput, createdBy = "user", place?: Schedule["place"]): Schedule {
    const ownerId = owner();
    const now = clock.now();
    const fields = checked(input);
    const isOurs = createdBy === "user";
    if (file.isFull()) throw new PlainError(`Delete an old schedule first. The limit is ${MAX_ROWS}.`);
    const active = ownRows().filter((row) => row.enabled && row.repoPath === fields.repoPath);
    if (active.length >= MAX_ACTIVE_PER_PROJECT)
      throw new PlainError(
        `This project already has ${MAX_ACTIVE_PER_PROJECT} schedules turned on. Pause or delete one first.`,
      );
    const row: ScheduleRow = {
      id: crypto.randomUUID(),
      ownerId,
      ...fields,
      place,
      enabled: isOurs,
      ...(!isOurs && { awaitingOk: true }),
      createdBy: createdBy.slice(0, 220),
      createdAt: now,
      updatedAt: now,
      nextAt: nextAtOf(fields.when, now - 1),
      runs: [],
    };
    file.change((rows) => rows.push(row), { grows: true });
    hooks.count("created", { byAgent: !isOurs });
    hooks.changed();
    return publicRow(row);
  }

  function update(id: string, input: ScheduleInput): Schedule {
    owner();
    const fields = checked(input);
    const now = clock.now();
    const row = file.change(
      (rows) => {
        const found = own(rows, id);
        if (inFlight.has(id)) throw new PlainError("Wait for this run to finish before editing it.");
        const staysOff = found.awaitingOk || (!found.enabled && found.nextAt !== null);
        const isElsewhere = found.repoPath !== fields.repoPath;
        if (isElsewhere) delete found.place;
        if (isElsewhere || targetKey(found) !== targetKey(fields)) delete found.chatId;
        delete found.waitingSince;
        const nextAt = nextAtOf(fields.when, now - 1);
        return Object.assign(found, fields, { enabled: !staysOff, updatedAt: now, nextAt });
      },
      { grows: true },
    );
    hooks.count("changed");
    hooks.changed();
    return publicRow(row);
  }

  /** `agent`: the chat whose agent asks. It may change only what was made there, and never gives the OK. */
  function action(id: string, name: string, extra: Extra & { agent?: string } = {}): Schedule[] {
    const row = own(file.rows(), id);
    if (extra.agent !== undefined) refuseAgent(row, name, extra.agent);
    if (name === "run") runNow(id);
    else if (name === "remove") remove(id);
    else change(id, name, extra);
    return list();
  }

  function runNow(id: string): void {
    if (inFlight.has(id)) throw new PlainError("This schedule is already running.");
    launch(id, { manual: true });
  }

  function remove(id: string): void {
    file.change((rows) => void rows.splice(rows.indexOf(own(rows, id)), 1));
    hooks.count("removed");
    hooks.changed();
  }

  function change(id: string, name: string, extra: Extra): void {
    const act = Object.hasOwn(ACTIONS, name) && ACTIONS[name];
    if (!act) throw new PlainError("Unknown schedule action.");
    file.change((rows) => {
      const found = own(rows, id);
      found.updatedAt = clock.now();
      act(found, clock.now(), extra);
    });
    if (name === "pause" || name === "resume") {
      const flight = inFlight.get(id);
      if (flight) flight.paused = name === "pause";
      hooks.count("changed");
    }
    hooks.changed();
  }

  const asksUser = ({ status, chatId }: ScheduleRun) => status === "running" && hooks.asksUser(chatId);

  function list(): Schedule[] {
    const atCard = { status: "needs-you", seen: false, asksUser: true } as const;
    const shown = (run: ScheduleRun) => (asksUser(run) ? { ...run, ...atCard } : run);
    return ownRows().map((row) => publicRow({ ...row, runs: row.runs.map(shown) }));
  }

  /** Counts schedules that await the user's OK, runs that wait at a card, and ended ones that need a look. */
  function attentionCount(): number {
    try {
      const unseen = (run: ScheduleRun) => asksUser(run) || (!run.seen && ATTENTION.includes(run.status));
      return ownRows().reduce(
        (sum, row) => sum + Number(row.awaitingOk ?? 0) + row.runs.filter(unseen).length,
        0,
      );
    } catch {
      return 0;
    }
  }

  /** Called when the user has written in the chat. They have then dealt with what its runs wanted of them. */
  function userWroteIn({ repoPath, chatId }: ChatAddress): void {
    // Whoever has only looked at a question has seen it, and it still needs them.
    const asked = ({ status }: ScheduleRun) => status === "needs-you";
    const isOpen = (run: ScheduleRun) => run.chatId === chatId && (!run.seen || asked(run));
    const closed = (run: ScheduleRun) => ({ ...run, seen: true, status: asked(run) ? "done" : run.status });
    const changed = file.changeEach(
      (row) => row.repoPath === repoPath && row.runs.some(isOpen),
      (row) => ({ ...row, runs: row.runs.map((run) => (isOpen(run) ? closed(run) : run)) }),
    );
    if (changed) hooks.changed();
  }

  /** Called when a card has come up in the chat, or was answered. */
  function cardsChanged(chatId: string): void {
    if (![...inFlight.values()].some((run) => run.chatId === chatId)) return;
    hooks.changed();
    tick();
  }

  /** Starts what is due. A row that fails is reported, and the next one has its turn. */
  function tick(): void {
    if (isClosed || !hooks.ownerId()) return;
    for (const row of ownRows()) {
      // A run that waits for the user may do so for days, and holds up no other.
      const atWork = [...inFlight.values()].filter(({ chatId }) => !hooks.isWaiting(chatId));
      if (atWork.length >= MAX_IN_FLIGHT) return;
      if (!isDue(row) || inFlight.has(row.id) || hooks.isAway(row.repoPath)) continue;
      try {
        launch(row.id, { manual: false });
      } catch (error) {
        report("schedule", error);
      }
    }
  }

  const isDue = ({ enabled, awaitingOk, nextAt }: ScheduleRow) =>
    enabled && !awaitingOk && nextAt !== null && nextAt <= clock.now();

  function launch(id: string, { manual }: { manual: boolean }): void {
    if (isClosed) return;
    const before = own(file.rows(), id);
    const chatId = chatOf(before, hooks.chatExists);
    if (chatId && hooks.isBusy(chatId)) {
      if (manual) throw new PlainError("That chat is still answering. Press Run now again when it is done.");
      if (!before.waitingSince) {
        file.change((rows) => {
          own(rows, id).waitingSince = clock.now();
        });
        hooks.changed();
      }
      return;
    }
    const claim = file.change((rows) => claimIn(own(rows, id), { manual, chatId }));
    inFlight.set(id, { paused: false, chatId });
    hooks.changed();
    void finish(claim).finally(() => {
      inFlight.delete(id);
      hooks.changed();
      tick();
    });
  }

  function claimIn(row: ScheduleRow, { manual, chatId }: { manual: boolean; chatId: string }) {
    const now = clock.now();
    const wasDue = row.nextAt !== null && row.nextAt <= now;
    const wasOn = row.enabled;
    const run: ScheduleRun = {
      runId: crypto.randomUUID(),
      dueAt: manual ? now : row.nextAt!,
      at: now,
      status: "running",
      chatId,
      manual,
      seen: true,
    };
    // A Run now before the due time doesn't use that run up.
    if (!manual || wasDue) row.nextAt = nextAtOf(row.when, now);
    if (row.nextAt === null) row.enabled = false;
    delete row.waitingSince;
    row.runs = [run, ...row.runs].slice(0, MAX_RUNS_KEPT);
    row.updatedAt = now;
    return { row: structuredClone(row), run, turnedOff: wasOn && !row.enabled };
  }

  async function finish({ row, run, turnedOff }: ReturnType<typeof claimIn>): Promise<void> {
    const outcome = await sendRun(row, run).catch(failureOf);
    const finishedAt = clock.now();
    const ended = await keepTrying({ clock, report, isOver: () => isClosed }, () =>
      file.change((rows) => {
        const found = rows.find(({ id }) => id === row.id);
        const claimed = found?.runs.find(({ runId, status }) => runId === run.runId && status === "running");
        if (!found || !claimed) return undefined;
        if (outcome.status === "busy" && !run.manual) {
          found.runs.splice(found.runs.indexOf(claimed), 1);
          found.nextAt = run.dueAt;
          // A pause that the user made meanwhile stays.
          found.enabled ||= turnedOff && !inFlight.get(row.id)?.paused;
          found.waitingSince = finishedAt;
          return undefined;
        }
        const error = "That chat started another answer first. Press Run now again when it is done.";
        const told = outcome.status === "busy" ? { status: "failed" as const, error } : outcome;
        Object.assign(claimed, told, { finishedAt, seen: !ATTENTION.includes(told.status) });
        return { row: publicRow(found), run: structuredClone(claimed) };
      }),
    );
    if (!ended) return;
    const sec = Math.max(0, finishedAt - run.at) / 1000;
    hooks.count("run", { status: ended.run.status, manual: run.manual, sec });
    hooks.finished(ended.row, ended.run);
  }

  async function sendRun(row: ScheduleRow, run: ScheduleRun): Promise<RunOutcome> {
    if (!hooks.projectExists(row.repoPath))
      throw new PlainError(`The project folder is no longer on this ${computerWord(os)}.`);
    if (row.connectorConnectionIds.length > 0) await hooks.checkAccounts(row);
    const check = () => {
      const now = file.rows().find(({ id }) => id === row.id);
      const isHeld = now?.runs.some(({ runId, status }) => runId === run.runId && status === "running");
      if (isClosed || now?.ownerId !== hooks.ownerId() || !isHeld)
        throw new PlainError("This schedule was removed or changed.");
    };
    check();
    const chatId = run.chatId || (await newChat(row, run));
    if (!hooks.chatExists({ repoPath: row.repoPath, chatId }))
      throw new PlainError("The chat this schedule continues was deleted.");
    const { moved, ...outcome } = await hooks.send(row, chatId, check);
    if (!moved || row.target !== "new-chat") return outcome;
    // The chat's words aren't handed to another agent or login, which begins in a new chat.
    return hooks.send(row, await newChat(row, run), check);
  }

  async function newChat(row: ScheduleRow, run: ScheduleRun): Promise<string> {
    const chatId = await hooks.createChat(row);
    // Noted before the message is sent, in case the app ends during the run.
    noteChat(row, run.runId, chatId);
    return chatId;
  }

  function noteChat(row: ScheduleRow, runId: string, chatId: string): void {
    file.change((rows) => {
      const found = rows.find(({ id }) => id === row.id);
      if (!found) return;
      if (found.target === "new-chat") found.chatId = chatId;
      for (const run of found.runs) if (run.runId === runId) run.chatId = chatId;
    });
    const flight = inFlight.get(row.id);
    if (flight) flight.chatId = chatId;
    hooks.changed();
  }

  function failureOf(error: unknown): RunOutcome {
    if (error instanceof PlainError) return { status: "failed", error: clean(error.message, MAX_LINE_CHARS) };
    report("schedule", error);
    return { status: "failed", error: "The run could not start. Open Scheduler to check this schedule." };
  }

  return {
    list,
    create,
    update,
    action,
    attentionCount,
    userWroteIn,
    cardsChanged,
    tick,
    changeEach: file.changeEach,
    forgetOwner: file.forgetOwner,
    /** Ends the schedules for good. The next start marks the runs that were under way as interrupted. */
    stop() {
      isClosed = true;
    },
    rows: (): readonly ScheduleRow[] => file.rows(),
  };
}

interface Extra {
  runId?: string;
  notify?: unknown;
}

type Act = (row: ScheduleRow, now: number, extra: Extra) => void;

/** What changes a schedule. */
const ACTIONS: Record<string, Act> = {
  pause(row) {
    row.enabled = false;
  },
  resume(row, now) {
    const nextAt = nextAtOf(row.when, now);
    if (nextAt === null) throw new PlainError("That time has passed. Edit the schedule to pick a new one.");
    delete row.waitingSince;
    delete row.awaitingOk;
    Object.assign(row, { enabled: true, nextAt });
  },
  skip(row) {
    for (const run of row.runs) passOver(run);
  },
  options(row, _, { notify }) {
    if (typeof notify === "boolean") row.notify = notify;
  },
  seen(row, _, { runId }) {
    for (const run of row.runs) if (!runId || run.runId === runId) run.seen = true;
  },
};

function refuseAgent(row: ScheduleRow, name: string, chatId: string): void {
  if (!["pause", "resume", "remove"].includes(name)) throw new PlainError("Unknown schedule action.");
  if (row.createdBy !== `agent:${chatId}`)
    throw new PlainError("That schedule was not made in this chat. Ask the user to change it in Scheduler.");
  if (name === "resume" && row.awaitingOk)
    throw new PlainError(
      "The user has not turned this schedule on yet. Ask them to press Turn on, on its card.",
    );
}

function publicRow({ ownerId: _, ...row }: ScheduleRow): Schedule {
  return structuredClone(row);
}

const targetKey = ({ target }: Pick<Schedule, "target">) => (target === "new-chat" ? target : target.chatId);

/** Empty when the run needs a new chat. */
function chatOf(
  { target, chatId = "", repoPath }: ScheduleRow,
  chatExists: ScheduleHooks["chatExists"],
): string {
  if (target !== "new-chat") return target.chatId;
  return chatId && chatExists({ repoPath, chatId }) ? chatId : "";
}

/** Drops old runs, most of them from the longest histories. The newest stays, since it may be under way. */
function dropOldestRuns(rows: ScheduleRow[], share: number): boolean {
  const longest = Math.max(0, ...rows.map(({ runs }) => runs.length));
  if (longest <= 1) return false;
  const kept = Math.max(1, Math.min(longest - 1, Math.floor(longest * share)));
  for (const row of rows) row.runs.splice(kept);
  return true;
}

function passOver(run: ScheduleRun): void {
  if (run.status === "missed" && !run.seen) Object.assign(run, { status: "skipped", seen: true });
}

/**
 * A stored row as it is used. A run that was under way when the app closed is marked, and not sent again: its
 * claim had moved the schedule to the next time.
 */
function revivedRow(stored: Fields, chatExists: ScheduleHooks["chatExists"]): ScheduleRow | null {
  const { id, ownerId, repoPath, prompt, when, runs, template, pendingMiss, ...rest } = stored;
  const rule = fieldsOf(when) as unknown as Schedule["when"];
  const isWhole = [id, ownerId, prompt].every((text) => text && typeof text === "string");
  if (!isWhole || !isAbsolute(textOf(repoPath)) || !Array.isArray(runs) || !hasSense(rule)) return null;

  const row = { ...rest, id, ownerId, repoPath, prompt, when: rule, missed: "catch-up" } as ScheduleRow;
  row.name = textOf(row.name) || nameFrom(row.prompt);
  row.template = fieldsOf(template) as unknown as ScheduleRow["template"];
  row.runs = recordsOf(runs) as unknown as ScheduleRun[];
  row.enabled = row.enabled === true && !row.awaitingOk;
  row.nextAt = typeof row.nextAt === "number" ? row.nextAt : null;
  row.connectorConnectionIds ??= [];
  if (row.target === "new-chat" && row.chatId === undefined)
    row.chatId =
      row.runs.find(({ chatId }) => chatId && chatExists({ repoPath: row.repoPath, chatId }))?.chatId ?? "";
  const missedAt = numberOf(fieldsOf(pendingMiss).dueAt);
  if (row.enabled && missedAt) row.nextAt = missedAt;
  for (const run of row.runs) {
    passOver(run);
    if (run.status === "running")
      Object.assign(run, { status: "interrupted", error: CUT_SHORT, seen: false });
  }
  return row;
}

function hasSense(when: Schedule["when"]): boolean {
  if (!isZone(when.timezone)) return false;
  if (when.frequency === "once") return Number.isFinite(when.at);
  return FREQUENCIES.includes(when.frequency) && isTime(when.time) && isWeekday(when.weekday ?? 0);
}
