/** A parked process is worth less than its memory when the computer runs short. Only macOS says when it does. */

import type { Os } from "../../../platform/desktop.ts";
import type { Clock } from "../../base/clock.ts";
import { type RunProgram, runProgram } from "../../base/programs/run-program.ts";
import type { MemoryPressure } from "./kept-process-pool.ts";

const CHECK_EVERY_MS = 30_000;
const SYSCTL = { command: "/usr/sbin/sysctl", args: ["-n", "kern.memorystatus_vm_pressure_level"] };
const LEVELS = new Map<string, MemoryPressure>([
  ["1", "normal"],
  ["2", "warning"],
  ["4", "critical"],
]);

interface MonitorParts {
  os: Os;
  clock: Clock;
  /** Hears every reading, also one that is the same as the last. */
  onLevel(level: MemoryPressure): void;
  run?: RunProgram;
}

export function createMemoryPressureMonitor({ os, clock, onLevel, run = runProgram }: MonitorParts) {
  let level: MemoryPressure = "normal";
  let checking = false;
  let cancel: (() => void) | undefined;

  async function check(): Promise<void> {
    if (checking) return;
    checking = true;
    const { ok, stdout } = await run(SYSCTL, { timeoutMs: 2000 });
    checking = false;
    const read = ok && cancel && LEVELS.get(stdout.trim());
    if (!read) return;
    level = read;
    onLevel(level);
  }

  return {
    level: (): MemoryPressure => level,
    start(): void {
      if (os !== "darwin") return;
      cancel = clock.every(CHECK_EVERY_MS, check);
      void check();
    },
    stop(): void {
      cancel?.();
      cancel = undefined;
    },
  };
}
