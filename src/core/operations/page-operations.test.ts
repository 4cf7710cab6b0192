/*
 * Checks two promises made to the dashboard: it is let in even if some operations fail to
 * register, and its wait for a usage sync ends even if the sync fails. Requests go through a
 * registry as if a dashboard page had sent them.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { zpScheduler } from "../../contract/zp-scheduler.ts";
import { registerPageOperations } from "./page-operations.ts";
import { registerUsageSync } from "./usage-sync-operation.ts";

test("operations that can't be registered keep neither the others nor the dashboard waiting", async () => {
  const errors: string[] = [];
  let isReady = false;
  const { request } = callsFrom("dashboard", (registry) =>
    registerPageOperations({
      registry,
      operations: [
        () => {
          // Fails first on purpose, so that the entry after it shows that the loop went on.
          throw new Error("no schedules");
        },
        () => registry.handle(zpScheduler.members.call, () => ({ ok: true, schedules: [], attention: 0 })),
      ],
      reportError: (_source, error) => errors.push(String(error)),
      ready: () => {
        isReady = true;
      },
    }),
  );
  assert.deepEqual(errors, ["Error: no schedules"]);
  assert.equal(isReady, true);
  assert.deepEqual(await request("zpScheduler.call", { op: "list" }), {
    ok: true,
    schedules: [],
    attention: 0,
  });
});

test("an account whose usage can't be read doesn't fail the dashboard's wait for it", async () => {
  const { request } = callsFrom("dashboard", (registry) =>
    registerUsageSync(registry, () => Promise.reject(new Error("offline"))),
  );
  // Resolving is the whole check: a rejection here would fail the test.
  await request("zpDash.syncUsageNow");
});
