/**
 * A job is a folder under its chat's root, which the agent's command, the worker and the app share without talking to
 * each other. The files are small, and every reader reads them afresh.
 */
import { execFileSync } from "node:child_process";
import * as fs from "node:fs";
import { join } from "node:path";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { codeOf, readJsonFile, whenFree } from "../../base/files/whole-file.ts";
import { isThere, processStart } from "../../base/programs/process-start.ts";
import { hostOs } from "../../base/system.ts";
import { isActive, isJobKey, type Job, type JobRecord } from "./job-record.ts";
import { isApartFromApp } from "./process-space.ts";

const STALE_MS = 120_000;
/**
 * A worker writes a heartbeat every second. Only when the last one is older than this is it checked when the
 * process with the worker's id began, which on a Mac takes a program.
 */
const QUIET_MS = 10_000;
const START_GRACE_MS = 30_000;
/** What `tailJob` reads. */
export const TAIL_BYTES = 16_384;

type Marker = "cancel" | "seen" | "reported";

export function jobFolder(root: string, key: string): string {
  if (!isJobKey(key)) throw new Error("Use a job key of 1-80 letters, numbers, hyphens or underscores.");
  return join(root, key);
}

/** Oldest first. */
export function listJobs(root: string): Job[] {
  return readJobs(root, jobKeysIn(root));
}

/** Reads no record of the others, which after a year are nearly all. */
export function listUnreportedJobs(root: string): Job[] {
  const keys = jobKeysIn(root);
  return readJobs(
    root,
    keys.filter((key) => !hasMarker(jobFolder(root, key), "reported")),
  );
}

/** The jobs in whose folders nothing has changed since `time`. Reads no record of the others. */
export function listJobsBefore(root: string, time: number): Job[] {
  const changedAt = (key: string) =>
    fs.statSync(jobFolder(root, key), { throwIfNoEntry: false })?.mtimeMs ?? time;
  return readJobs(
    root,
    jobKeysIn(root).filter((key) => changedAt(key) < time),
  );
}

function readJobs(root: string, keys: string[]): Job[] {
  return keys
    .flatMap((key) => findJob(root, key) ?? [])
    .sort((one, other) => (one.startedAt ?? 0) - (other.startedAt ?? 0));
}

