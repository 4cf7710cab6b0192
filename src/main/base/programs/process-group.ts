/** Stopping a process together with everything it started. */
import { type ChildProcess, execFileSync } from "node:child_process";
import type { Os } from "../../../platform/desktop.ts";
import { hostOs } from "../system.ts";

/** How long an agent has from the terminate signal to the kill signal. */
export const KILL_GRACE_MS = 2000;
const TASKKILL_LIMIT_MS = 10_000;

/**
 * For a process that was started detached, so that it leads a group of its own. Throws when nothing was signalled,
 * as for a group that is already gone. Windows has no groups and no gentle stop: there the tree is ended by force.
 */
export function killProcessGroup(pid: number, signal: NodeJS.Signals = "SIGTERM", os: Os = hostOs()): void {
  // The group 0 is the app's own, and -1 is every process of the user.
  if (!Number.isInteger(pid) || pid <= 1) throw new RangeError(`${pid} is not the id of a child process.`);
  if (os !== "win32") process.kill(-pid, signal);
  else if (!killTree(pid)) throw new Error(`The process ${pid} could not be stopped.`);
}

/** The child's group, or else the child alone. Never throws. */
export function stopChild(
  child: Pick<ChildProcess, "pid" | "kill">,
  signal: NodeJS.Signals = "SIGTERM",
): void {
  if (child.pid === undefined) return;
  try {
    killProcessGroup(child.pid, signal);
  } catch {
    child.kill(signal);
  }
}

/** Windows only. Returns whether the whole tree was stopped. `run` throws when its program fails. */
export function killTree(pid: number, run: (command: string, args: string[]) => void = runQuietly): boolean {
  if (!Number.isInteger(pid) || pid <= 0) return false;
  try {
    run("taskkill", ["/pid", String(pid), "/T", "/F"]);
    return true;
  } catch {
    return false;
  }
}

function runQuietly(command: string, args: string[]): void {
  execFileSync(command, args, { stdio: "ignore", windowsHide: true, timeout: TASKKILL_LIMIT_MS });
}
