import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { createPageActions, type PageActionsParts } from "./page-actions.ts";

test("a network that swallows requests is not asked for the apps without end", async () => {
  const clock = turnedClock();
  const asked: number[] = [];
  const handle = createPageActions({
    accounts: { signedInOwner: () => "ada", list: () => [] },
    apps: {
      catalogue: () =>
        new Promise((_, reject) => {
          asked.push(clock.now());
          clock.after(20_000, () => reject(new Error("timeout")));
        }),
    },
    signIns: { waitingFor: () => "" },
    statuses: { checkAll() {} },
    analytics: { track() {} },
    log() {},
    // The open screen asks again after each change.
    changed: () => void handle({ action: "state" }),
    clock,
  } as unknown as PageActionsParts);
  void handle({ action: "state" });
  await clock.turn(3_600_000);
  assert.equal(asked.length, 2);
  const answer = handle({ action: "state" });
  await clock.turn(2000);
  assert.match(JSON.stringify(await answer), /could not be listed/);
});