/** Whatever else lies in the root is passed over. */
function jobKeysIn(root: string): string[] {
  if (!fs.existsSync(root)) return [];
  const entries = fs.readdirSync(root, { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory() && isJobKey(entry.name)).map(({ name }) => name);
}

export function readJob(root: string, key: string): Job {
  const job = findJob(root, key);
  if (!job) throw new Error(`This chat has no job with the key ${key}.`);
  return job;
}

export function findJob(root: string, key: string, now = Date.now(), wokeAt = lastWakeAt): Job | null {
  const folder = jobFolder(root, key);
  const job = judged(folder, key, now, wokeAt);
  if (!job) return null;
  if (!isActive(job) && hasMarker(folder, "seen")) job.seen = true;
  if (hasMarker(folder, "reported")) job.reported = true;
  return job;
}

/** How long the computer has been awake. The same for every process. On a Mac it includes sleep. */
export const awakeMs = (): number => Number(process.hrtime.bigint() / 1_000_000n);

/** Answers the job as it was. Its worker finds the marker within a second. */
export function cancelJob(root: string, key: string): Job {
  const job = readJob(root, key);
  if (isActive(job)) mark(root, key, "cancel");
  return job;
}

/** A marker that can't be written costs a repeated report at most. */
export function markAll(root: string, jobs: readonly Job[], marker: Exclude<Marker, "cancel">): void {
  for (const { key } of jobs) {
    try {
      mark(root, key, marker);
    } catch {}
  }
}

export function hasMarker(folder: string, marker: Marker): boolean {
  return fs.existsSync(join(folder, marker));
}

/** The end of the log, which may begin inside a line. Empty when nothing was written. */
export function tailJob(root: string, key: string): string {
  const log = join(jobFolder(root, key), "output.log");
  if (!fs.existsSync(log)) return "";
  const file = fs.openSync(log, "r");
  try {
    const tail = Buffer.alloc(TAIL_BYTES);
    const from = Math.max(0, fs.fstatSync(file).size - TAIL_BYTES);
    return tail.toString("utf8", 0, fs.readSync(file, tail, 0, TAIL_BYTES, from));
  } finally {
    fs.closeSync(file);
  }
}

/** Never makes the folder: a worker whose chat was deleted must fail, and so stop its command. */
export function writeState(folder: string, record: JobRecord): void {
  const temporary = join(folder, `state-${process.pid}.tmp`);
  try {
    fs.writeFileSync(temporary, JSON.stringify(record), { mode: 0o600 });
    whenFree(() => fs.renameSync(temporary, join(folder, "state.json")));
  } catch (error) {
    fs.rmSync(temporary, { force: true });
    throw error;
  }
}

function mark(root: string, key: string, marker: Marker): void {
  try {
    fs.writeFileSync(join(jobFolder(root, key), marker), "", { mode: 0o600, flag: "wx" });
  } catch (error) {
    if (codeOf(error) !== "EEXIST") throw error;
  }
}

/** "interrupted" is only ever a reader's judgement. It is never written, and never a reason to run the command again. */
function judged(folder: string, key: string, now: number, wokeAt: () => number): Job | null {
  const job = stored(folder, key, now);
  if (!job || !isActive(job)) return job;
  const interrupted = (error: string): Job => ({ ...job, status: "interrupted", error });
  const { workerPid, workerBegan, startedAt, heartbeatAt } = job;
  const { heartbeatAwakeMs = Number.POSITIVE_INFINITY } = job;
  if (workerPid && !isAlive(workerPid, heartbeatAt && now - heartbeatAt > QUIET_MS ? workerBegan : "")) {
    // The worker may have written its last record since the first look.
    const last = stored(folder, key, now);
    if (!last || !isActive(last)) return last;
    return interrupted("The worker exited without a completion record. Inspect the log before retrying.");
  }
  if (!workerPid && startedAt && now - startedAt > START_GRACE_MS)
    return interrupted("The worker did not start.");
  // Right after sleep every heartbeat is old. The count begins anew when the computer does.
  const silentMs = awakeMs() - heartbeatAwakeMs;
  const isSilent = silentMs < 0 || silentMs > STALE_MS;
  if (heartbeatAt && now - heartbeatAt > STALE_MS && isSilent && now - wokeAt() > STALE_MS)
    return interrupted(
      "The worker stopped reporting its status. Inspect the existing process before retrying.",
    );
  return job;
}

function stored(folder: string, key: string, now: number): Job | null {
  const file = readJsonFile(join(folder, "state.json"));
  if (file.state === "missing") {
    const made = fs.statSync(folder, { throwIfNoEntry: false });
    if (!made) return null;
    const status = now - made.mtimeMs < START_GRACE_MS ? "starting" : "interrupted";
    return { key, status, error: "Job launch has no status record.", unrecorded: true };
  }
  if (file.state === "read" && typeof fieldsOf(file.value).status === "string")
    return { ...(file.value as JobRecord), key, unrecorded: undefined };
  return { key, status: "interrupted", error: "The job's status record can't be read.", unrecorded: true };
}

/**
 * True also where this can't be told, and then the heartbeat decides. The id may have gone to another
 * process, which began at another time.
 */
function isAlive(pid: number, began?: string): boolean {
  if (isApartFromApp(process.env)) return true;
  return isThere(pid) && (!began || processStart(pid) === began);
}

/** 0 where the system doesn't tell. */
function lastWakeAt(): number {
  if (hostOs() !== "darwin") return 0;
  try {
    const said = execFileSync("/usr/sbin/sysctl", ["-n", "kern.waketime"], {
      encoding: "utf8",
      timeout: 2000,
    });
    return Number(/sec\s*=\s*(\d+)/.exec(said)?.[1] ?? 0) * 1000;
  } catch {
    return 0;
  }
}
