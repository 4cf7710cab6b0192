/**
 * Stands in for a chat's agent, so that one message ends in one answer however long its jobs take. Between the agent's
 * runs it reads the jobs' records and calls no model.
 */
import { EventEmitter } from "node:events";
import { needsUser } from "../../../common/rules/chats/answer-lines.ts";
import { jobName } from "../../../common/rules/chats/job-name.ts";
import type { CancelTimer } from "../../base/clock.ts";
import { messageOf } from "../../base/page-registry.ts";
import {
  type AgentEvent,
  type CutShort,
  type Resumable,
  type SendOptions,
  type TurnResult,
  turnFailure,
} from "../../engine/index.ts";
import type { ChatAgent } from "../../turns/index.ts";
import type { ChatJobs } from "../chat-jobs.ts";
import { findJob } from "../records/job-folder.ts";
import { awaited, isOwed, type Job } from "../records/job-record.ts";
import { settledReport } from "../records/job-report.ts";
import type { InterimNotes } from "./interim-notes.ts";
import { earlierJobsNote, jobWaitNote, resumeNote, settledLine, settledNote } from "./turn-notes.ts";

const AUTO_RESUMES = 2;
const MAX_RETRY_OFFERS = 2;
const STOPPED: TurnResult = { ok: false, outcome: "stopped" };

export interface JobTurnParts {
  agent: ChatAgent;
  jobs: ChatJobs;
  notes: InterimNotes;
  poll(look: () => void): CancelTimer;
  instructions: string;
  sessionId: string;
  /** Whether that session has heard the instructions. */
  isTold: boolean;
  canSchedule: boolean;
  /** Whether the turn waits for a job that was there before it, and tells of that job's end. */
  concerns(job: Job): boolean;
  onStart(job: Job): void;
  /** Called when jobs have ended and the agent could not tell the user. */
  onUntold(jobs: Job[]): void;
  redact(text: string): string;
  isQuitting(): boolean;
  onResume(reason: string, attempt: number): void;
}

export class AgentJobTurn extends EventEmitter<{ event: [AgentEvent] }> implements ChatAgent {
  /** Set by the user's Stop. A turn that the quit stops leaves its jobs running. */
  cancelsJobs = false;
  readonly #parts: JobTurnParts;
  #sessionId: string;
  #toldSession: string;
  #stopped = false;
  #released = false;
  /** Set only during a wait. */
  #wake: (() => void) | undefined;
  #wordsOfRun: string[] = [];
  #resumes = 0;
  #retryOffers = 0;
  /** The jobs that the turn found in the chat. */
  readonly #earlier = new Set<string>();
  /** The jobs that the agent has heard of. */
  readonly #handled = new Set<string>();
  /** The jobs whose outcome the agent has heard, whether or not their marker could be written. */
  readonly #known = new Set<string>();
  /** The jobs whose outcome the agent is told in the present run. */
  #telling: Job[] = [];
  /** The present run is a command of the CLI's, which took the user's message and nothing else. */
  #isCommand = false;
  /** The CLI has summed its thread up in the present run, and lost the instructions. */
  #isSummedUp = false;
  /** The jobs that this turn has waited for. */
  readonly #settled = new Set<string>();

  constructor(parts: JobTurnParts) {
    super();
    this.#parts = parts;
    this.#sessionId = parts.sessionId;
    this.#toldSession = parts.isTold ? parts.sessionId : "";
    parts.agent.on("event", (event) => {
      if (event.kind === "session") this.#sessionId = event.sessionId || this.#sessionId;
      if (event.kind === "command") this.#isCommand = true;
      if (event.kind === "summed-up") this.#isSummedUp = true;
      if (event.kind === "text") this.#wordsOfRun.push(event.text);
      if (event.kind === "done") return;
      this.emit("event", parts.notes.labelled(event));
      parts.notes.passed(event);
    });
  }

