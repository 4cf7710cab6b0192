/** The process that sits through a job. It outlives the turn and the app, and tells nobody but the job's folder. */
import { randomUUID } from "node:crypto";
import { appendFileSync, existsSync, openSync, readFileSync, writeFileSync, writeSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { ProductEvent } from "../../../common/rules/analytics/events.ts";
import { processStart } from "../../base/programs/process-start.ts";
import { type Environment, hostOs } from "../../base/system.ts";
import { countFromTool } from "../../base/tool-analytics.ts";
import { awakeMs, hasMarker, TAIL_BYTES, writeState } from "../records/job-folder.ts";
import { projectOf } from "../records/job-place.ts";
import { deadlineOf, type JobRecord } from "../records/job-record.ts";
import { jobKind } from "./job-kind.ts";
import { type JobShell, type ShellEnd, startShell } from "./job-shell.ts";
import { createStallRule, groupCpuSeconds, type StallLimits, stallError } from "./stall-rule.ts";

export const LOG_LIMIT = 8 * 1024 * 1024;
const LEFT_OUT = Buffer.from("\n[Tamsel] Some output is left out here, since the log passed 8 MB.\n");
const CHECK_MS = 1000;
const STOP_GRACE_MS = 2000;
const READY_CHECK_MS = 30_000;
const STALL_SAMPLE_MS = 15_000;
const TAIL_CHARS = 4096;
const OUTPUT_LEFT_OPEN =
  "The command ended, but a background process it started kept its output open. Tamsel stopped waiting for it and did not stop that process.";

type StopReason = "timed_out" | "cancelled" | "stalled" | "failed";

/** Throws when the folder has had a worker before. */
export async function runWorker(folder: string, env: Environment): Promise<void> {
  const record: JobRecord = JSON.parse(readFileSync(join(folder, "state.json"), "utf8"));
  writeFileSync(join(folder, "worker.lock"), "", { flag: "wx", mode: 0o600 });
  await new JobWorker(folder, record, env).run();
}

class JobWorker {
  readonly #folder: string;
  readonly #record: JobRecord;
  readonly #env: Environment;
  /** May be empty. */
  readonly #project: string;
  readonly #log: number;
  #loggedBytes = 0;
  #logEnd = Buffer.alloc(0);
  readonly #stallLimits: StallLimits;
  readonly #stallRule: ReturnType<typeof createStallRule>;
  #shell: JobShell | undefined;
  #probe: JobShell | undefined;
  /** Why the command was ended. The first reason stays, and is the job's status whatever the exit code. */
  #stopReason: StopReason | undefined;
  #outputTail = "";
  readonly #count: (event: ProductEvent, props?: Record<string, unknown>) => void;
  #lastCheck = Date.now();
  #nextSample = 0;

  constructor(folder: string, record: JobRecord, env: Environment) {
    this.#folder = folder;
    this.#record = record;
    this.#env = env;
    this.#project = projectOf(dirname(folder));
    const counted = { job_kind: jobKind(record), operation_id: randomUUID() };
    this.#count = (event, props) => countFromTool(env, event, { ...counted, ...props });
    this.#log = openSync(join(folder, "output.log"), "w", 0o600);
    const mayBeQuiet = record.keepRunning || hostOs() === "win32";
    const windowMs = mayBeQuiet ? 0 : (record.stallMs ?? this.#tuned("STALL", 300_000));
    this.#stallLimits = { windowMs, crashQuietMs: Math.min(windowMs, this.#tuned("CRASH_QUIET", 60_000)) };
    this.#stallRule = createStallRule(this.#stallLimits);
  }

  async run(): Promise<void> {
    const record = this.#record;
    for (const signal of ["SIGTERM", "SIGINT"]) process.on(signal, () => this.#stop("cancelled"));
    record.workerPid = process.pid;
    record.workerBegan = processStart(process.pid);
    record.status = "running";
    this.#count("job_started", { keep_running: record.keepRunning === true });
    this.#check();
    const checks = setInterval(() => this.#check(), CHECK_MS);
    try {
      const outcome = await this.#work();
      record.status = this.#stopReason ?? outcome;
    } catch (error) {
      this.#shell?.signal("SIGKILL");
      record.status = "failed";
      record.error = (error as Error).message;
    }
    clearInterval(checks);
    this.#probe?.signal("SIGKILL");
    record.error ??= "";
    record.endedAt = Date.now();
    writeState(this.#folder, record);
    this.#countEnd(record.endedAt - record.startedAt);
  }

  #countEnd(duration_ms: number): void {
    const { status, verifyExitCode } = this.#record;
    if (status === "succeeded")
      this.#count("job_completed", { duration_ms, verify_passed: verifyExitCode === 0 });
    else if (status === "cancelled") this.#count("job_cancelled", { reason: "user" });
    else {
      const stage = status === "verification_failed" ? "verification" : "job";
      const error_code = status === "timed_out" ? "timeout" : "unknown";
      this.#count("job_failed", { duration_ms, stage, error_code });
    }
  }

  async #work(): Promise<JobRecord["status"]> {
    const record = this.#record;
    const readLog = `Read the job log with tail ${record.key}.`;
    const running = this.#runLine(record.command);
    if (this.#shell && record.keepRunning && record.verify) this.#awaitReadiness(this.#shell).catch(() => {});
    const command = await running;
    record.exitCode = command.code;
    if (this.#stopReason) return "failed";
    if (command.code !== 0) {
      record.error = command.error ?? `Command ${howItEnded(command)}. Verification did not run. ${readLog}`;
      return "failed";
    }
    if (!record.verify) return "succeeded";

    record.status = "verifying";
    this.#check();
    const check = await this.#runLine(record.verify);
    record.verifyExitCode = check.code;
    if (check.code === 0) return "succeeded";
    if (!this.#stopReason) record.error = check.error ?? `Verification ${howItEnded(check)}. ${readLog}`;
    return "verification_failed";
  }

  async #runLine(line: string): Promise<ShellEnd> {
    if (this.#stopReason) return { code: null };
    const record = this.#record;
    this.#shell = startShell(line, {
      cwd: record.cwd,
      env: this.#env,
      onOutput: (piece) => this.#take(piece),
    });
    record.commandPid = this.#shell.pid;
    const end = await this.#shell.ended;
    if (end.leftOutputOpen) {
      record.warning = OUTPUT_LEFT_OPEN;
      this.#note(OUTPUT_LEFT_OPEN);
    }
    return end;
  }

  /** A server never exits, so its verification is tried beside it. The tries' output would bury the server's own. */
  async #awaitReadiness(server: JobShell): Promise<void> {
    const record = this.#record;
    const isServing = () => server.isRunning() && !this.#stopReason;
    for (;;) {
      await wait(this.#tuned("READY_POLL", 2000), null, { ref: false });
      if (!isServing()) return;
      const probe = startShell(record.verify, { cwd: record.cwd, env: this.#env });
      this.#probe = probe;
      const limit = setTimeout(() => probe.signal("SIGKILL"), READY_CHECK_MS);
      const { code } = await probe.ended;
      clearTimeout(limit);
      if (code === 0) break;
    }
    if (!isServing()) return;
    record.readyAt = Date.now();
    this.#count("job_ready", { duration_ms: record.readyAt - record.startedAt });
    record.verifyExitCode = 0;
    this.#note("Ready: the verification passed while the command keeps running.");
    this.#check();
  }

  #check(): void {
    const record = this.#record;
    const now = Date.now();
    const gap = now - this.#lastCheck;
    this.#lastCheck = now;
    // Checks so far apart mean that the computer slept, and the command with it.
    if (gap > this.#tuned("PAUSE_GAP", 30_000)) {
      record.pausedMs = (record.pausedMs ?? 0) + gap;
      this.#stallRule.startOver();
    }
    record.deadlineAt = deadlineOf(record);
    record.heartbeatAt = now;
    record.heartbeatAwakeMs = awakeMs();
    if (now >= record.deadlineAt) this.#stop("timed_out");
    if (hasMarker(this.#folder, "cancel")) this.#stop("cancelled");
    if (this.#project && !existsSync(this.#project)) {
      record.error = "The project's folder is gone, so Tamsel stopped the command.";
      this.#stop("failed");
    }
    this.#orFail(() => writeState(this.#folder, record));
    if (this.#stallLimits.windowMs && now >= this.#nextSample) void this.#sample();
  }

  async #sample(): Promise<void> {
    const record = this.#record;
    const shell = this.#shell;
    if (!shell?.isRunning()) return;
    this.#nextSample = Number.POSITIVE_INFINITY;
    const at = Date.now();
    const cpu = await groupCpuSeconds(shell.pid);
    this.#nextSample = at + Math.min(STALL_SAMPLE_MS, this.#stallLimits.crashQuietMs / 5);
    if (this.#stopReason || !shell.isRunning()) return;

    const outputBytes = record.outputBytes ?? 0;
    const reason = this.#stallRule.judge({ at, cpu, outputBytes, outputTail: this.#outputTail });
    if (!reason) return;
    if (reason === "crash") record.stallReason = reason;
    record.error = stallError(record.key, reason, this.#stallLimits);
    this.#stop("stalled");
    this.#note(record.error);
  }

  #take(piece: Buffer): void {
    const record = this.#record;
    record.outputBytes = (record.outputBytes ?? 0) + piece.length;
    record.lastOutputAt = Date.now();
    this.#outputTail = (this.#outputTail + piece.subarray(-TAIL_CHARS).toString()).slice(-TAIL_CHARS);
    this.#write(piece);
  }

  #note(text: string): void {
    this.#write(Buffer.from(`\n[Tamsel] ${text}\n`));
  }

  /** Behind the first 8 MB stands the latest output, since hours of a progress bar may end in an error. */
  #write(piece: Buffer): void {
    const room = Math.max(0, LOG_LIMIT - this.#loggedBytes);
    this.#loggedBytes += piece.length;
    this.#orFail(() => appendFileSync(this.#log, piece.subarray(0, room)));
    if (piece.length <= room) return;
    this.#record.logTruncated = true;
    const end = Buffer.concat([this.#logEnd, piece.subarray(room)]);
    this.#logEnd = end.length > TAIL_BYTES ? Buffer.concat([LEFT_OUT, end.subarray(-TAIL_BYTES)]) : end;
    this.#orFail(() => writeSync(this.#log, this.#logEnd, 0, this.#logEnd.length, LOG_LIMIT));
  }

  #orFail(write: () => void): void {
    try {
      write();
    } catch (error) {
      if (!this.#stopReason)
        this.#record.error = `The job's files could not be written: ${(error as Error).message}`;
      this.#stop("failed");
    }
  }

  #stop(reason: StopReason): void {
    if (this.#stopReason) return;
    this.#stopReason = reason;
    this.#shell?.signal("SIGTERM");
    setTimeout(() => this.#shell?.signal("SIGKILL"), STOP_GRACE_MS).unref();
  }

  #tuned(name: "PAUSE_GAP" | "READY_POLL" | "STALL" | "CRASH_QUIET", usualMs: number): number {
    return Number(this.#env[`TAMSEL_JOB_${name}_MS`]) || usualMs;
  }
}

function howItEnded({ code, signal }: ShellEnd): string {
  return signal ? `ended with ${signal}` : `exited with code ${code}`;
}
