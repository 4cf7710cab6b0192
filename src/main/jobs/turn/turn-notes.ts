/** What the app says within a turn: to the agent between two of its runs, and to the user during a wait. */

import type { JobStatus } from "../../../common/contract/records/chat-work.ts";
import { jobName } from "../../../common/rules/chats/job-name.ts";
import type { CutShort } from "../../engine/index.ts";
import { awaited, isActive, isOwed, isReady, type Job } from "../records/job-record.ts";
import { jobSummary } from "../records/job-report.ts";

const OUTCOME_WORDS: Partial<Record<JobStatus, string>> = {
  succeeded: "finished",
  verification_failed: "finished, but its check failed",
  timed_out: "hit its time limit",
  interrupted: "stopped unexpectedly",
  stalled: "looked stuck and was stopped",
};

const quoted = (names: readonly string[]) => names.map((name) => `"${name}"`).join(", ");

/** `told` are those whose outcome the agent hears with this. The app doesn't come back to them. */
export function earlierJobsNote(jobs: readonly Job[], told: readonly Job[]): string {
  if (jobs.length === 0) return "";
  const keysOf = (some: Job[]) => some.map(({ key }) => key).join(", ");
  const carried = keysOf(jobs.filter(awaited));
  const serving = keysOf(jobs.filter((job) => isActive(job) && (job.readyAt || job.background)));
  const settled = keysOf(told.filter((job) => isOwed(job) && job.status !== "cancelled"));
  return [
    `\nExisting job records (do not rerun them):\n${JSON.stringify(jobs.map(jobSummary))}\n`,
    carried &&
      `Jobs still running from before: ${carried}. Do not start them again and do not poll them; Tamsel resumes you when they settle.\n`,
    serving && `Servers still running and ready from before: ${serving}. Do not start them again.\n`,
    settled &&
      `Settled since your last answer: ${settled}. When you have done what the user asks now, go on from these results with what they had asked for before, unless they have stopped it or want something else by now.\n`,
  ].join("");
}

export function settledNote({ summary, note }: { summary: string; note: string }): string {
  return `\nThe previously authorized jobs have settled:\n${summary}\nRead their status and logs as needed, and continue the user's request from these results. ${note} Report a failure, an interruption, a time-out or a stuck command (status stalled) explicitly. A successful job carries its recorded verification exit code: check it against the outcome the user asked for.`;
}

export function jobWaitNote(jobs: readonly Job[]): string {
  const names = [...new Set(jobs.map(jobName))];
  const subject = names.length > 1 ? `${names.length} jobs:` : "the job";
  const end = names.length > 1 ? "they end" : "it ends";
  return `Waiting for ${subject} ${quoted(names)}. When ${end}, the agent reads the result and continues. You can send a message any time.`;
}

/** Tells the user what became of the jobs. */
export function settledLine(settled: Job[]): string {
  const parts = settled.map(
    (job) =>
      `“${jobName(job)}” ${isReady(job) ? "is up and running" : (OUTCOME_WORDS[job.status] ?? job.status)}`,
  );
  return parts.length === 1 ? `Job ${parts[0]}.` : `Jobs ended: ${parts.join("; ")}.`;
}

/** For an agent whose run ended before its answer. */
export function resumeNote(result: CutShort, canSchedule: boolean): string {
  const { resumable, workCut, agentsCut, agentsStoppedByUser: stopped } = result;
  const userStop =
    stopped.length > 0 &&
    `The user pressed Stop on ${quoted(stopped)} themselves. That is their choice: do not start ${stopped.length > 1 ? "those agents again or do their" : "that agent again or do its"} work yourself.`;
  const noPromise = `Nothing wakes you later${canSchedule ? " unless you schedule that with tamsel-schedule" : ""}, so promise no message after this turn.`;
  const named = agentsCut.length > 0 ? ` (${quoted(agentsCut)})` : "";
  const sentences = (...parts: (string | false)[]) => parts.filter(Boolean).join(" ");

  if (resumable === "background-user-stopped")
    return sentences(
      userStop,
      "In two or three sentences, tell the user what had finished before the stop, from what you already know. Start no new work, and promise no message after this turn.",
    );
  if (resumable === "background-cut" && workCut)
    return sentences(
      userStop,
      `The background work${named} was stopped before it finished, because the agent that started it had already ended.`,
      "If you already have everything that was asked for, give the final answer now. Otherwise run the remaining work yourself in the foreground, wait for it, and then answer.",
      noPromise,
    );
  if (resumable === "background-cut")
    return sentences(
      `Your background ${agentsCut.length > 1 ? "agents" : "agent"} stopped before answering${named}, so the user has no final answer yet.`,
      userStop,
      `Finish the user's request now, in this turn: do the remaining work yourself, or start the agent${userStop ? " that was cut" : ""} again and wait for its result.`,
      noPromise,
    );
  if (resumable === "background-unresolved")
    return sentences(
      userStop,
      "Your last run ended while background work was unresolved, so there is no final answer. Check what that work actually did, repeat no finished step, and finish the user's request now, in this turn.",
    );
  return sentences(
    userStop,
    "Your last run ended before a final answer. Check what was done, repeat no finished step, and finish the user's request now with a final answer.",
  );
}
