import test from "node:test";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { registerUsageSync } from "./usage-sync-operation.ts";

test("an account whose usage can't be read doesn't fail the dashboard's wait for it", async () => {
  const { request } = callsFrom("dashboard", (registry) =>
    registerUsageSync(registry, () => Promise.reject(new Error("offline"))),
  );
  await request("zpDash.syncUsageNow");
});
