import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { hostIn } from "../base/host.fixture.ts";
import { createKeepAwake } from "./index.ts";

function open(t: TestContext) {
  const clock = turnedClock();
  const world = { holds: 0, battery: null as number | null | Promise<number> };
  function keepAwake() {
    world.holds++;
    return () => void world.holds--;
  }
  const host = hostIn(scratchFolder(t), {
    clock,
    desktop: { power: { keepAwake, batteryPercent: async () => world.battery } },
  });
  const holdsAfter = async (ms: number) => clock.turn(ms).then(() => world.holds);
  return {
    clock,
    world,
    holdsAfter,
    settings: host.settings,
    noteAgentRun: createKeepAwake(host).noteAgentRun,
  };
}

test("the computer is held once while any agent runs, as long as the switch and the battery allow", async (t) => {
  const { clock, world, holdsAfter, settings, noteAgentRun } = open(t);
  const [first, second] = [noteAgentRun(), noteAgentRun()];
  assert.equal(await holdsAfter(1000), 0, "a short answer starts nothing");
  assert.equal(await holdsAfter(5000), 1);
  first();
  for (const [battery, holds] of [
    [11, 1],
    [10, 0],
    [null, 1],
  ] as const) {
    world.battery = battery;
    assert.equal(await holdsAfter(60_000), holds, `at ${battery}`);
  }
  for (const on of [false, true]) {
    settings.setSwitch("agentCaffeinate", on);
    assert.equal(await holdsAfter(0), Number(on));
  }
  second();
  assert.deepEqual([await holdsAfter(0), clock.waiting()], [0, 0]);
});

test("an agent that ends while the battery is read leaves no hold", async (t) => {
  const { world, holdsAfter, noteAgentRun } = open(t);
  const reading = Promise.withResolvers<number>();
  world.battery = reading.promise;
  const end = noteAgentRun();
  await holdsAfter(5000);
  end();
  reading.resolve(80);
  assert.equal(await holdsAfter(0), 0);
});
