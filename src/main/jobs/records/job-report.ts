/** What an agent reads about its jobs. */
import { attempt } from "../../base/thrown.ts";
import { tailJob } from "./job-folder.ts";
import { isReady, type Job, RETRYABLE } from "./job-record.ts";

const LAST_LINES = 20;
const MAX_LINE_CHARS = 300;
const ERROR_HEADER = /(Error|Exception)( \[\w+\])?:|Traceback \(most recent call last\)|panic:|fatal error:/;

const RETRY_ADVICE = [
  "Read their lastLines and, for more, `tamsel-job tail <key>`.",
  "When the cause lies inside the user's request and you can mend it (a fault in your own script or command, a wrong path or flag, a missing dependency), fix it and retry once.",
  "Run a corrected command expected to finish within one minute directly, with its verification, and report that outcome beside the failed job.",
  "Otherwise start the job once more under a new key with `--retry-of <failed key>` and end your turn with a short note; Tamsel resumes you with the result.",
  "Never rerun a command unchanged.",
  "Report instead when the fix needs the user's decision, or the cause lies outside the request (network, account, hardware).",
].join(" ");

/** Fields that don't apply are undefined, and so stay out of the JSON. */
export function jobSummary(job: Job) {
  const { key, status, exitCode, verifyExitCode, error, retryOf, background, url, warning } = job;
  const ready = isReady(job) || undefined;
  return { key, status, exitCode, verifyExitCode, error, retryOf, ready, background, url, warning };
}

interface ReportOptions {
  offerRetry?: boolean;
  /** Failures that are not new were reported before. */
  isNew?(key: string): boolean;
  /** A command may print a secret that the agent was never shown. */
  redact(text: string): string;
}

export function settledReport(root: string, jobs: readonly Job[], options: ReportOptions) {
  const { offerRetry = true, isNew = () => true, redact } = options;
  const failed = jobs.filter(({ key, status }) => RETRYABLE.has(status) && isNew(key));
  const open = failed.filter(({ key }) => !jobs.some(({ retryOf }) => retryOf === key));
  const offered = open.filter(({ retryOf }) => offerRetry && !retryOf);
  const spent = open.filter((job) => !offered.includes(job));
  const keysOf = (some: Job[]) => some.map(({ key }) => key).join(", ");
  const note = [
    offered.length > 0 && `Failed: ${keysOf(offered)}. ${RETRY_ADVICE}`,
    spent.length > 0 &&
      `Do not rerun ${keysOf(spent)}: ${spent.length > 1 ? "they were" : "it was"} already a retry, or this request has used its reruns. Report what failed and why.`,
    "Take up nothing that the user has stopped. Do not start the other jobs above again.",
  ];
  const summary = jobs.map((job) => ({
    ...jobSummary(job),
    lastLines: failed.includes(job) ? lastLines(redact(tailOrNothing(root, job.key))) : undefined,
  }));
  return {
    summary: JSON.stringify(summary),
    note: note.filter(Boolean).join(" "),
    offersRetry: offered.length > 0,
  };
}

export function tailOrNothing(root: string, key: string): string {
  return attempt(() => tailJob(root, key)) ?? "";
}

/** A long stack must not push the error's own line out. */
export function lastLines(log: string): string[] {
  const lines = log
    .split("\n")
    .map((line) => line.trimEnd())
    .filter(Boolean);
  const last = lines.slice(-LAST_LINES);
  const header = lines.findLastIndex((line) => ERROR_HEADER.test(line));
  const shown =
    header >= 0 && header < lines.length - LAST_LINES ? [lines[header]!, "...", ...last.slice(2)] : last;
  return shown.map((line) => (line.length > MAX_LINE_CHARS ? `${line.slice(0, MAX_LINE_CHARS)}...` : line));
}
