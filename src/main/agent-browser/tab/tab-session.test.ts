import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { AgentPage } from "../../preview/index.ts";
import { TabSession } from "./tab-session.ts";

test("a page's time to load begins once the browser is there for it", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  let browserStarts = () => {};
  let stops = 0;
  const page = {
    view: { stop: () => stops++ },
    load(_: string, begun: () => void) {
      browserStarts = begun;
      return new Promise(() => {});
    },
  } as unknown as AgentPage;
  const loading = new TabSession(page, "").load("http://shop.example");
  const failure = assert.rejects(loading, /still loading after 15 s/);
  const pass = async (ms: number) => {
    t.mock.timers.tick(ms);
    await setImmediate();
  };

  await pass(40_000);
  browserStarts();
  await setImmediate();
  await pass(14_000);
  assert.equal(stops, 0);
  await pass(1000);
  await failure;
  assert.equal(stops, 1);
});

test("what a page has answered is not kept, however long its tab stays open", async () => {
  const answers: WeakRef<object>[] = [];
  const tools = {
    isOpen: () => true,
    on() {},
    followFrames() {},
    async send() {
      const answer = { nodes: [] };
      answers.push(new WeakRef(answer));
      return answer;
    },
  };
  const page = { isOpen: () => true, view: { openDevTools: async () => tools } } as unknown as AgentPage;
  const session = new TabSession(page, "");
  await session.attach();
  await session.send("Accessibility.getFullAXTree");

  setFlagsFromString("--expose-gc");
  const collect: () => void = runInNewContext("gc");
  await setImmediate();
  collect();
  assert.deepEqual(
    answers.filter((answer) => answer.deref()),
    [],
  );
  // Without this, the session itself could have been collected.
  assert.ok(session.page.isOpen());
});
