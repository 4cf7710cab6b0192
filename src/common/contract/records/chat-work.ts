// What runs beside a chat's answers: helper agents, jobs, background tasks, repeats.

import type { HelperStep } from "./chat-message.ts";
import type { AgentCli } from "./clis.ts";

export type JobStatus =
  | "starting"
  | "running"
  | "verifying"
  | "succeeded"
  | "failed"
  | "verification_failed"
  | "timed_out"
  | "cancelled"
  | "interrupted"
  | "stalled";

/** One agent or command that an agent CLI started, without its prompt and answer. The chat has those. */
export interface HelperAgentView {
  id: string;
  kind: "agent";
  /** A background command, not an agent. */
  shell: boolean;
  cli: AgentCli;
  name: string;
  /** "lost" when it ended with the process it ran in. */
  status: "running" | "completed" | "failed" | "stopped" | "lost";
  running: boolean;
  canStop: boolean;
  startedAt: number;
  endedAt: number;
  tokens: number;
  /** Whether `tokens` counts everything its requests processed, or only new input. */
  tokenBasis: "processed" | "new";
  tools: number;
  activity: string;
  /** The turn that started it waits for it. */
  foreground: boolean;
  /** The chat row that shows it; empty when there is none. */
  messageId: string;
  repoPath: string;
  projectName: string;
  chatId: string;
  chatTitle: string;
}

/** What a running helper agent has done so far. */
export interface HelperLog {
  /** The newest ones; `total` counts all. */
  steps: HelperStep[];
  total: number;
  /** The latest thing it said. */
  note: string;
}

/** An agent or command that a chat still waits on. */
export interface WaitItem {
  name: string;
  shell: boolean;
  startedAt: number;
  /** The agent or command has ended, and its result is still to be reported. */
  report?: true;
  /** It works in the process of the running turn. */
  inTurn?: true;
}

/** A note for a helper agent, on its way through the chat's main agent. */
export interface MailboxMessage {
  seq: number;
  id: string;
  /** The id of the `HelperAgentView`. */
  target: string;
  text: string;
  status: "waiting" | "sending" | "delivered" | "failed" | "uncertain" | "dismissed";
  attempts: number;
  nextAt: number;
  createdAt: number;
  updatedAt: number;
  error: string;
  receipt: string;
  /** Written by the user, or passed on by the main agent by itself. */
  origin: "panel" | "main";
  turnMessageId: string;
}

/** A note the main agent passed to a helper by itself. */
export interface RelayLine {
  id: string;
  /** A message of the turn it was sent in. */
  messageId: string;
  helperName: string;
  /** The helper's own row. */
  helperMessageId: string;
  state: "delivered" | "unknown";
  text: string;
  /** False when the CLI does not show the words it sent. */
  textKnown: boolean;
  at: number;
}

/** What the app knows about a chat's processes at this moment. */
export interface ChatProcesses {
  /** A turn runs. */
  busy: boolean;
  jobs: RunningJob[];
}

/** A job the chat waits on. Times are 0 when not known. */
export interface RunningJob {
  key: string;
  label?: string;
  status: "starting" | "running" | "verifying";
  startedAt: number;
  lastOutputAt: number;
  /** When it will be stopped. */
  deadlineAt: number;
  /** A server that is up, so nobody waits for its end. */
  ready?: true;
  progress?: JobProgress;
}

/** How far a job has got. Without `text`, it only tells what the summaries of the job's output have cost. */
export interface JobProgress {
  text?: string;
  /** The job's own count, its last output, or a model's summary. */
  kind?: "output" | "raw" | "model";
  at?: number;
  tokens: { input: number; output: number };
}

/**
 * A background task, or a job some chat waits on. A chat job's command and folder stay empty, and so does the chat of a
 * dev server that the user has started.
 */
export interface BackgroundTask {
  id: string;
  key: string;
  kind: "background" | "job";
  label: string;
  command: string;
  cwd: string;
  url: string;
  status: JobStatus | "";
  running: boolean;
  ready: boolean;
  startedAt: number;
  endedAt: number;
  exitCode: number | null;
  error: string;
  repoPath: string;
  projectName: string;
  chatId: string;
  chatTitle: string;
}

/** A wall-clock time on some days, in a time zone of its own. */
export interface RepeatRule {
  frequency: "daily" | "weekdays" | "weekly";
  /** HH:MM */
  time: string;
  timezone: string;
  /** 0 is Sunday. Counts only for a weekly rule. */
  weekday: number;
  /** What becomes of a run that was missed. */
  missed: "catch-up" | "skip";
}

/** A user message of a chat that is sent again on a rule. */
export interface Repeat extends RepeatRule {
  id: string;
  repoPath: string;
  chatId: string;
  messageId: string;
  connectorConnectionIds: string[];
  enabled: boolean;
  nextAt: number;
  lastRun: {
    status: "running" | "completed" | "failed" | "waiting" | "skipped" | "interrupted";
    at: number;
    runId?: string;
    finishedAt?: number;
    error?: string;
  } | null;
  /** Since when a due run waits for the chat to finish another answer. */
  waitingSince?: number;
  createdAt: number;
  updatedAt: number;
}
