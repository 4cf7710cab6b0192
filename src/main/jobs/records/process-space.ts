/**
 * A sandbox on Linux gives each of an agent's commands a process table of its own. Everything in it ends with the
 * command, and the ids of processes outside mean nothing there.
 */
import { readlinkSync } from "node:fs";
import type { Environment } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";

/** Empty on other systems. */
export function processSpace(): string {
  return attempt(() => readlinkSync("/proc/self/ns/pid")) ?? "";
}

export function isApartFromApp({ TAMSEL_JOB_PROCESS_SPACE: ofApp }: Environment): boolean {
  return Boolean(ofApp) && ofApp !== processSpace();
}
