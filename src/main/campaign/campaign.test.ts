import assert from "node:assert/strict";
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { gzipSync } from "node:zlib";
import { until } from "../../../test/until.ts";
import type { BackendEvent } from "../../common/contract/records/backend.ts";
import { Signal } from "../../platform/signal.ts";
import { accountDiagnosticsOutbox } from "../backend/index.ts";
import { hostIn } from "../base/host.fixture.ts";
import { openCloud } from "../cloud/cloud.fixture.ts";
import { createCampaign } from "./index.ts";

const ID = "0b0e7f0c-0000-4000-8000-000000000001";

async function open(t: TestContext, isReleased?: boolean) {
  const { cloud, service, signIn, clock, dataDir } = await openCloud(t);
  await signIn();
  const told: unknown[] = [];
  const changed = new Signal<["ready"]>();
  const host = hostIn(dataDir, {
    dataDir,
    clock,
    account: cloud.account,
    desktop: {
      app: { os: "linux", version: "1.2.3", osVersion: () => "12", shellVersion: () => "140" },
      power: { idleSeconds: () => 600, on: () => () => {} },
    },
  });
  const campaign = createCampaign(host, {
    cloud,
    isReleased,
    isUpdating: () => false,
    backend: {
      activity: () => ({ dictationState: "idle", meetingRecordingId: null, modelDownloadInProgress: false }),
      async backendRequest(_method, path, body) {
        if (path === "/api/diagnostics/config") told.push(body);
        return { status: 200, data: {} };
      },
      onEvent: new Signal<[BackendEvent]>().listen,
      status: {
        current: () => "ready",
        snapshot: () => ({ type: "backend_ready" }),
        onChange: changed.listen,
      },
    },
  });
  await campaign.startSteps?.serve?.campaign?.();
  changed.emit("ready");
  await until(() => told.length > 0);
  return { cloud, service, clock, dataDir, told, becomeReady: () => changed.emit("ready") };
}

test("as released, the service is never asked and the backend program hears that there is no campaign", async (t) => {
  const { service, clock, told } = await open(t);
  await clock.turn(120_000);
  assert.deepEqual(service.calls("/me/diagnostics/config"), []);
  assert.deepEqual(told, [
    { enabled: false, campaignId: null, enabledUntil: null, device: {}, application: {} },
  ]);
});

test("with a campaign, a bundle of the signed-in account arrives whole and is gone here", async (t) => {
  const { cloud, service, clock, dataDir, told, becomeReady } = await open(t, true);
  const enabledUntil = new Date(clock.now() + 3_600_000).toISOString();
  service.answer("/me/diagnostics/config", {
    status: 200,
    body: { enabled: true, campaignId: "c", enabledUntil },
  });
  const folder = accountDiagnosticsOutbox(dataDir, cloud.auth.currentUser());
  mkdirSync(folder, { recursive: true });
  const manifest = gzipSync(JSON.stringify({ schemaVersion: 1, dictationId: ID, capturedAt: "2026-01-05" }));
  writeFileSync(join(folder, `${ID}.json.gz`), manifest);
  writeFileSync(join(folder, `${ID}.flac`), "sound");
  service.answer("/me/diagnostics/init", {
    status: 200,
    body: {
      audioUploadUrl: service.uploadAddress({ bytes: 5, type: "audio/flac", sha256: SOUND_SHA }),
      manifestUploadUrl: service.uploadAddress({
        bytes: manifest.length,
        type: "application/json",
        sha256: await sha256(manifest),
      }),
    },
  });
  service.answer(`/me/diagnostics/${ID}/complete`, { status: 200, body: { ok: true } });
  becomeReady();
  await until(() => told.length === 2);
  await clock.turn(1000);
  await until(() => service.calls("/me/diagnostics/init").length > 0, "the first look finds the bundle");
  await until(async () => {
    await clock.turn(1000);
    return readdirSync(folder).length === 0;
  }, "the bundle is gone");
  assert.equal(service.calls(`/me/diagnostics/${ID}/complete`)[0]?.body.audioBytes, 5);
});

async function sha256(content: Uint8Array): Promise<string> {
  return Buffer.from(await crypto.subtle.digest("SHA-256", content.slice())).toString("base64");
}

const SOUND_SHA = await sha256(Buffer.from("sound"));
