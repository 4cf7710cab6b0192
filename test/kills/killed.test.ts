import assert from "node:assert/strict";
import { test } from "node:test";
import { newComputer } from "../app.ts";
import { killAgainAndAgain } from "./kill-again.ts";

const KILLS = Number(process.env.TAMSEL_KILLS ?? 3);
const SEED = Number(process.env.TAMSEL_SEED ?? Date.now() % 100_000);

test("killed at any moment of a day, the app still holds all that its window has shown as saved", {
  skip: process.platform !== "linux",
}, async (t) => {
  t.diagnostic(`TAMSEL_SEED=${SEED}`);
  const toll = await killAgainAndAgain(await newComputer(t, { dictation: true }), KILLS, SEED);
  t.diagnostic(`${toll.kills} kills, ${toll.promised} things shown as saved`);
  assert.deepEqual([toll.lost, toll.faults], [[], []]);
});
