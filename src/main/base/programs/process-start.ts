/**
 * The system gives the id of a process that has ended to another one. So an id that is written down, or handed to a
 * process whose child it is not, goes together with when its process began, and is looked at again before it is used.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { hostOs } from "../system.ts";

const PS_LIMIT_MS = 5000;

/**
 * When a process began, as a text that no other process with the same id has ever had. Empty if there is no
 * such process, and on Windows.
 */
export function processStart(pid: number): string {
  try {
    if (hostOs() === "linux") {
      // The time comes after the program's name, which may hold blanks and brackets.
      const ticks = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)!.split(" ")[19];
      return `${readFileSync("/proc/sys/kernel/random/boot_id", "utf8").trim()}:${ticks}`;
    }
    if (hostOs() === "win32") return "";
    const env = { LC_ALL: "C", TZ: "UTC" };
    return execFileSync("/bin/ps", ["-o", "lstart=", "-p", String(pid)], {
      encoding: "utf8",
      env,
      stdio: ["ignore", "pipe", "ignore"],
      timeout: PS_LIMIT_MS,
    }).trim();
  } catch {
    return "";
  }
}

/** Whether a process with this id runs, whosever it is. */
export function isThere(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    // With EPERM there is a process, but another user's.
    if ((error as NodeJS.ErrnoException).code !== "EPERM") return false;
  }
  return !hasEnded(pid);
}

/** In many containers nobody clears away what has ended, so it keeps its id. */
function hasEnded(pid: number): boolean {
  try {
    return hostOs() === "linux" && /\) Z [^)]*$/.test(readFileSync(`/proc/${pid}/stat`, "utf8"));
  } catch {
    return false;
  }
}