  get isThreadTold(): boolean {
    return this.#sessionId !== "" && this.#sessionId === this.#toldSession;
  }

  async send(prompt: string, options: SendOptions = {}): Promise<TurnResult> {
    try {
      const result = await this.#converse(prompt, options);
      // A command that was under way at Stop may have started a job since.
      if (this.cancelsJobs) this.#parts.jobs.cancelAll();
      if (result.ok) this.emit("event", { kind: "done" });
      return result;
    } catch (fault) {
      const error = `Tamsel could not check the job status: ${messageOf(fault)}`;
      this.emit("event", { kind: "error", message: error });
      return turnFailure(error);
    }
  }

  stop(how?: { preserveWorkers?: boolean }): boolean {
    if (!this.#parts.agent.stop(how) && how?.preserveWorkers && !this.#wake) return false;
    this.#stopped = true;
    this.#wake?.();
    return true;
  }

  /** Ends a wait and leaves its jobs running. False in any other state. */
  release(): boolean {
    if (!this.#wake || this.#stopped) return false;
    this.#released = true;
    this.#wake();
    return true;
  }

  join: ChatAgent["join"] = async (message) =>
    this.#wake || this.#stopped ? { ok: false, reason: "no-turn" } : this.#parts.agent.join(message);
  unjoin: ChatAgent["unjoin"] = (id) => this.#parts.agent.unjoin(id);
  answerApproval: ChatAgent["answerApproval"] = (...answer) => this.#parts.agent.answerApproval(...answer);

  async #converse(prompt: string, options: SendOptions): Promise<TurnResult> {
    const { jobs, concerns } = this.#parts;
    const earlier = jobs.list();
    for (const { key } of earlier) for (const set of [this.#earlier, this.#handled]) set.add(key);
    // An adopted run is sent no text, so its agent hears of no job.
    this.#telling = options.adopt ? [] : earlier.filter((job) => !awaited(job) && concerns(job));
    const own = this.#instructions() + earlierJobsNote(earlier, this.#telling);
    const preface = (own && `${own}\nUser request:\n`) + (options.preface ?? "");
    let result = await this.#run(prompt, { ...options, preface });

    for (;;) {
      const next = await this.#afterRun(result);
      if (typeof next !== "string") return next;
      const request = this.#sessionId ? "" : `\nOriginal request:\n${prompt}`;
      const waitedFor = this.#telling;
      result = await this.#run(this.#instructions() + next + request);
      // The user last read that the agent waits for these jobs, so the app says how they ended.
      if (!result.ok && result.outcome !== "stopped" && waitedFor.length > 0) {
        this.#announce(settledLine(waitedFor));
        this.#parts.onUntold(waitedFor);
      }
    }
  }

  async #run(message: string, options?: SendOptions): Promise<TurnResult> {
    this.#wordsOfRun = [];
    this.#isCommand = false;
    this.#isSummedUp = false;
    this.#parts.notes.runBegins();
    const result = await this.#parts.agent.send(message, options);
    if (this.#isCommand) this.#telling = [];
    for (const { key } of this.#telling) this.#known.add(key);
    // When the app ends in the middle of a run, the user has heard of nothing, and the next start reports them.
    if (result.ok || !this.#parts.isQuitting()) this.#parts.jobs.markReported(this.#telling);
    const isTold = (result.ok || isResumable(result)) && !options?.adopt && !this.#isCommand;
    if (this.#isSummedUp) this.#toldSession = "";
    else if (isTold) this.#toldSession = this.#sessionId;
    this.#parts.notes.tell();
    return result;
  }

  /** The turn's result when it is over, else the message for the agent's next run. */
  async #afterRun(result: TurnResult): Promise<TurnResult | string> {
    const { jobs, notes, canSchedule, concerns, onStart, onResume } = this.#parts;
    if (result.outcome === "session-lost") return result;
    const now = jobs.list();
    const started = now.filter(({ key }) => !this.#handled.has(key));
    for (const job of started) onStart(job);
    if (this.#stopped || result.outcome === "stopped") return STOPPED;

    const isCutShort = isResumable(result);
    if (isCutShort && this.#resumes < AUTO_RESUMES) {
      onResume(result.resumable, ++this.#resumes);
      notes.markWholeRun();
      this.#announce("Getting the final answer.");
      return `\nTamsel note: ${resumeNote(result, canSchedule)}`;
    }
    if (isCutShort && result.error) this.emit("event", { kind: "error", message: result.error });

    jobs.markReported(now.filter(({ seen }) => seen));
    const pending = now.filter(
      (job) => isOwed(job) && !this.#known.has(job.key) && (!this.#earlier.has(job.key) || concerns(job)),
    );
    if (pending.length === 0) return this.#finished(result, now);
    if (needsUser(this.#wordsOfRun.join("\n"))) return { ok: true, outcome: "needs-user" };
    if (!result.ok && !hitTimeLimit(result)) {
      if (pending.some(awaited))
        this.#announce(
          "The agent stopped before the job finished. Its status is saved; send another message to check it.",
        );
      return result;
    }

    await this.#waitFor(pending.filter(awaited));
    // The quit cuts nothing off: the answer was whole, and the job outlives the app.
    if (this.#released || (this.#stopped && this.#parts.isQuitting()))
      return { ok: true, outcome: "released" };
    if (this.#stopped) return STOPPED;
    // Texts of a run that started a job are notes. Otherwise they answered the user's message.
    if (pending.some((job) => started.includes(job))) notes.markWholeRun();
    return this.#outcomeOf(pending);
  }

  async #waitFor(running: Job[]): Promise<void> {
    if (running.length === 0) return;
    const { jobs, poll } = this.#parts;
    this.#announce(jobWaitNote(running));
    const over = Promise.withResolvers<void>();
    const cancel = poll(() => {
      try {
        if (!running.flatMap(({ key }) => findJob(jobs.root, key) ?? []).some(awaited)) over.resolve();
      } catch (error) {
        over.reject(error);
      }
    });
    this.#wake = over.resolve;
    this.emit("event", { kind: "job-wait", waiting: true });
    try {
      await over.promise;
    } finally {
      cancel();
      this.#wake = undefined;
      this.emit("event", { kind: "job-wait", waiting: false });
    }
  }

  #outcomeOf(pending: Job[]): string {
    const { jobs, redact } = this.#parts;
    const all = jobs.list();
    const keys = new Set(pending.map(({ key }) => key));
    const report = settledReport(jobs.root, all, {
      offerRetry: this.#retryOffers < MAX_RETRY_OFFERS,
      isNew: (key) => keys.has(key),
      redact,
    });
    if (report.offersRetry) this.#retryOffers++;
    for (const { key } of all) this.#handled.add(key);
    for (const key of keys) this.#settled.add(key);
    this.#telling = all.filter(({ key }) => keys.has(key));
    return settledNote(report);
  }

  /** A job that failed never fails the turn: the agent was told, and says so in its answer. */
  #finished(result: TurnResult, jobs: Job[]): TurnResult {
    const cancelled = jobs.filter(({ key, status }) => this.#settled.has(key) && status === "cancelled");
    if (cancelled.length > 0) this.#announce(`Stopped: ${cancelled.map(jobName).join(", ")}.`);
    return result;
  }

  #instructions(): string {
    return this.isThreadTold ? "" : this.#parts.instructions;
  }

  #announce(text: string): void {
    this.emit("event", { kind: "text", text, phase: "commentary" });
  }
}

function isResumable(result: TurnResult): result is CutShort & { resumable: Resumable } {
  return "resumable" in result && result.resumable !== "";
}

function hitTimeLimit(result: TurnResult): boolean {
  return "failure" in result && (result.failure === "time-limit" || result.failure === "cli-limit");
}
