import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { hostIn } from "../base/host.fixture.ts";
import type { Work } from "../turns/index.ts";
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
  const work = { all: [] as Work[] };
  return {
    clock,
    world,
    holdsAfter,
    work,
    settings: host.settings,
    noteAgentRun: createKeepAwake(host, { work }).noteAgentRun,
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

test("a subagent or a job that works on after its turn holds the computer too, and a server doesn't", async (t) => {
  const { clock, work, holdsAfter, noteAgentRun } = open(t);
  const turn = async (kind: Work["kind"]) => {
    const end = noteAgentRun();
    await holdsAfter(5000);
    work.all = [{ kind, chatId: "chat", errands: [], since: 0 }];
    end();
    return holdsAfter(600_000);
  };
  assert.deepEqual([await turn("job"), await turn("command"), await turn("agent")], [1, 0, 1]);
  work.all[0]!.ending = { status: "completed", answer: "Done.", place: 1 };
  assert.deepEqual([await holdsAfter(60_000), clock.waiting()], [0, 0], "its report may never be told");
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
