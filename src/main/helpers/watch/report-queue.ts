/** The helpers that have ended and of which the user has not been told, and the words for that. */

import { taskLabel } from "../../../common/rules/helpers/task-label.ts";
import type { KeptProcess } from "../../engine/index.ts";
import type { End, HelperEnding, WatchedHelper } from "./watched-helper.ts";

const ANSWER_CHARS = 6000;

export interface ReportItem
  extends Readonly<Pick<WatchedHelper, "taskId" | "name" | "answer" | "kind" | "startedAt">> {
  readonly status: HelperEnding;
  readonly reporter: Exclude<End["reporter"], "none">;
  /** The process in which the helper ran. */
  readonly process?: KeptProcess;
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
  revision = 0;
  /** Whose records are being read. */
  process?: KeptProcess;

  /** Those that a turn is telling right now come first. */
  get all(): ReportItem[] {
    return [...this.#delivering, ...this.#waiting];
  }

  waitingFor(reporter: ReportItem["reporter"]): ReportItem[] {
    return this.#waiting.filter((item) => item.reporter === reporter);
  }

  add(item: ReportItem): void {
    this.#waiting.push({ ...item, process: this.process });
    this.revision++;
  }

  /** What a CLI would tell in a thread that the chat has left, the app has to ask for in the present one. */
  takeOver(presentThread: string): void {
    this.#waiting = this.#waiting.map((item) =>
      item.process && item.process.sessionId !== presentThread ? { ...item, reporter: "app" } : item,
    );
  }

  /** They count as waited for until they are finished or put back. */
  take(reporter: ReportItem["reporter"]): Report {
    const items = this.waitingFor(reporter);
    this.drop(items);
    this.#delivering.push(...items);
    return { note: reportNote(items), prompt: reportPrompt(items), items };
  }

  finish(items: readonly ReportItem[]): void {
    this.#delivering = this.#delivering.filter((item) => !items.includes(item));
    this.revision++;
  }

  /** Ahead of whatever has ended since. */
  putBack(items: readonly ReportItem[]): void {
    const returned = this.#delivering.filter((item) => items.includes(item));
    this.finish(returned);
    this.#waiting.unshift(...returned);
  }

  drop(items: readonly ReportItem[]): void {
    this.#waiting = this.#waiting.filter((item) => !items.includes(item));
    this.revision++;
  }

  clear(): void {
    if (this.all.length === 0) return;
    this.#waiting = [];
    this.#delivering = [];
    this.revision++;
  }
}

export function reportNote(items: readonly ReportItem[]): string {
  if (items.length === 0) return "A background agent reported back";
  const names = [...new Set(items.map(({ name }) => name))];
  const verb = items.some(({ status }) => status === "completed") ? "finished" : "stopped";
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
  const parts = items.map(({ name, status, answer }) => {
    const said = answer.trim();
    const quoted = said.length > ANSWER_CHARS ? `${said.slice(0, ANSWER_CHARS)}\n[cut]` : said;
    const ending = status === "completed" ? "finished" : status;
    return `Background agent "${name}" ${ending}. ${said ? `Its final message:\n${quoted}` : "It left no final message."}`;
  });
  return [
    `Tamsel note: ${parts.join("\n\n")}`,
    "Report this to the user now, in light of what they asked for. Do not start the agent again unless its work is clearly unfinished.",
  ].join("\n\n");
}
