/** One line of bash as the leader of a process group, so that one signal reaches all that it started. */
import { spawn } from "node:child_process";
import { killWhenAppDies } from "../../base/programs/orphan-guard.ts";
import { stopChild } from "../../base/programs/process-group.ts";
import { type Environment, hostOs } from "../../base/system.ts";

const CLOSE_GRACE_MS = 5000;
const NO_SHELL =
  "Jobs need Git for Windows (its bash.exe). Install it from https://git-scm.com/download/win, then run the job again.";

export interface ShellEnd {
  code: number | null;
  signal?: string | null;
  /** The shell could not start. */
  error?: string;
  /** A process that left the group still holds the output open. */
  leftOutputOpen?: true;
}

export interface JobShell {
  /** 0 when it did not start. */
  readonly pid: number;
  readonly ended: Promise<ShellEnd>;
  isRunning(): boolean;
  signal(name: NodeJS.Signals): void;
}

interface ShellOptions {
  cwd: string;
  env: Environment;
  /** Without it the output is dropped. */
  onOutput?(piece: Buffer): void;
}

export function startShell(line: string, { cwd, env, onOutput }: ShellOptions): JobShell {
  const isWindows = hostOs() === "win32";
  const bash = isWindows ? env.TAMSEL_JOB_SHELL : "/bin/bash";
  if (!bash)
    return {
      pid: 0,
      ended: Promise.resolve({ code: null, error: NO_SHELL }),
      isRunning: () => false,
      signal() {},
    };

  const output = onOutput ? "pipe" : "ignore";
  const program = [bash, "-o", "pipefail", "-c", line];
  // By two pipes, errors and output would arrive in another order than they were written in.
  const [command, ...args] = isWindows ? program : ["/bin/sh", "-c", 'exec "$0" "$@" 2>&1', ...program];
  const child = spawn(command!, args, {
    cwd,
    env,
    detached: !isWindows,
    windowsHide: true,
    stdio: ["ignore", output, isWindows ? output : "ignore"],
  });
  // An agent's `pkill node` ends the worker. A command that ran on would have no Stop, and the next start would join it.
  killWhenAppDies(child);
  const streams = [child.stdout, child.stderr];
  const { promise: ended, resolve } = Promise.withResolvers<ShellEnd>();
  let isRunning = child.pid !== undefined;
  if (onOutput) for (const stream of streams) stream?.on("data", onOutput);
  child.on("error", (error) => resolve({ code: null, error: error.message }));
  child.on("close", (code, signal) => resolve({ code, signal }));
  child.on("exit", (code, signal) => {
    isRunning = false;
    stopChild(child, "SIGKILL");
    const grace = setTimeout(() => {
      resolve({ code, signal, leftOutputOpen: true });
      for (const stream of streams) stream?.destroy();
    }, CLOSE_GRACE_MS);
    void ended.then(() => clearTimeout(grace));
  });

  return {
    pid: child.pid ?? 0,
    ended,
    isRunning: () => isRunning,
    signal(name) {
      if (isRunning) stopChild(child, name);
    },
  };
}
