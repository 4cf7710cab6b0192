/** One short run of an outside program, for what it prints. */
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { win32 } from "node:path";
import { type Clock, systemClock } from "../clock.ts";
import { type Environment, envIn, hostOs } from "../system.ts";
import { messageOf } from "../thrown.ts";
import { stopChild } from "./process-group.ts";

export interface Program {
  command: string;
  args: readonly string[];
  env?: Environment;
  cwd?: string;
}

export interface RunLimits {
  /** 0 for a run that must never be stopped part way. */
  timeoutMs: number;
  /** For each of the two outputs. A program that prints more is stopped. */
  maxBytes?: number;
  /** The input is closed after it, or at once, so a program that asks a question doesn't wait for ever. */
  input?: string;
  signal?: AbortSignal;
  /**
   * For a program that may hold lock files: it is stopped as by a closed terminal, and killed only when it is still there
   * after this time. A quit has to wait for the run's end, or nobody would kill it.
   */
  graceMs?: number;
  clock?: Clock;
  onStart?(child: ChildProcessWithoutNullStreams): void;
}

export interface RunResult {
  ok: boolean;
  /** 1 for a program that could not start or was stopped. */
  code: number;
  stdout: string;
  stderr: string;
}

export type RunProgram = (program: Program, limits: RunLimits) => Promise<RunResult>;

/** For a run that nobody follows or stops part way, so that another process can carry it out. */
export type RunPlainly = (
  program: Program,
  limits: Pick<RunLimits, "timeoutMs" | "maxBytes" | "input">,
) => Promise<RunResult>;

const DEFAULT_MAX_BYTES = 4 * 1024 * 1024;
/** A helper that the program left running may keep the outputs open long after the program has ended. */
const DRAIN_MS = 500;

/** Never rejects. A run that passes a limit is ended with all it started, and answers what it had printed. */
export const runProgram: RunProgram = async ({ command, args, env, cwd }, limits) => {
  try {
    // In a session of its own, an interactive shell can't take over the terminal the app was started from.
    const detached = hostOs() !== "win32";
    const child = spawn(command, args, { env: envIn(env, cwd), cwd, detached, windowsHide: true });
    return await outcomeOf(child, limits);
  } catch (error) {
    return failedRun(messageOf(error));
  }
};

/** PowerShell is named by its full path, so that one in a project's folder is never the one that runs. */
export function powerShell(env: Environment, script: string): Program {
  const root = env.SystemRoot || env.SYSTEMROOT || "C:\\Windows";
  return {
    command: win32.join(root, "System32", "WindowsPowerShell", "v1.0", "powershell.exe"),
    args: ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", script],
  };
}

/** Prints each process with its parent, which may have ended, and the time in milliseconds at which it began. */
export const LIST_PARENTS =
  "Get-CimInstance Win32_Process -Property ProcessId,ParentProcessId,CreationDate | ForEach-Object { '{0} {1} {2}' -f $_.ProcessId, $_.ParentProcessId, ([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds() }";

export function failedRun(reason: string): RunResult {
  return { ok: false, code: 1, stdout: "", stderr: reason };
}

function outcomeOf(
  child: ChildProcessWithoutNullStreams,
  {
    timeoutMs,
    maxBytes = DEFAULT_MAX_BYTES,
    input,
    signal,
    graceMs = 0,
    clock = systemClock,
    onStart,
  }: RunLimits,
): Promise<RunResult> {
  const { promise, resolve, reject } = Promise.withResolvers<RunResult>();
  child.on("error", reject);
  if (child.pid === undefined) return promise;

  const stdout = collect(child.stdout, maxBytes, stop);
  const stderr = collect(child.stderr, maxBytes, stop);
  let cancelTimer = timeoutMs > 0 ? clock.after(timeoutMs, stop) : () => {};
  let isStopped = false;

  function finish(code: number | null): void {
    cancelTimer();
    signal?.removeEventListener("abort", stop);
    child.stdout.destroy();
    child.stderr.destroy();
    const ended = isStopped ? 1 : (code ?? 1);
    resolve({ ok: ended === 0, code: ended, stdout: stdout(), stderr: stderr() });
  }

  function stop(): void {
    if (isStopped) return;
    isStopped = true;
    cancelTimer();
    if (graceMs > 0) {
      stopChild(child, "SIGHUP");
      cancelTimer = clock.after(graceMs, kill);
    } else kill();
  }

  function kill(): void {
    stopChild(child, "SIGKILL");
    finish(null);
  }

  child.on("exit", (code) => {
    // The programs that it had started may still be tidying up, and hold the outputs open.
    if (isStopped) return;
    cancelTimer();
    // After a stall, timers run before the pipes are read: those get one more turn.
    cancelTimer = clock.after(DRAIN_MS, () => setImmediate(finish, code));
  });
  child.on("close", finish);
  onStart?.(child);
  child.stdin.on("error", () => {}).end(input);
  if (signal?.aborted) stop();
  else signal?.addEventListener("abort", stop);
  return promise;
}

function collect(stream: NodeJS.ReadableStream, maxBytes: number, onTooMuch: () => void): () => string {
  const pieces: Buffer[] = [];
  let size = 0;
  stream.on("data", (piece: Buffer) => {
    pieces.push(piece);
    size += piece.length;
    if (size > maxBytes) onTooMuch();
  });
  return () => Buffer.concat(pieces, Math.min(size, maxBytes)).toString();
}
