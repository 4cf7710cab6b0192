/*
 * Runs the real quit steps against agents whose promises never settle, on a clock turned by hand,
 * to show that the time limits alone move the quit along.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import type { AppParts } from "../app-parts.ts";
import { quitSteps } from "./quit-steps.ts";
import { runSteps } from "./steps.ts";

test("stopped turns get two seconds for their last rows before their processes go, and neither can hold the quit", async () => {
  const clock = turnedClock(0);
  const happened: string[] = [];
  const neverEnding = (what: string) => () =>
    new Promise<void>(() => happened.push(`${what} at ${clock.now()}`));
  const parts = {
    clock,
    agents: { stopTurns: neverEnding("turns"), close: neverEnding("processes") },
    timers: [clock.every(1000, () => {})],
    themeSchedule: {},
    dictionaryShortcut: {},
  } as unknown as AppParts;

  void runSteps("quit", quitSteps(parts), () => {}).then(neverEnding("on to the chats"));
  await clock.turn(10_000);
  // The turns start at 0 and are given up at 2000, the processes at 4000. The closing 0 shows that
  // the one-second timer was cancelled too.
  assert.deepEqual(
    [happened, clock.waiting()],
    [["turns at 0", "processes at 2000", "on to the chats at 4000"], 0],
  );
});
