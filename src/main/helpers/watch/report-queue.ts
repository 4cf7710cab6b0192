/** The helpers that have ended and of which the user has not been told, and the words for that. */

import { taskLabel } from "../../../common/rules/helpers/task-label.ts";
import type { Errand, Work, WorkRecord } from "../../turns/index.ts";
import type { End, HelperEnding, WatchedHelper } from "./watched-helper.ts";

const ANSWER_CHARS = 6000;

export interface ReportItem
  extends Readonly<Pick<WatchedHelper, "taskId" | "name" | "rests" | "answer" | "kind" | "startedAt">> {
  readonly status: HelperEnding;
  readonly reporter: Exclude<End["reporter"], "none">;
  readonly work: Work;
}

export interface Report {
  /** What the chat shows. */
  note: string;
  /** What the agent is asked, when the app has to ask. */
  prompt: string;
  items: ReportItem[];
}

export class ReportQueue {
  /** Oldest first. */
  #waiting: ReportItem[] = [];
  #delivering: ReportItem[] = [];
  readonly #notes: Pick<WorkRecord, "close">;
  revision = 0;

  constructor(notes: Pick<WorkRecord, "close">) {
    this.#notes = notes;
  }

  /** All reports that are owed. Those that a turn is telling right now come first. */
  get all(): ReportItem[] {
    return [...this.#delivering, ...this.#waiting];
  }

  /** The reports that no turn is telling yet. */
  get waiting(): readonly ReportItem[] {
    return this.#waiting;
  }

  waitingFor(reporter: ReportItem["reporter"]): ReportItem[] {
    return this.#waiting.filter((item) => item.reporter === reporter);
  }

  add(item: ReportItem): void {
    this.#waiting.push(item);
    this.revision++;
  }

  /** Has the app ask for the CLI's reports too, since the chat has left the thread that would tell them. */
  takeOver(): void {
    this.#waiting = this.#waiting.map((item) => ({ ...item, reporter: "app" }));
  }

  /**
   * Takes the reports that one turn is to tell. They still count as waiting until they are finished or put
   * back. A CLI tells of all at once. The app asks only for those of the same errand, so that each report
   * reaches whom it concerns.
   */
  take(reporter: ReportItem["reporter"]): Report {
    const waiting = this.waitingFor(reporter);
    const first = waiting[0]?.work.errands ?? [];
    const isConcerned = ({ work }: ReportItem) => work.errands.some((errand) => first.includes(errand));
    const items = reporter === "cli" ? waiting : waiting.filter(isConcerned);
    this.#waiting = without(this.#waiting, items);
    this.#delivering.push(...items);
    this.revision++;
    return { note: reportNote(items), prompt: reportPrompt(items), items };
  }

  /** `isTold`: the turn that was to tell of them has run. */
  finish(items: readonly ReportItem[], how: { isTold: boolean }): void {
    this.#delivering = without(this.#delivering, items);
    this.revision++;
    for (const { work } of items) this.#notes.close(work, how);
  }

  /** Puts reports back that could not be told, ahead of those that have come since. */
  putBack(items: readonly ReportItem[]): void {
    const returned = this.#delivering.filter((item) => items.includes(item));
    this.#delivering = without(this.#delivering, returned);
    this.#waiting.unshift(...returned);
    this.revision++;
  }

  /** Drops reports of which no turn is to tell. */
  drop(items: readonly ReportItem[]): void {
    if (items.length === 0) return;
    this.#waiting = without(this.#waiting, items);
    this.revision++;
    for (const { work } of items) this.#notes.close(work, { isTold: false });
  }

  clear(): void {
    this.#waiting.push(...this.#delivering.splice(0));
    this.drop([...this.#waiting]);
  }
}

/** The errands that the reports belong to, each once. */
export function errandsOf(items: readonly ReportItem[]): Errand[] {
  return [...new Set(items.flatMap(({ work }) => work.errands))];
}

function without(items: readonly ReportItem[], gone: readonly ReportItem[]): ReportItem[] {
  return items.filter((item) => !gone.includes(item));
}

export function reportNote(items: readonly Pick<ReportItem, "name" | "status" | "rests" | "kind">[]): string {
  if (items.length === 0) return "A background agent reported back";
  const names = [...new Set(items.map(({ name }) => name))];
  const hasFinished = items.some(({ status, rests }) => status === "completed" && !rests);
  const verb = hasFinished ? "finished" : items.some(({ rests }) => rests) ? "reported back" : "stopped";
  const shells = items.filter(({ kind }) => kind === "shell").length;
  const noun = shells === items.length ? "command" : "agent";
  const label = taskLabel(names[0]!);
  if (names.length === 1)
    return label ? `Background ${noun} "${label}" ${verb}` : `A background ${noun} ${verb}`;
  const all = shells > 0 && shells < items.length ? "tasks" : `${noun}s`;
  return `${names.length} background ${all} ${verb}`;
}

function reportPrompt(items: readonly ReportItem[]): string {
  if (items.length === 0) return "";
  const parts = items.map(({ name, kind, status, rests, answer }) => {
    const said = answer.trim();
    const quoted = said.length > ANSWER_CHARS ? `${said.slice(0, ANSWER_CHARS)}\n[cut]` : said;
    const ending = rests ? "reported back" : status === "completed" ? "finished" : status;
    return `Background ${kind === "shell" ? "command" : kind} "${name}" ${ending}. ${said ? `Its final message:\n${quoted}` : "It left no final message."}`;
  });
  return [
    `Tamsel note: ${parts.join("\n\n")}`,
    "Report this to the user now, in light of what they asked for. Do not start the agent again unless its work is clearly unfinished.",
  ].join("\n\n");
}
