import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { createFinderReturnFocus } from "./finder-return-focus.ts";

test("the app comes back only when the Finder window that was seen has been closed", async () => {
  for (const [answers, returns] of [
    [["false, 0", "true, 0", "true, 1", "true, 0"], 1],
    [["true, 1", "false, 1", "true, 0"], 0],
    [[...Array(11).fill("false, 0"), "true, 1", "true, 0"], 0],
    [["true, 1", "", "true, 0"], 0],
  ] as [string[], number][]) {
    const clock = turnedClock();
    const left = [...answers];
    let focused = 0;
    const run = async () => ({ ok: true, code: 0, stdout: left.shift() ?? "", stderr: "" });
    const window = { isVisible: () => true, isMinimized: () => false, focus: () => void focused++ };
    createFinderReturnFocus({ os: "darwin", clock, run, focusApp() {} }).watch(window);
    await clock.turn(10_000);
    assert.deepEqual([focused, clock.waiting()], [returns, 0], answers.join(" | "));
  }
});
