/**
 * Stopping a process together with everything it started.
 *
 * A process group has the id of the process that leads it, and lives on until its last member has ended.
 * Until then the system gives that id to no other process. So if the leader has ended and there is a process
 * with its id, that one is a stranger's, and so is the group with that id.
 */
import { type ChildProcess, execFileSync } from "node:child_process";
import type { Os } from "../../../platform/desktop.ts";
import { hostOs } from "../system.ts";
import { isThere } from "./process-start.ts";

/** How long an agent or the user's shell has from being asked to end to the kill signal. */
export const KILL_GRACE_MS = 2000;
const TASKKILL_LIMIT_MS = 10_000;

/**
 * The same for a shell script that outlives the app, and whose children these groups are not. `began ID`
 * prints when a process began, or nothing if there is none. `signal NAME ID BEGAN` signals a group, unless
 * its id belongs to a process that began at another time.
 */
export const SHELL_SIGNAL = `
began() {
  if [ -d /proc/self ]; then read -r stat <"/proc/$1/stat" && set -- \${stat##*) } && echo "\${20}"
  else LC_ALL=C TZ=UTC ps -o lstart= -p "$1" | tr -d " "; fi
} 2>/dev/null
signal() {
  case "$(began "$2")" in "" | "$3") kill -s "$1" -- "-$2" ;; esac
}`;

export interface Leader {
  readonly pid: number;
  /** Whether the process has ended. From then on, the system may give its id to another one. */
  hasEnded(): boolean;
}

type Child = Pick<ChildProcess, "pid" | "kill" | "exitCode" | "signalCode">;

/** The system keeps a child's number for it until its end has been told. Null when it never ran. */
export function leaderOf(child: Omit<Child, "kill">): Leader | null {
  const { pid } = child;
  return pid === undefined
    ? null
    : { pid, hasEnded: () => child.exitCode !== null || child.signalCode !== null };
}

/**
 * For a process that was started detached, so that it leads a group of its own. Throws when nothing was signalled,
 * as for a group that is already gone. Windows has no groups and no gentle stop: there the tree is ended by force.
 */
export function killProcessGroup(
  leader: Leader,
  signal: NodeJS.Signals = "SIGTERM",
  os: Os = hostOs(),
): void {
  const { pid } = leader;
  // The group 0 is the app's own, and -1 is every process of the user.
  if (!Number.isInteger(pid) || pid <= 1) throw new RangeError(`${pid} is not the id of a child process.`);
  if (!isGroupOf(leader, os)) throw new Error(`The group ${pid} has ended.`);
  if (os !== "win32") process.kill(-pid, signal);
  else if (!killTree(pid)) throw new Error(`The process ${pid} could not be stopped.`);
}

/** Whether anything of the group is left. On Windows, whether its leader is. */
export function isGroupAlive(leader: Leader): boolean {
  try {
    return isGroupOf(leader, hostOs()) && (hostOs() === "win32" || process.kill(-leader.pid, 0));
  } catch {
    return false;
  }
}

/** The child's group, or else the child alone. Never throws. */
export function stopChild(child: Child, signal: NodeJS.Signals = "SIGTERM"): void {
  const leader = leaderOf(child);
  if (!leader) return;
  try {
    killProcessGroup(leader, signal);
  } catch {
    // Harmless if the child has ended: Node sends no signal to a child whose end it has reported.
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

/**
 * Whether the id still belongs to this leader, or to what is left of its group. Windows has no groups, so
 * there the id is free as soon as the process has ended.
 */
function isGroupOf(leader: Leader, os: Os): boolean {
  return !leader.hasEnded() || (os !== "win32" && !isThere(leader.pid));
}

function runQuietly(command: string, args: string[]): void {
  execFileSync(command, args, { stdio: "ignore", windowsHide: true, timeout: TASKKILL_LIMIT_MS });
}
