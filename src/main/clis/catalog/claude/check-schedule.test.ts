import assert from "node:assert/strict";
import test from "node:test";
import { turnedClock } from "../../../../../test/clock.ts";
import { createCheckSchedule } from "./check-schedule.ts";

test("requests during a check join it, broader ones run once after it, and the picker asks once a minute", async () => {
  const clock = turnedClock();
  const runs: unknown[] = [];
  let finish = () => {};
  const run = (options: unknown) =>
    new Promise<void>((resolve) => {
      runs.push(options);
      finish = resolve;
    });
  const { request } = createCheckSchedule({ clock, run, undecided: () => [], record() {} });

  void request({ trigger: "picker" });
  void request({ trigger: "retry" });
  void request({ trigger: "claude-updated", recheck: true });
  void request({ trigger: "refresh", retestRejected: true });
  await clock.turn(90_000);
  finish();
  await clock.turn(0);
  finish();
  await clock.turn(59_000);
  await request({ trigger: "picker" });
  assert.deepEqual(runs, [
    { trigger: "picker" },
    { trigger: "refresh-after", recheck: true, retestRejected: true },
  ]);
  await clock.turn(1_000);
  void request({ trigger: "picker" });
  assert.equal(runs.length, 3);
});
