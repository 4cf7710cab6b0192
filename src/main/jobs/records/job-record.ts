import type { JobStatus } from "../../../common/contract/records/chat-work.ts";

/** The content of a job's `state.json`. The start writes it once, and from then on only the job's worker does. */
export interface JobRecord {
  key: string;
  command: string;
  /** Empty only for a background task. */
  verify: string;
  cwd: string;
  status: JobStatus;
  startedAt: number;
  timeoutMs: number;
  /** 0 until the worker runs. */
  workerPid: number;
  /** When the worker's process began, which tells it from a later one with the same id. */
  workerBegan?: string;
  label?: string;
  keepRunning?: true;
  background?: true;
  /** With 0 the command is never taken for stuck. */
  stallMs?: number;
  retryOf?: string;
  url?: string;
  deadlineAt?: number;
  heartbeatAt?: number;
  /** The moment of the last heartbeat on `awakeMs`. */
  heartbeatAwakeMs?: number;
  /** How long the computer slept. The deadline moves by as much. */
  pausedMs?: number;
  commandPid?: number;
  /** Includes the output that no longer went into the log. */
  outputBytes?: number;
  lastOutputAt?: number;
  logTruncated?: true;
  /** When a server's verification first passed. */
  readyAt?: number;
  verifyExitCode?: number | null;
  stallReason?: "crash";
  warning?: string;
  exitCode?: number | null;
  error?: string;
  endedAt?: number;
}

/** A record as a reader judges it. Of a folder without a readable one, only key, status and error are known. */
export interface Job extends Partial<Omit<JobRecord, "key" | "status">>, Pick<JobRecord, "key" | "status"> {
  unrecorded?: true;
  /** The agent has read the outcome itself. */
  seen?: true;
  /** No report is owed: the agent was handed the outcome, or the user stopped the chat. */
  reported?: true;
}

export const JOB_TIMEOUT_MS = 24 * 60 * 60_000;
const ACTIVE: ReadonlySet<JobStatus> = new Set(["starting", "running", "verifying"]);
/** After these the agent may mend the cause and run the job again under another key. */
export const RETRYABLE: ReadonlySet<JobStatus> = new Set(["failed", "verification_failed", "stalled"]);

export const isActive = ({ status }: Job): boolean => ACTIVE.has(status);
export const isReady = (job: Job): boolean => isActive(job) && Boolean(job.readyAt);
export const isJobKey = (key: string): boolean => /^[a-zA-Z0-9][\w-]{0,79}$/.test(key);

/** Whether the job's chat still waits for it. */
export function awaited(job: Job): boolean {
  return isActive(job) && !job.readyAt && !job.background && !job.reported;
}

/** Whether the agent has yet to hear how the job ends, or has ended. */
export function isOwed(job: Job): boolean {
  return !job.background && !job.seen && !job.reported;
}

export function deadlineOf({ startedAt = 0, timeoutMs = 0, pausedMs = 0 }: Partial<JobRecord>): number {
  return startedAt + timeoutMs + pausedMs;
}
/** Whether the job has ended and nobody still has to hear of that. */
export const isSpent = (job: Job): boolean =>
  !isActive(job) && Boolean(job.seen || job.reported || job.background);
