import assert from "node:assert/strict";
import test from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { ailingPage, collectedReports } from "../base/errors.fixture.ts";
import { installRendererRecovery } from "./renderer-recovery.ts";

function recoveringPage() {
  const clock = turnedClock(0);
  const reloads: number[] = [];
  const world = { quitting: false };
  const { errors, reports } = collectedReports();
  const { page, die } = ailingPage({ reload: () => reloads.push(clock.now()) });
  installRendererRecovery(page, { clock, errors, log() {}, isQuitting: () => world.quitting });
  return { clock, reloads, reports, world, die };
}

test("a page comes back three times within two minutes, each time a little later, then stays away", async () => {
  const { clock, reloads, reports, die } = recoveringPage();
  for (const untilNext of [50_000, 50_000, 10_000, 11_000]) {
    die();
    await clock.turn(untilNext);
  }
  assert.deepEqual(reloads, [500, 52_000, 102_000]);
  assert.deepEqual(
    reports.map(({ severity, message }) => [severity, message]),
    [["fatal", "Renderer kept exiting (crashed); gave up reloading dashboard"]],
  );

  die();
  await clock.turn(2000);
  assert.equal(reloads.at(-1), 123_000, "the first death no longer counts");
});

test("a page that closed, one that is already coming back and one of a quitting app are left alone", async () => {
  const { clock, reloads, world, die } = recoveringPage();
  die("clean-exit");
  assert.equal(clock.waiting(), 0);
  die();
  die();
  assert.equal(clock.waiting(), 1);
  world.quitting = true;
  await clock.turn(5000);
  assert.deepEqual(reloads, []);
});
