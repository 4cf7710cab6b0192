import assert from "node:assert/strict";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Backend } from "../../backend/index.ts";
import { noAnalytics } from "../../base/host.fixture.ts";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { freshStores } from "../../base/settings.fixture.ts";
import { registerDictationChoice } from "../../dictation/dictation-choice.ts";
import type { Dictation } from "../../dictation/index.ts";
import { currentAppFeatures } from "./app-features.ts";
import { registerFirstRun } from "./first-run.ts";

const ABLE: Pick<Dictation, "support"> = { support: () => ({ supported: true, assetsInstalled: true }) };
const UNABLE: Pick<Dictation, "support"> = {
  support: () => ({
    supported: false,
    reason: "chip",
    message: "Dictation is not available on this computer.",
  }),
};

function openComputer(t: TestContext, dictation: Pick<Dictation, "support">) {
  const { flags, dataDir } = freshStores(t);
  const did: string[] = [];
  const world = {
    isSignedIn: true,
    meetingRecordingId: null as ReturnType<Backend["activity"]>["meetingRecordingId"],
  };
  const parts = {
    flags,
    dictation,
    analytics: noAnalytics,
    errors: { reportError: (source: string) => void did.push(`failed ${source}`) },
    features: () => currentAppFeatures({ account: { features: () => null }, flags }, dictation.support()),
    pages: { push: () => void did.push("push") },
    desktop: {
      app: { isPackaged: true, setOpensAtLogin: () => assert.fail("refused") },
      notifications: {
        async settings() {
          did.push("system asks");
          return { status: "denied", allowed: false, banners: false, sound: false } as const;
        },
      },
    },
    notifications: { chooseNotifications: async (on: boolean) => void did.push(`notifications ${on}`) },
    backend: {
      async reapplyBackendGates() {},
      restartBackend: () => void did.push("restart"),
      activity: () => ({ dictationState: "idle", modelDownloadInProgress: false, ...world }),
    },
    router: {
      isUpdateMode: () => false,
      openDashboard: async (view?: string) => did.push(`open ${view}`) > 0,
    },
    mainWindow: {
      activePane: () => (world.isSignedIn ? "dashboard" : "onboarding"),
      destroyPane: (name: string) => void did.push(`close ${name}`),
    },
  } as const;
  const file = join(dataDir, "onboarded.json");
  return {
    did,
    world,
    file,
    record: () => JSON.parse(readFileSync(file, "utf8")),
    onboarding: callsFrom("onboarding", (registry) => registerFirstRun(registry, parts)).request,
    dashboard: callsFrom("dashboard", (registry) => registerDictationChoice(registry, parts)).request,
  };
}

test("set-up ends on the Agents screen even when a step fails, with dictation only where it can run", async (t) => {
  const ending = ["open agents", "failed first run: login item", "close onboarding"];
  for (const [dictation, notifications, steps] of [
    [ABLE, true, ["notifications true", "system asks", "restart"]],
    [UNABLE, false, ["notifications false"]],
  ] as const) {
    const { onboarding, did, record } = openComputer(t, dictation);
    await onboarding("zp.finish", { dictation: true, notifications });
    assert.deepEqual(did.toSorted(), [...steps, ...ending].toSorted());
    assert.deepEqual([record().flow, record().dictation], [2, dictation === ABLE]);
  }
});

test("a choice that can't be saved changes nothing, and says so", async (t) => {
  const { onboarding, did, file } = openComputer(t, ABLE);
  mkdirSync(file);
  assert.equal(await onboarding("zp.finish", { dictation: false }), false);
  assert.deepEqual(did, []);
});

test("the onboarding pane stays when the way to the dashboard leads back to it", async (t) => {
  const { onboarding, did, world } = openComputer(t, UNABLE);
  world.isSignedIn = false;
  await onboarding("zp.finish", {});
  assert.deepEqual(await onboarding("zp.enterDashboard"), { ok: true, enteredDashboard: false });
  assert.deepEqual([await onboarding("zp.isOnboarded"), did.includes("close onboarding")], [true, false]);
});

test("turning dictation off moves an older set-up to the second flow, for good", async (t) => {
  const { dashboard, file, record, did } = openComputer(t, ABLE);
  writeFileSync(file, '{"at":5}');
  await dashboard("zpDash.enableDictation");
  assert.deepEqual(record(), { at: 5, dictation: true, flow: 1 });
  const { dictation, meetings } = fieldsOf(await dashboard("zpDash.disableDictation"));
  assert.deepEqual([dictation, meetings], [false, false]);
  await dashboard("zpDash.enableDictation");
  assert.deepEqual(record(), { at: 5, dictation: true, flow: 2 });
  assert.deepEqual(did.slice(-2), ["restart", "push"]);
});

test("the choice is refused before set-up, where dictation can't run, and while a restart would cut a recording", async (t) => {
  const { dashboard, file, world, did } = openComputer(t, UNABLE);
  const refusal = async (name: string) => fieldsOf(await dashboard(`zpDash.${name}`)).error;
  assert.equal(await refusal("disableDictation"), "Finish setting up Tamsel first.");
  writeFileSync(file, "{}");
  assert.equal(await refusal("enableDictation"), "Dictation is not available on this computer.");
  world.meetingRecordingId = "m-7";
  assert.equal(await refusal("disableDictation"), "Stop the current recording or dictation first.");
  assert.deepEqual([did, readFileSync(file, "utf8")], [[], "{}"]);
});
