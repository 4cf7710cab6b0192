/*
 * Drives the recovery of dead pages with a hand-set clock and a list in place of real timers. Each
 * test emits deaths on a fake page, then checks the delays asked for and the reloads counted.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { Page } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import { installRendererRecovery } from "./renderer-recovery.ts";

function dyingPage() {
  const gone = new Signal<[{ reason: "crashed" | "clean-exit"; exitCode: number }]>();
  const page = { onGone: gone.listen } as unknown as Page;
  const world = { time: 0, quitting: false, timers: [] as { run(): void; delay: number }[] };
  const seen = { reloads: 0, gaveUp: 0 };
  installRendererRecovery(page, {
    name: "dashboard",
    reload: () => void seen.reloads++,
    isQuitting: () => world.quitting,
    log: () => {},
    gaveUp: () => void seen.gaveUp++,
    now: () => world.time,
    setTimeout: (run, delay) => world.timers.push({ run, delay }),
  });
  // Dies at the given time, runs the reload at once and returns its delay, or undefined when none
  // was planned. Running it clears the pending mark, without which the next death would be
  // ignored.
  const die = (at: number, reason: "crashed" | "clean-exit" = "crashed") => {
    world.time = at;
    gone.emit({ reason, exitCode: 1 });
    const [timer] = world.timers.splice(0);
    timer?.run();
    return timer?.delay;
  };
  return { page, world, seen, gone, die };
}

test("a page comes back three times within two minutes, each time a little later, then stays away", () => {
  const { seen, die } = dyingPage();
  assert.deepEqual([die(0), die(50_000), die(100_000), die(110_000)], [500, 2000, 2000, undefined]);
  assert.deepEqual(seen, { reloads: 3, gaveUp: 1 });
  // At 121,000 the reload from 0 has left the 120,000 ms window. Those from 50,000 and 100,000
  // remain, and the death at 110,000 was given up and not recorded, so two count and the delay is
  // 2000.
  assert.equal(die(121_000), 2000, "the first death no longer counts");
});

test("a page that closed, one that is already coming back and one of a quitting app are left alone", () => {
  const { page, world, seen, gone, die } = dyingPage();
  assert.equal(die(0, "clean-exit"), undefined);
  gone.emit({ reason: "crashed", exitCode: 1 });
  gone.emit({ reason: "crashed", exitCode: 1 });
  assert.equal(world.timers.length, 1);
  // Quitting starts after the reload was planned, so this checks the second look at isQuitting
  // inside the timer.
  world.quitting = true;
  world.timers[0]!.run();
  assert.equal(seen.reloads, 0);
  const again = { name: "x", reload() {}, isQuitting: () => false, log() {} };
  assert.equal(installRendererRecovery(page, again), null, "one recovery a page");
});
