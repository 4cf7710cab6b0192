/** What the lines under a chat say of the jobs and the background work that it waits on. */
import type { RunningJob, WaitItem } from "../../../../../common/contract/records/chat-work.ts";
import { formatDuration } from "../../../../../common/rules/chats/format-duration.ts";
import { formatTokens } from "../../../../../common/rules/chats/format-tokens.ts";
import { jobName } from "../../../../../common/rules/chats/job-name.ts";
import { SEPARATOR } from "../../turns/rows/closing-words.ts";

export interface Tokens {
  input: number;
  output: number;
}

export interface WaitWords {
  label: string;
  meta: string;
  tip: string;
  /** One for each job, when the label stands for several. */
  progress: { text: string; age: string }[];
}

export function jobWords(jobs: RunningJob[], spent: Tokens, now: number): WaitWords {
  const shown = jobs.every(({ ready }) => ready) ? jobs : jobs.filter(({ ready }) => !ready);
  const limits = jobs.map(({ key, deadlineAt }) =>
    deadlineAt
      ? `${key}: Time limit ${deadlineAt > now ? `in ${spanText(deadlineAt - now)}` : "reached"}`
      : key,
  );
  const tokens = `Tokens: ${formatTokens(spent.input)} in / ${formatTokens(spent.output)} out`;
  return {
    label: jobHeadline(shown),
    meta: jobBriefParts(shown, now).join(SEPARATOR),
    tip: [...limits, ...(spent.input || spent.output ? [tokens] : [])].join("\n"),
    progress: (shown.length > 1 ? shown.filter((job) => !job.ready && updateOf(job)) : []).map((job) => ({
      text: updateOf(job),
      age: job.progress?.at ? `Updated ${spanText(now - job.progress.at)} ago` : "",
    })),
  };
}

export function backgroundWords(items: readonly WaitItem[], now: number): WaitWords {
  const [label, next] = backgroundWaitTexts(items);
  const since = Math.min(...items.map(({ startedAt }) => startedAt || now));
  const names = items.flatMap(({ name }) => name || []);
  return {
    label,
    meta: `${items.every(({ report }) => report) ? "Waiting" : "Running"} for ${clockText(now - since)}${SEPARATOR}${next}`,
    tip: [`${label}. ${next}.`, ...(names.length > 1 ? names : []), "You can send a message any time."].join(
      "\n",
    ),
    progress: [],
  };
}

function jobHeadline(jobs: RunningJob[]): string {
  const job = jobs[0]!;
  if (jobs.length > 1)
    return `${jobs.length} jobs ${job.ready ? "ready" : "running"}: ${jobs.map(jobName).join(", ")}`;
  if (job.ready) return `Server ready: ${jobName(job)}`;
  const state = { starting: "Starting", verifying: "Verifying", running: "Running" }[job.status];
  return updateOf(job) || `${state}: ${jobName(job)}`;
}

function updateOf(job: RunningJob): string {
  const { text, kind } = job.progress ?? {};
  return text ? `${jobName(job)}: ${kind === "raw" ? "Last output: " : ""}${text}` : "";
}

function jobBriefParts(jobs: RunningJob[], now: number): string[] {
  const { ready, progress, lastOutputAt } = jobs[0]!;
  const clock = `${ready ? "Up" : "Running"} for ${clockText(now - Math.min(...jobs.map((job) => job.startedAt)))}`;
  if (ready || jobs.length > 1) return [clock];
  if (progress?.text && progress.at)
    return [
      clock,
      `${progress.kind === "raw" ? "Output" : "Progress"} updated ${spanText(now - progress.at)} ago`,
    ];
  return [
    clock,
    lastOutputAt ? `Last output ${spanText(now - lastOutputAt)} ago` : "Waiting for first output",
  ];
}

function backgroundWaitTexts(items: readonly WaitItem[]): [headline: string, next: string] {
  if (items.every(({ report }) => report))
    return [
      "Waiting for the agent to report results",
      "The background work has ended; the agent will report its results",
    ];
  if (items.some(({ report }) => report))
    return ["Waiting for background work and results", "The agent continues as background work reports back"];
  if (items.length === 1) {
    const { name, shell } = items[0]!;
    const headline = `Waiting for a background ${shell ? "command" : "agent"}${name ? `: ${name}` : ""}`;
    return [headline, `The agent continues when it ${shell ? "ends" : "reports back"}`];
  }
  const commands = items.filter(({ shell }) => shell).length;
  const counted = (count: number, word: string) =>
    count && `${count} background ${word}${count > 1 ? "s" : ""}`;
  const counts = [counted(items.length - commands, "agent"), counted(commands, "command")].filter(Boolean);
  return [`Waiting for ${counts.join(" and ")}`, "The agent continues as each one ends"];
}

/** An age: "38s", "12m", "4h 12m". */
function spanText(ms: number): string {
  return formatDuration(ms).replace(/ \d+s$/, "");
}

function clockText(ms: number): string {
  return formatDuration(Math.floor(ms / 1000) * 1000);
}
