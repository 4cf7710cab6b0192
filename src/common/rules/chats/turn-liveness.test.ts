import assert from "node:assert/strict";
import { test } from "node:test";
import { type Liveness, livePaneIsStale } from "./turn-liveness.ts";

test("a working line ends only when no real turn could be behind it", () => {
  const stale: Liveness = { live: { startedAt: 1000 }, busy: false, sendingHere: false, now: 6000 };
  assert.equal(livePaneIsStale(stale), true);
  for (const doubt of [
    { busy: true },
    { busy: undefined },
    { sendingHere: true },
    { now: 5999 },
    { live: { startedAt: 1000, lastEventAt: 4000 } },
    { live: null },
  ])
    assert.equal(livePaneIsStale({ ...stale, ...doubt }), false, JSON.stringify(doubt));
});
