import assert from "node:assert/strict";
import { createHash, randomBytes } from "node:crypto";
import { getEventListeners } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { openCloud } from "./cloud.fixture.ts";
import { cloudConfig } from "./config.ts";
import { createDeviceId } from "./device-id.ts";
import { FALLBACK_FAQS } from "./fallback-faqs.ts";
import { fileSha256, putPresigned, putPresignedFile } from "./presigned.ts";

const ABORTED = { name: "AbortError", message: "request aborted" };

test("only ZP_ENV=dev chooses the development service", () => {
  const named = { TAMSEL_CLOUD_URL: "https://prod.test/", TAMSEL_DEV_CLOUD_URL: "https://dev.test" };
  const chosen = ["dev", "DEV", "development", undefined].map(
    (ZP_ENV) => cloudConfig({ ...named, ZP_ENV }).google.callbackUrl,
  );
  assert.deepEqual(
    chosen,
    ["dev", "prod", "prod", "prod"].map((env) => `https://${env}.test/google/auth/callback`),
  );
});

test("a call carries the key always, and a token and a body's length only when there is one", async (t) => {
  const { cloudFetch, config, service } = await openCloud(t);
  service.answer("/x", { status: 200, body: "no JSON" });
  assert.deepEqual(await cloudFetch("GET", "/x", { token: "" }), {});
  await cloudFetch("POST", "/x", { token: "t", body: { a: "é" } });
  const names = ["x-api-key", "authorization", "content-type", "content-length"];
  assert.deepEqual(
    service.calls("/x").map(({ headers }) => names.map((name) => headers[name])),
    [
      [config.api.apiKey, undefined, undefined, undefined],
      [config.api.apiKey, "Bearer t", "application/json", "10"],
    ],
  );
});

test("a refusal has the cloud's sentence and status; silence and a cancellation have their own words", async (t) => {
  const { cloudFetch, service } = await openCloud(t);
  service.answer("/limit", { status: 429, body: { error: "That is all for today." } });
  service.answer("/broken", { status: 500, body: "<html>" });
  await assert.rejects(cloudFetch("GET", "/limit"), { message: "That is all for today.", status: 429 });
  await assert.rejects(cloudFetch("GET", "/broken"), { message: "HTTP 500", status: 500 });

  service.hold("/silent");
  await assert.rejects(cloudFetch("GET", "/silent", { timeoutMs: 20 }), { message: "cloud timeout" });

  const stop = new AbortController();
  const held = service.hold("/slow");
  const call = cloudFetch("GET", "/slow", { signal: stop.signal });
  await held.arrived;
  stop.abort();
  await assert.rejects(call, ABORTED);
  await assert.rejects(cloudFetch("GET", "/slow", { signal: stop.signal }), ABORTED);
  assert.deepEqual([service.calls("/slow").length, getEventListeners(stop.signal, "abort")], [1, []]);
});

test("storage takes a buffer or a streamed file with its checksum, and no other bytes", async (t) => {
  const { service, dataDir } = await openCloud(t);
  const content = randomBytes(300_000);
  const file = { path: join(dataDir, "audio"), bytes: content.length };
  writeFileSync(file.path, content);
  const sha256 = await fileSha256(file.path);
  assert.equal(sha256, createHash("sha256").update(content).digest("base64"));

  const url = service.uploadAddress({ bytes: file.bytes, type: "audio/wav", sha256 });
  const headers = { "content-type": "audio/wav", "x-amz-checksum-sha256": sha256 };
  await putPresigned(url, content, { headers });
  await putPresignedFile(url, file, { headers });
  await assert.rejects(putPresigned(url, content.toReversed(), { headers }), {
    message: "upload HTTP 403",
    status: 403,
  });
  await assert.rejects(putPresignedFile(url, { ...file, path: join(dataDir, "gone") }, { headers }), {
    code: "ENOENT",
  });

  const signal = AbortSignal.abort();
  await assert.rejects(putPresignedFile(url, file, { signal }), ABORTED);
  await assert.rejects(fileSha256(file.path, signal), ABORTED);
});

test("a computer keeps one id, also when it can't be written down", (t) => {
  const folder = scratchFolder(t);
  writeFileSync(join(folder, "device-id"), " \n");
  const id = createDeviceId(folder)();
  assert.match(id, /^[\da-f-]{36}$/);
  assert.equal(createDeviceId(folder)(), id);

  const blocked = scratchFolder(t);
  mkdirSync(join(blocked, "device-id"));
  const deviceId = createDeviceId(blocked);
  assert.equal(deviceId(), deviceId());
});

test("help always has answers: the cloud's once it has any, never a retired one", async (t) => {
  const { fetchFaqs, launch, service } = await openCloud(t);
  const faq = (id: string) => ({ id, cat: "Agents", q: "Why?", a: "Because." });
  const serve = (...faqs: unknown[]) => service.answer("/catalog/formatter", { status: 200, body: { faqs } });
  assert.deepEqual(await fetchFaqs(), FALLBACK_FAQS);
  serve(faq(" Hindi "));
  assert.deepEqual(await launch().fetchFaqs(), FALLBACK_FAQS);

  serve(faq("formatter"), "junk", faq("new"));
  assert.deepEqual(await fetchFaqs(), [faq("new")]);
  service.isOnline = false;
  assert.deepEqual(await fetchFaqs(), [faq("new")]);
});

test("a catalogue of the wrong shape counts as none, so it can't empty a working list", async (t) => {
  const { fetchGlobalDictionary, fetchAgentModelCatalog, service } = await openCloud(t);
  const both = () => Promise.all([fetchGlobalDictionary(), fetchAgentModelCatalog()]);
  assert.deepEqual(await both(), [{ entries: [] }, { agents: {}, version: 1 }]);
  service.answer("/catalog/dictionary", { status: 200, body: { entries: {} } });
  service.answer("/catalog/agent-models", { status: 200, body: { agents: [] } });
  assert.deepEqual(await both(), [null, null]);
});

test("an early release is the signed-in account's, and a failure reads as none", async (t) => {
  const { cloud, signIn, service } = await openCloud(t);
  assert.equal(await cloud.fetchPilotUpdateManifest(), null);
  await signIn();
  for (const [answer, expected] of [
    [{ status: 200, body: { manifest: { version: "2.0.0" } } }, { version: "2.0.0" }],
    [{ status: 200, body: { manifest: "2.0.0" } }, null],
    [{ status: 503 }, null],
  ] as const) {
    service.answer("/me/update", answer);
    assert.deepEqual(await cloud.fetchPilotUpdateManifest(), expected);
  }
  assert.equal(service.calls("/me/update").length, 3);
});
