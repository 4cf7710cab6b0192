import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../test/folders.ts";
import { systemClock } from "../main/base/clock.ts";
import { writeWhole } from "../main/base/files/whole-file.ts";
import { ADA, GRACE, openCloud } from "../main/cloud/cloud.fixture.ts";
import { createCloudFetch } from "../main/cloud/cloud-fetch.ts";
import { cloudConfig } from "../main/cloud/config.ts";
import type { Cloud } from "../main/cloud/index.ts";
import { uploadErrorReport } from "../main/reports/outbox/upload-report.ts";
import { openAccounts } from "./accounts.ts";
import { provideCloud } from "./provide.ts";

test("the service of `npm start` prints the code for a new password, and knows accounts and tokens at the next start", async (t) => {
  const env: NodeJS.ProcessEnv = { ZP_USER_DATA_DIR: scratchFolder(t) };
  const lines: string[] = [];
  const post = (path: string, body: object) => createCloudFetch(cloudConfig(env).api)("POST", path, { body });
  await provideCloud(env, { say: (line) => lines.push(line) });
  const { code } = await post("/auth/signup", ADA);
  const { refreshToken } = await post("/auth/verify", { ...ADA, code });
  await post("/auth/forgot", ADA);
  assert.match(lines.at(-1)!, /\d{6}/);
  const kept = readFileSync(join(env.ZP_USER_DATA_DIR!, "local-cloud.json"), "utf8");
  assert.ok(!kept.includes(ADA.password) && !kept.includes(String(refreshToken)));

  const first = env.TAMSEL_CLOUD_URL;
  await provideCloud(env, { say() {} });
  assert.notEqual(env.TAMSEL_CLOUD_URL, first);
  await post("/auth/login", ADA);
  const lost = await post("/auth/refresh", { refreshToken });
  const { accessToken } = await post("/auth/refresh", { refreshToken });
  await assert.rejects(post("/auth/refresh", lost), { status: 401 });
  const cloudFetch = createCloudFetch(cloudConfig(env).api);
  await cloudFetch("GET", "/me/stats", { token: String(accessToken) });
  await assert.rejects(post("/auth/refresh", { refreshToken }), { status: 401 });

  // Otherwise the app would send its error reports again and again.
  const auth = { getValidSession: async () => ({ accessToken }) } as unknown as Cloud["auth"];
  const report = { reportId: "r", fingerprint: "f", occurrenceCount: 1 };
  await uploadErrorReport({ auth, cloudFetch }, report, null, new AbortController().signal);
});

test("with an account goes what earlier versions kept of it: its tickets, and reports with its words", (t) => {
  const folder = scratchFolder(t);
  const accounts = openAccounts(join(folder, "local-cloud.json"), systemClock);
  const [ada, grace] = [ADA, GRACE].map((person) => accounts.admit(person.email, { name: person.name }).user);
  for (const { sub } of [ada!, grace!]) writeWhole(join(folder, "local-support", sub, "ticket-1.json"), "{}");
  accounts.remove(ADA.email);
  assert.deepEqual(readdirSync(join(folder, "local-support")), [grace!.sub]);
});

test("a real service that the environment names is left in its place", async () => {
  const env = { TAMSEL_CLOUD_URL: "https://cloud.test" };
  await provideCloud(env, { say: assert.fail });
  assert.deepEqual(env, { TAMSEL_CLOUD_URL: "https://cloud.test" });
});

test("a code is good for five minutes and five tries", async (t) => {
  const { auth, service, clock } = await openCloud(t);
  const verify = () => auth.verifyEmail(ADA.email, service.lastCode(ADA.email)!);
  await auth.signupEmail(ADA.email, ADA.password, ADA.name);
  await clock.turn(300_000);
  await assert.rejects(verify(), /expired/);

  await auth.signupEmail(ADA.email, ADA.password, ADA.name);
  for (let tries = 0; tries < 5; tries++)
    await assert.rejects(auth.verifyEmail(ADA.email, "guess"), /Invalid/);
  await assert.rejects(verify(), /Too many/);
});

test("a web page can't call the service", async (t) => {
  const { config } = await openCloud(t);
  const { status } = await fetch(`${config.api.baseUrl}/auth/signup`, {
    method: "POST",
    body: JSON.stringify(ADA),
  });
  assert.equal(status, 403);
});

test("what a stranger sends is not kept: the service lives in the app's own memory", async (t) => {
  const { config, service } = await openCloud(t);
  const body = Buffer.alloc(100_000);
  await fetch(`${config.api.baseUrl}/auth/login`, { method: "POST", body });
  await fetch(`${config.api.baseUrl}/storage/unsigned`, { method: "PUT", body });
  const kept = [...service.calls("/auth/login"), ...service.calls("/storage/unsigned")];
  assert.deepEqual(
    kept.map(({ content }) => content.length),
    [0, 0],
  );
});
