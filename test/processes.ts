import { spawnSync } from "node:child_process";

/** An orphan that has ended may stay in the process table, so being there is not enough. */
export function isRunning(pid: number): boolean {
  const state = spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" }).stdout.trim();
  return state !== "" && !state.startsWith("Z");
}
