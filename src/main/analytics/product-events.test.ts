import assert from "node:assert/strict";
import test from "node:test";
import { freshStores } from "../base/settings.fixture.ts";
import { trackAppClick } from "./clicks.ts";
import { recordUsableAnalyticsLaunch, trackFirstLaunchOnce } from "./launch.ts";

test("a click is counted only on a known surface, and carries no sentence", () => {
  const tracked: unknown[] = [];
  const clicks = [
    null,
    { surface: "Dashboard" },
    { surface: "tray", control: "my secret ".repeat(10), interactive: 1 },
  ];
  for (const click of clicks) trackAppClick({ track: (_name, props) => tracked.push(props) }, click);
  const control = `${"my_secret_".repeat(6)}my_s`;
  assert.deepEqual(tracked, [
    { surface: "tray", control, element: "unknown", context: "global", interactive: true },
  ]);
});

test("the first launch and an installed update are each counted once", (t) => {
  const stores = freshStores(t);
  stores.settings.writeSettingsOrThrow({ analyticsPendingUpdate: { from: "1.0.0", to: "2.0.0" } });
  const launches = ["1.0.0", "2.0.0", "2.0.0"].map((version) => {
    const names: string[] = [];
    const app = { os: "linux", version, osVersion: () => "" } as const;
    const facts = { ...stores, app, env: {}, analytics: { track: (name: string) => void names.push(name) } };
    trackFirstLaunchOnce(facts);
    recordUsableAnalyticsLaunch(facts);
    return names.join(" ");
  });
  assert.deepEqual(launches, [
    "app_first_launch app_launched",
    "app_launched app_update_installed",
    "app_launched",
  ]);
});
