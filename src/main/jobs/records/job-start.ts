import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, rmSync } from "node:fs";
import { resolve } from "node:path";
import { codeOf } from "../../base/files/whole-file.ts";
import type { Environment } from "../../base/system.ts";
import { findJob, jobFolder, listJobs, readJob, writeState } from "./job-folder.ts";
import { registerBackground } from "./job-index.ts";
import { writeProject } from "./job-place.ts";
import { isActive, isJobKey, isSpent, JOB_TIMEOUT_MS, type Job, type JobRecord } from "./job-record.ts";
import { isApartFromApp } from "./process-space.ts";

export const MAX_JOBS = 128;
export const IN_SANDBOX =
  "No job was started or stopped: this shell is in a sandbox, which ends every process when your tool call ends. Ask to run this same command outside the sandbox, or run the work directly and wait for it.";

export interface JobRequest
  extends Partial<
    Pick<JobRecord, "key" | "command" | "verify" | "label" | "url" | "timeoutMs" | "stallMs" | "retryOf">
  > {
  cwd: string;
  background?: boolean;
  keepRunning?: boolean;
}

export interface JobRuntime {
  execPath: string;
  /** The script of `tamsel-job`. */
  workerPath: string;
  /** The worker's whole environment. It may hold credentials, so it is never written down. */
  env: Environment;
}

/** A key never runs twice: starting it again answers the job that it names. */
export async function startJob(
  root: string,
  request: JobRequest,
  { execPath, workerPath, env }: JobRuntime,
): Promise<Job & { reused?: true }> {
  const folder = jobFolder(root, request.key ?? "");
  const record = checked(root, request);
  const addToIndex = () =>
    env.TAMSEL_BACKGROUND_INDEX && registerBackground(env.TAMSEL_BACKGROUND_INDEX, root, record.key);
  if (isApartFromApp(env)) throw new Error(IN_SANDBOX);
  mkdirSync(root, { recursive: true, mode: 0o700 });
  if (env.TAMSEL_JOB_PROJECT) writeProject(root, env.TAMSEL_JOB_PROJECT);
  if (!findJob(root, record.key)) makeRoom(root);

  if (!reserve(folder)) {
    const existing = readJob(root, record.key);
    const compared = ["command", "verify", "cwd", "keepRunning", "background"] as const;
    if (existing.command && compared.some((field) => existing[field] !== record[field]))
      throw new Error(
        "That job key already belongs to a different command. Inspect the existing job; it was not restarted.",
      );
    if (isActive(existing)) addToIndex();
    return { ...existing, reused: true };
  }

  try {
    writeState(folder, record);
  } catch (error) {
    // Nothing runs yet, so a full disk must not use the key up.
    rmSync(folder, { recursive: true, force: true });
    throw error;
  }
  addToIndex();
  try {
    const how = { cwd: record.cwd, env, detached: true, stdio: "ignore", windowsHide: true } as const;
    const worker = spawn(execPath, [workerPath, "worker", folder], how);
    await once(worker, "spawn");
    worker.unref();
    return record;
  } catch (error) {
    writeState(folder, { ...record, status: "failed", error: (error as Error).message, endedAt: Date.now() });
    throw error;
  }
}

function checked(root: string, request: JobRequest): JobRecord {
  const { key = "", background, keepRunning, stallMs, timeoutMs = JOB_TIMEOUT_MS } = request;
  const trimmed = (text = "") => text.trim();
  const [command, verify] = [trimmed(request.command), trimmed(request.verify)];
  const [label, url, retryOf] = [request.label, request.url, request.retryOf].map(trimmed);

  if (!command) throw new Error("A job needs --command.");
  if (label && (label.length > 80 || /[\r\n]/.test(label)))
    throw new Error("Use a job label of at most 80 characters on one line.");
  if (!verify && !background)
    throw new Error("A job needs both --command and --verify. Verification must check the requested result.");
  if (url && !/^https?:\/\/\S+$/i.test(url)) throw new Error("Use an http:// or https:// address for --url.");
  if (!(timeoutMs > 0 && timeoutMs <= JOB_TIMEOUT_MS))
    throw new Error(
      `${background ? "A background task" : "The job"} deadline must be positive and no longer than 24 hours.`,
    );
  if (stallMs !== undefined && !(stallMs >= 0 && stallMs <= JOB_TIMEOUT_MS))
    throw new Error("Use --stall-minutes from 0 (never stop a quiet command) to 1440.");
  if (retryOf) checkRetry(root, key, retryOf);

  return {
    key,
    command,
    verify,
    cwd: resolve(request.cwd),
    status: "starting",
    startedAt: Date.now(),
    timeoutMs,
    workerPid: 0,
    stallMs,
    label: label || undefined,
    keepRunning: keepRunning || background || undefined,
    background: background || undefined,
    retryOf: retryOf || undefined,
    url: url || undefined,
  };
}

function checkRetry(root: string, key: string, retryOf: string): void {
  if (retryOf === key) throw new Error("--retry-of names the job that failed; give the retry a new --key.");
  const failed = isJobKey(retryOf) && findJob(root, retryOf);
  if (!failed) throw new Error(`--retry-of ${retryOf}: this chat has no job with that key.`);
  if (isActive(failed)) throw new Error(`--retry-of ${retryOf}: that job is still running.`);
}

/** Removes the oldest of the jobs whose end nobody still has to hear of. */
function makeRoom(root: string): void {
  const jobs = listJobs(root);
  const surplus = jobs.length - MAX_JOBS + 1;
  if (surplus <= 0) return;
  const spent = jobs.filter(isSpent);
  if (spent.length < surplus) throw new Error("This chat has reached its job record limit.");
  for (const { key } of spent.slice(0, surplus))
    rmSync(jobFolder(root, key), { recursive: true, force: true });
}

/** Only one of two racing starts can make the folder. */
function reserve(folder: string): boolean {
  try {
    mkdirSync(folder, { mode: 0o700 });
    return true;
  } catch (error) {
    if (codeOf(error) === "EEXIST") return false;
    throw error;
  }
}
