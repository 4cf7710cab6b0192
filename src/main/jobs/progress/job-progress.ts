/**
 * The line under a running job. The window's poll of a chat on screen drives it, so a job that nobody looks at costs
 * nothing. A cheap model is asked only when the output doesn't say it in numbers.
 */

import type { JobProgress } from "../../../common/contract/records/chat-work.ts";
import type { Clock } from "../../base/clock.ts";
import { messageOf } from "../../base/page-registry.ts";
import type { Log } from "../../base/reporting.ts";
import { awaited, type Job } from "../records/job-record.ts";
import { tailOrNothing } from "../records/job-report.ts";
import {
  cleanSummary,
  clipped,
  groundedIn,
  outputLines,
  readsAsProgress,
  summaryPrompt,
} from "./progress-lines.ts";

const SUMMARY_EVERY_MS = 180_000;
const FIRST_SUMMARY_AFTER_MS = 60_000;
/** Every summary is a CLI process of its own. */
const MAX_IN_FLIGHT = 2;

export interface ProgressSource {
  root: string;
  redact(text: string): string;
  summarize(prompt: string): Promise<{ text: string; tokens: JobProgress["tokens"]; error: string }>;
}

interface Entry {
  shown: JobProgress;
  lines: string[];
  readAt: number;
  askedAt: number;
  askedOutputAt: number;
}

export function createJobProgress({ clock, log }: { clock: Clock; log: Log }) {
  const byRoot = new Map<string, Map<string, Entry>>();
  const asking = new Set<Entry>();

  /** Answers what is known of each awaited job, by key. Never waits for a summary. */
  function observe(source: ProgressSource, jobs: readonly Job[]): Map<string, JobProgress> {
    const entries = new Map<string, Entry>();
    for (const job of jobs.filter(awaited)) {
      const entry = byRoot.get(source.root)?.get(job.key) ?? newEntry();
      entries.set(job.key, entry);
      readOutput(source, job, entry);
      if (isDue(job, entry)) void ask(source, job, entry);
    }
    if (entries.size > 0) byRoot.set(source.root, entries);
    else byRoot.delete(source.root);
    const known = [...entries].filter(
      ([, { shown }]) => shown.text || shown.tokens.input || shown.tokens.output,
    );
    return new Map(known.map(([key, { shown }]) => [key, shown]));
  }

  function isDue({ startedAt = 0 }: Job, entry: Entry): boolean {
    const last = entry.lines.at(-1);
    const now = clock.now();
    if (!last || readsAsProgress(clipped(last)) || entry.readAt <= entry.askedOutputAt) return false;
    if (asking.has(entry) || asking.size >= MAX_IN_FLIGHT) return false;
    return now - startedAt >= FIRST_SUMMARY_AFTER_MS && now - entry.askedAt >= SUMMARY_EVERY_MS;
  }

  async function ask({ redact, summarize }: ProgressSource, job: Job, entry: Entry): Promise<void> {
    // The log doesn't name the job's key, which the agent has made up from the user's words.
    const say = (outcome: string) => log(`[job-progress] started=${job.startedAt ?? "-"} ${outcome}`);
    const [command, tail, at] = [redact(job.command ?? ""), entry.lines.join("\n"), entry.readAt];
    asking.add(entry);
    entry.askedAt = clock.now();
    entry.askedOutputAt = at;
    try {
      const { text, tokens, error } = await summarize(summaryPrompt(command, tail));
      const { input, output } = entry.shown.tokens;
      entry.shown = {
        ...entry.shown,
        tokens: { input: input + tokens.input, output: output + tokens.output },
      };
      const summary = cleanSummary(redact(text));
      if (!summary) return say(`no summary${error && ` (${clipped(redact(error), 200)})`}`);
      if (!groundedIn(summary, `${tail}\n${command}`))
        return say("summary dropped, a number in it is not in the output");
      // An exact count that was printed meanwhile says more.
      if (entry.shown.kind === "output" && entry.shown.at! > at) return;
      show(entry, "model", summary, at);
      say("summary shown");
    } catch (error) {
      say(`summary failed (${clipped(messageOf(error), 200)})`);
    } finally {
      asking.delete(entry);
    }
  }

  return { observe };
}

function newEntry(): Entry {
  return { shown: { tokens: { input: 0, output: 0 } }, lines: [], readAt: 0, askedAt: 0, askedOutputAt: 0 };
}

/** An older count or summary is worth more than a fresh line that only names the current step. */
function readOutput({ root, redact }: ProgressSource, { key, lastOutputAt = 0 }: Job, entry: Entry): void {
  if (lastOutputAt <= entry.readAt) return;
  entry.readAt = lastOutputAt;
  entry.lines = outputLines(redact(tailOrNothing(root, key)));
  const last = clipped(entry.lines.at(-1) ?? "");
  if (readsAsProgress(last)) show(entry, "output", last, lastOutputAt);
  else if (last && (entry.shown.kind ?? "raw") === "raw") show(entry, "raw", last, lastOutputAt);
}

function show(entry: Entry, kind: JobProgress["kind"], text: string, at: number): void {
  entry.shown = { text, kind, at, tokens: entry.shown.tokens };
}
