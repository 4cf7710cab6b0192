import assert from "node:assert/strict";
import test from "node:test";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { registerPopoverOperations } from "./popover-operations.ts";

test("the popover hides before it opens the dashboard, and a failure there stays inside the app", async () => {
  const steps: unknown[] = [];
  const { request } = callsFrom("menubar", (registry) =>
    registerPopoverOperations(registry, {
      hide: () => steps.push("hide"),
      openDashboard: async (view) => {
        steps.push(view);
        if (view === "settings") throw new Error("no window");
        return true;
      },
      quit: () => {},
      reportError: (_source, error) => steps.push(String(error)),
    }),
  );
  assert.equal(await request("zpMenu.openDashboard"), true);
  await request("zpMenu.setup");
  await new Promise(setImmediate);
  assert.deepEqual(steps, ["hide", "today", "hide", "settings", "Error: no window"]);
});
