/** One run of the backend program: its pipe, its log text, its signs of life and its end. */
import { spawn } from "node:child_process";
import { Readable } from "node:stream";
import type { CancelTimer, Clock } from "../base/clock.ts";
import { eachLine } from "../base/files/lines.ts";
import type { Log } from "../base/reporting.ts";
import type { BackendLaunch } from "./backend-launch.ts";
import { type BackendClient, createBackendClient } from "./backend-rpc.ts";

const KILL_AFTER_MS = 3000;

export interface BackendExit {
  code: number | null;
  signal: NodeJS.Signals | null;
  uptimeMs: number;
}

/** A program that never ran has a failure and no exit. */
export type BackendEnd = BackendExit | { failure: Error };

export interface BackendChild {
  /** Undefined when the program could not be started. */
  readonly pid: number | undefined;
  readonly client: BackendClient;
  /** Resolves when the program has ended. By then every request has its answer. */
  readonly ended: Promise<BackendEnd>;
  /** False from the moment it is asked to end. */
  isAlive(): boolean;
  /** Asks it to end, and kills it when it lingers. False when the signal could not be sent. */
  terminate(onKill: () => void): boolean;
}

export function startBackendChild(
  { command, args, cwd, env }: BackendLaunch,
  { clock, log }: { clock: Clock; log: Log },
): BackendChild {
  const child = spawn(command, args, { cwd, env, stdio: ["pipe", "pipe", "pipe", "pipe"] });
  const startedAt = clock.now();
  // A spawn that runs out of descriptors leaves the child without any streams.
  const [requests = null, output, errorOutput, answers] = child.stdio ?? [];
  const client = createBackendClient(requests, answers instanceof Readable ? answers : null, clock);
  let cancelKill: CancelTimer | undefined;

  for (const stream of [output, errorOutput]) {
    if (stream) eachLine(stream, (line) => log(`[backend] [pid=${child.pid}] ${line}`));
  }

  const ended = new Promise<BackendEnd>((resolve) => {
    // This event also reports a signal that couldn't be sent, and then the program still runs.
    child.on("error", (failure) => child.pid === undefined && resolve({ failure }));
    child.on("exit", (code, signal) =>
      resolve({ code, signal, uptimeMs: Math.max(0, clock.now() - startedAt) }),
    );
  }).finally(() => {
    cancelKill?.();
    client.close();
  });

  return {
    pid: child.pid,
    client,
    ended,
    isAlive: () =>
      child.pid !== undefined && child.exitCode === null && child.signalCode === null && !child.killed,
    terminate(onKill) {
      // A child that never started has no process id. A signal to it would go to the app's own process group.
      if (child.pid === undefined || !child.kill("SIGTERM")) return false;
      cancelKill ??= clock.after(KILL_AFTER_MS, () => {
        onKill();
        child.kill("SIGKILL");
      });
      return true;
    },
  };
}
