import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { createUserStops } from "./agent-user-stops.ts";

test("a mark lasts six hours, or until its stop fails", async () => {
  const clock = turnedClock();
  const { markUserStop, clearUserStop, wasUserStop } = createUserStops(clock);
  markUserStop("kept");
  markUserStop("failed");
  clearUserStop("failed");
  await clock.turn(6 * 3_600_000);
  assert.deepEqual(["kept", "failed"].map(wasUserStop), [true, false]);
  await clock.turn(1);
  assert.equal(wasUserStop("kept"), false);
});

test("of too many marks, the one set longest ago goes", () => {
  const { markUserStop, wasUserStop } = createUserStops(turnedClock());
  for (let task = 0; task < 500; task++) markUserStop(`t${task}`);
  markUserStop("t0");
  markUserStop("t500");
  assert.deepEqual(["t0", "t1", "t2", "t500"].map(wasUserStop), [true, false, true, true]);
});
