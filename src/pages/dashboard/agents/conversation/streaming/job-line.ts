/** The working line's look for a chat that waits on jobs or on background work, in its turn or after it. */
import "./job-line.css";
import { isReport, opensTurn } from "../../../../../common/rules/chats/turns.ts";
import { h, setText } from "../../../../design/elements.ts";
import { loaded } from "../../model/chats/loaded-chats.ts";
import { ownState } from "../../model/own-state.ts";
import { workOf } from "../../model/work/chat-work.ts";
import { backgroundWords, jobWords, type Tokens, type WaitWords } from "./job-words.ts";

/**
 * What the summaries of each job have cost since the user's last message. It is kept here, since a job that
 * ends takes its own figure with it.
 */
const books = ownState(() => ({ byChat: new Map<string, { ask?: string; jobs: Map<string, Tokens> }>() }));

/** The lines of a chat that has no running turn, by their element's id. */
export const IDLE_LINES = {
  agentJobLine: (chatId: string) => jobWait(chatId, withJobSummaries(chatId, tokensSinceLastAsk(chatId))),
  agentBackgroundLine(chatId: string): WaitWords | undefined {
    const items = workOf(chatId).background;
    return items?.length ? backgroundWords(items, Date.now()) : undefined;
  },
};

export function hasIdleLine(chatId: string): boolean {
  return runningJobsOf(chatId).length > 0 || workOf(chatId).background.length > 0;
}

/** Undefined when the chat has no job. */
export function jobWait(chatId: string, spent: Tokens): WaitWords | undefined {
  const jobs = runningJobsOf(chatId);
  return jobs.length > 0 ? jobWords(jobs, spent, Date.now()) : undefined;
}

/** What the agent has used, and with it what the summaries of its jobs have cost. */
export function withJobSummaries(chatId: string, agent: Tokens): Tokens {
  return sumOf([agent, ...jobSummaryTokens(chatId)]);
}

/** Without words the line gets its usual look back. */
export function paintWait(line: HTMLElement, words: WaitWords | undefined): void {
  if (!words && !line.classList.contains("agent-job-update")) return;
  const label = line.querySelector(".agent-working-label")!;
  line.classList.toggle("agent-job-update", words !== undefined);
  label.role = words ? "status" : null;
  paintProgress(line, words?.progress ?? []);
  if (!words) return void delete line.dataset.tip;
  line.dataset.tip = words.tip;
  setText(label, words.label);
  setText(line.querySelector(".agent-working-meta"), words.meta);
}

function paintProgress(line: HTMLElement, progress: WaitWords["progress"]): void {
  const rows = [...line.querySelectorAll(".agent-job-progress-row")];
  for (const surplus of rows.slice(progress.length)) surplus.remove();
  for (const [at, { text, age }] of progress.entries()) {
    const row = (rows[at] as HTMLElement) ?? line.appendChild(progressRow());
    // The row itself shows only two lines of the text.
    row.dataset.tip = text;
    setText(row.firstChild, text);
    setText(row.lastChild, age);
  }
}

function progressRow(): HTMLElement {
  const parts = ["text", "age"].map((part) => h("div", { class: `agent-job-progress-${part}` }));
  return h("div", { class: "agent-job-progress-row" }, ...parts);
}

function runningJobsOf(chatId: string) {
  return workOf(chatId).processes?.jobs.filter(({ startedAt }) => startedAt > 0) ?? [];
}

function tokensSinceLastAsk(chatId: string): Tokens {
  const messages = loaded.chatById.get(chatId)?.messages ?? [];
  const usages = messages
    .slice(messages.findLastIndex(opensTurn) + 1)
    .flatMap((row) => (row.kind === "meta" && row.usage) || []);
  return sumOf(
    usages.map(({ input = 0, cacheRead = 0, output = 0 }) => ({
      input: Math.max(0, input - cacheRead),
      output,
    })),
  );
}

function jobSummaryTokens(chatId: string): Tokens[] {
  if (runningJobsOf(chatId).length === 0 && !books.byChat.has(chatId)) return [];
  const ask = loaded.chatById.get(chatId)?.messages.findLast((row) => opensTurn(row) && !isReport(row))?.id;
  const kept = books.byChat.get(chatId);
  const book = kept && kept.ask === ask ? kept : { ask, jobs: new Map<string, Tokens>() };
  books.byChat.set(chatId, book);
  for (const { key, progress } of runningJobsOf(chatId)) {
    if (!progress) continue;
    // A job that is started again counts from 0, so the higher figure is kept.
    const { input, output } = book.jobs.get(key) ?? progress.tokens;
    const { tokens } = progress;
    book.jobs.set(key, { input: Math.max(input, tokens.input), output: Math.max(output, tokens.output) });
  }
  return [...book.jobs.values()];
}

function sumOf(figures: Tokens[]): Tokens {
  const sum = (field: keyof Tokens) => figures.reduce((total, figure) => total + figure[field], 0);
  return { input: sum("input"), output: sum("output") };
}
