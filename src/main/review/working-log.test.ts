import assert from "node:assert/strict";
import { test } from "node:test";
import type { AgentEvent } from "../engine/index.ts";
import { createReviewUsage, WorkingLog } from "./working-log.ts";

test("a CLI that streams is logged from its fragments, and another from its blocks", () => {
  const logOf = (...events: AgentEvent[]) => {
    const log = new WorkingLog();
    for (const event of events) log.add(event);
    return log.snapshot().entries;
  };
  const block = (text: string): AgentEvent => ({ kind: "text", text });
  const piece = (text: string): AgentEvent => ({ kind: "delta", channel: "text", text });
  assert.deepEqual(logOf(piece("One "), piece("two"), block("One two")), [{ k: "say", t: "One two" }]);
  assert.deepEqual(logOf(block("One"), block("two"), { kind: "thinking", text: "Hm" }), [
    { k: "say", t: "One\n\ntwo" },
    { k: "think", t: "Hm" },
  ]);
});

test("a thread's running total replaces the one before it, and a run's own figures add up", () => {
  const figures = { cacheRead: 0, cacheWrite: 0, costUsd: 0 };
  const usage = createReviewUsage();
  assert.equal(usage.result(), undefined);
  for (const input of [1000, 1500])
    usage.add({ kind: "usage", threadTotal: true, input, output: 1, ...figures });
  for (const output of [100, 100]) usage.add({ kind: "usage", input: 0, output, ...figures });
  assert.deepEqual(usage.result(), { input: 1500, output: 201, ...figures });
});
