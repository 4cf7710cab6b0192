import assert from "node:assert/strict";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { freshStores } from "../../base/settings.fixture.ts";
import { registerLoginItem } from "./login-item.ts";
import { registerSettingsSwitches } from "./settings-switches.ts";

function openSettings(t: TestContext) {
  const { settings: store, dataDir } = freshStores(t);
  const { request } = callsFrom("dashboard", (registry) => registerSettingsSwitches(registry, store));
  return { store, dataDir, call: (name: string, ...sent: unknown[]) => request(`zpDash.${name}`, ...sent) };
}

test("a switch stores a boolean whatever it is sent, and leaves the other settings alone", async (t) => {
  const { store, call } = openSettings(t);
  store.writeSettingsOrThrow({ agentModePicker: "no", other: 1 });
  assert.equal(await call("getAgentModePicker"), true);
  const answers = [
    await call("setAgentModePicker", "yes"),
    await call("setAgentMeetings"),
    await call("setAgentSendNow"),
    await call("setShareCrashReports", false),
  ];
  assert.deepEqual(answers, [false, true, false, true]);
  assert.deepEqual(store.readSettings(), {
    other: 1,
    agentModePicker: false,
    agentMeetings: true,
    agentSendNow: false,
    shareCrashReports: false,
  });
});

test("a switch that can't be saved is not answered as saved", async (t) => {
  const { dataDir, call } = openSettings(t);
  mkdirSync(join(dataDir, `settings.json.${process.pid}.tmp`));
  await assert.rejects(call("setAgentSendNow", true));
});

test("a domain hears of its switch once that is saved, and its fault does not undo the change", async (t) => {
  const { store, dataDir, call } = openSettings(t);
  const heard: boolean[][] = [];
  store.onSwitch("agentCaffeinate", () => assert.fail("a listener's fault"));
  store.onSwitch("agentCaffeinate", (enabled) => heard.push([enabled, store.isOn("agentCaffeinate")]));
  await call("setAgentSendNow", true);
  assert.equal(await call("setAgentCaffeinate", false), false);
  mkdirSync(join(dataDir, `settings.json.${process.pid}.tmp`));
  await assert.rejects(call("setAgentCaffeinate", true));
  assert.deepEqual(heard, [[false, false]]);
});

test("the system keeps the login switch", async () => {
  const told: boolean[] = [];
  const app = {
    opensAtLogin: async () => told.at(-1) ?? false,
    setOpensAtLogin: async (on: boolean) => void told.push(on),
  };
  const { request } = callsFrom("dashboard", (registry) => registerLoginItem(registry, app));
  const answers = [
    await request("zpDash.getLoginItem"),
    await request("zpDash.setLoginItem", true),
    await request("zpDash.getLoginItem"),
  ];
  assert.deepEqual([answers, told], [[false, true, true], [true]]);
});
