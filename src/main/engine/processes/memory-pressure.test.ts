import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import type { Os } from "../../../platform/desktop.ts";
import { createMemoryPressureMonitor } from "./memory-pressure.ts";

function monitorOn(os: Os) {
  const clock = turnedClock();
  const levels: string[] = [];
  const readings: ((stdout: string) => void)[] = [];
  const monitor = createMemoryPressureMonitor({
    os,
    clock,
    onLevel: (level) => levels.push(level),
    run: () =>
      new Promise((resolve) => readings.push((stdout) => resolve({ ok: true, code: 0, stdout, stderr: "" }))),
  });
  monitor.start();
  return { clock, levels, readings, monitor };
}

test("every known reading is handed on, readings never overlap, and one after the stop is dropped", async () => {
  const { clock, levels, readings, monitor } = monitorOn("darwin");
  await clock.turn(90_000);
  assert.equal(readings.length, 1);
  for (const printed of ["2\n", "2", "4\n", "3"]) {
    readings.at(-1)!(printed);
    await clock.turn(30_000);
  }
  monitor.stop();
  readings.at(-1)!("1");
  await clock.turn(0);
  assert.deepEqual(
    [levels, monitor.level(), clock.waiting()],
    [["warning", "warning", "critical"], "critical", 0],
  );
});

test("other systems are never asked, and get no timer", () => {
  const { clock, readings } = monitorOn("linux");
  assert.deepEqual([readings.length, clock.waiting()], [0, 0]);
});
