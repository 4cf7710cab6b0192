import assert from "node:assert/strict";
import test from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { ailingPage } from "../base/errors.fixture.ts";
import { startRendererMemoryTrim } from "./renderer-memory-trim.ts";

const MINUTE = 60_000;

function trimmedDashboard() {
  const clock = turnedClock(0);
  const world = { shown: true, focused: true, idleSeconds: 0, attached: false };
  const collections: number[] = [];
  const lines: string[] = [];
  const { page } = ailingPage({
    debugger: {
      isAttached: () => world.attached,
      attach: async () => void Object.assign(world, { attached: true }),
      send: async () => collections.push(clock.now() / MINUTE),
      detach: () => Object.assign(world, { attached: false }),
    },
  });
  startRendererMemoryTrim({
    clock,
    log: (line) => lines.push(line),
    dashboard: () => page,
    windowState: () => world,
    idleSeconds: () => world.idleSeconds,
  });
  return { clock, world, collections, lines };
}

test("the dashboard is collected only while the user is away: once, and then every half hour", async () => {
  const cases = [
    { away: {}, minutes: [] },
    { away: { shown: false, focused: false }, minutes: [2, 32] },
    { away: { focused: false }, minutes: [6, 36] },
    { away: { idleSeconds: 240 }, minutes: [1, 31] },
  ];
  for (const { away, minutes } of cases) {
    const { clock, world, collections } = trimmedDashboard();
    Object.assign(world, away);
    await clock.turn(40 * MINUTE);
    assert.deepEqual(collections, minutes, JSON.stringify(away));
  }
});

test("coming back begins a new absence, and open developer tools keep their channel", async () => {
  const { clock, world, collections, lines } = trimmedDashboard();
  for (const change of [{ idleSeconds: 200 }, { idleSeconds: 0 }, { idleSeconds: 200 }, { idleSeconds: 0 }]) {
    Object.assign(world, change);
    await clock.turn(MINUTE);
  }
  Object.assign(world, { idleSeconds: 200, attached: true });
  await clock.turn(3 * MINUTE);
  assert.deepEqual([collections, world.attached], [[1, 3], true]);
  assert.deepEqual(lines.slice(2), ["[memory] main window cleanup skipped (idle): debugger in use"]);
});
