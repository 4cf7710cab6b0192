/** Where each helper of one process stands, and what it has used. The order is that of their first starts. */
import type { Clock } from "../../base/clock.ts";
import type { Work, WorkRecord } from "../../turns/index.ts";
import { ReportQueue } from "./report-queue.ts";
import type { End, Figures, HelperEnding, WatchedHelper } from "./watched-helper.ts";

const ACTIVITY_CHARS = 160;

export interface Progress extends Figures {
  tokenBasis?: WatchedHelper["tokenBasis"];
  activity?: string;
}

/** One process's way to the record of what goes on (`turns.work`). */
export interface WorkNotes extends Pick<WorkRecord, "ended" | "close"> {
  begin(kind: "agent" | "command"): Work;
}

type Start = Partial<Pick<WatchedHelper, "toolUseId" | "kind" | "name" | "askedTo" | "foreground">>;

export class HelperTable {
  readonly helpers = new Map<string, WatchedHelper>();
  readonly reports: ReportQueue;
  readonly #clock: Clock;
  readonly #notes: WorkNotes;
  #changes = 0;

  constructor(clock: Clock, notes: WorkNotes) {
    this.#clock = clock;
    this.#notes = notes;
    this.reports = new ReportQueue(notes);
  }

  /** Differs after every change. */
  get revision(): number {
    return this.#changes + this.reports.revision;
  }

  get running(): WatchedHelper[] {
    return [...this.helpers.values()].filter(({ status }) => status === "running");
  }

  isRunning(taskId: string): boolean {
    return this.helpers.get(taskId)?.status === "running";
  }

  /** Adds a helper. One that had ended is running again, and its next answer replaces the last. */
  start(taskId: string, { toolUseId = "", kind = "agent", name, askedTo, foreground }: Start): void {
    if (!taskId) return;
    this.#changes++;
    const known = this.helpers.get(taskId);
    if (known) {
      known.toolUseId ||= toolUseId;
      Object.assign(known, { status: "running", endedAt: 0, rests: false, lost: false });
      known.work ??= this.#begin(known);
      return;
    }
    const helper: WatchedHelper = {
      taskId,
      toolUseId,
      kind,
      askedTo: askedTo ?? "",
      foreground: foreground ?? false,
      name: name || (kind === "shell" ? "command" : "agent"),
      status: "running",
      rests: false,
      lost: false,
      startedAt: this.#clock.now(),
      endedAt: 0,
      tokens: 0,
      tokenBasis: "processed",
      tools: 0,
      durationMs: 0,
      activity: "",
      answer: "",
    };
    helper.work = this.#begin(helper);
    this.helpers.set(taskId, helper);
  }

  rename(taskId: string, name: string): void {
    const helper = this.helpers.get(taskId);
    if (!helper || !name || helper.name === name) return;
    helper.name = name;
    this.#changes++;
  }

  progress(taskId: string, { tokenBasis, activity, ...figures }: Progress): void {
    const helper = this.helpers.get(taskId);
    if (!helper) return;
    this.#changes++;
    if (tokenBasis && tokenBasis !== helper.tokenBasis) Object.assign(helper, { tokenBasis, tokens: 0 });
    raise(helper, figures);
    if (activity) helper.activity = activity.slice(0, ACTIVITY_CHARS);
  }

  /** Keeps what a helper has said so far. */
  say(taskId: string, answer: string): void {
    const helper = this.helpers.get(taskId);
    if (!helper) return;
    helper.answer = answer;
    this.#changes++;
  }

  /**
   * Notes the end of a helper, also of one that ended before: a CLI may say so again, when the helper's own commands
   * have roused it.
   */
  end(taskId: string, status: HelperEnding, { answer = "", rests = false, reporter, ...figures }: End): void {
    const helper = this.helpers.get(taskId);
    if (!helper) return;
    this.#changes++;
    Object.assign(helper, { answer, rests }, !rests && { status, endedAt: this.#clock.now() });
    raise(helper, figures);
    const { name, kind, startedAt, work = this.#begin(helper) } = helper;
    helper.work = undefined;
    const isNews = reporter !== "none" && !helper.foreground && !(kind === "shell" && status === "stopped");
    this.#notes.ended(work, status, answer);
    if (isNews) this.reports.add({ taskId, name, status, rests, answer, kind, startedAt, reporter, work });
    else this.#notes.close(work, { isTold: false });
  }

  /** Ends a resting helper, since the work that would rouse it was stopped. Its answer has been reported. */
  endRest(taskId: string): void {
    const helper = this.helpers.get(taskId);
    if (!helper?.rests) return;
    this.#changes++;
    Object.assign(helper, { status: "stopped", rests: false, endedAt: this.#clock.now() });
  }

  /** Ends all helpers that still run, because their process is gone. */
  lose(): void {
    for (const helper of this.running) {
      const { work, answer } = helper;
      this.#changes++;
      Object.assign(helper, { status: "stopped", lost: true, endedAt: this.#clock.now(), work: undefined });
      if (!work) continue;
      this.#notes.ended(work, "failed", answer);
      this.#notes.close(work, { isTold: false });
    }
  }

  /** Takes ended helpers off the list, all or those that are meant, and answers how many. */
  clearEnded(isMeant: (helper: WatchedHelper) => boolean = () => true): number {
    const ended = [...this.helpers.values()].filter((helper) => helper.endedAt > 0 && isMeant(helper));
    for (const { taskId } of ended) this.helpers.delete(taskId);
    return ended.length;
  }

  #begin({ kind }: WatchedHelper): Work {
    return this.#notes.begin(kind === "shell" ? "command" : "agent");
  }
}

function raise(helper: WatchedHelper, { tokens = 0, tools = 0, durationMs = 0 }: Figures): void {
  helper.tokens = Math.max(helper.tokens, tokens);
  helper.tools = Math.max(helper.tools, tools);
  helper.durationMs = Math.max(helper.durationMs, durationMs);
}
