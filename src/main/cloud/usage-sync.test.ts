import assert from "node:assert/strict";
import { test } from "node:test";
import { recordsOf } from "../../common/rules/loose-json.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { ADA, GRACE, openCloud } from "./cloud.fixture.ts";

test("features come with a sync, are there at an offline launch, and belong to one account", async (t) => {
  const { account, launch, signIn, service } = await openCloud(t);
  service.features.set(ADA.email, { meetings: true });
  let changes = 0;
  account.onFeaturesChanged(() => changes++);
  assert.equal(await account.syncUsage(), false);

  await signIn(ADA);
  await account.syncUsage();
  await account.syncUsage();
  assert.deepEqual([account.features(), changes], [{ meetings: true }, 1]);

  service.isOnline = false;
  const later = launch().account;
  assert.deepEqual([await later.syncUsage(), later.features()], [true, { meetings: true }]);

  service.isOnline = true;
  await signIn(GRACE);
  assert.equal(account.features(), null);
});

test("a token refused before its time is renewed once, and only a second refusal signs out", async (t) => {
  const { account, auth, signIn, service } = await openCloud(t);
  await signIn();
  service.answer("/me/usage", { status: 401 });
  service.answer("/auth/refresh", { status: 503 });
  assert.deepEqual([await account.syncUsage(), auth.isAuthenticated()], [true, true]);

  service.answer("/auth/refresh");
  assert.deepEqual([await account.syncUsage(), auth.isAuthenticated()], [false, false]);
  const tokens = service.calls("/me/usage").map(({ headers }) => headers.authorization);
  assert.deepEqual([tokens.length, new Set(tokens).size], [3, 2]);
});

test("a late answer about the account before neither signs the new one out nor gives it features", async (t) => {
  const { account, auth, signIn, service } = await openCloud(t);
  for (const reply of [{ status: 401 }, { status: 200, body: { features: { meetings: true } } }]) {
    await signIn(ADA);
    service.answer("/me/usage", reply);
    const late = service.hold("/me/usage");
    const sync = account.syncUsage();
    await late.arrived;
    await signIn(GRACE);
    late.release();
    assert.deepEqual([await sync, auth.currentUser()?.email, account.features()], [true, GRACE.email, null]);
  }
});

test("a sync sends the days with activity, leaves out a source that failed, and sends an accepted hour once", async (t) => {
  const { account, cloud, signIn, service } = await openCloud(t);
  await signIn();
  const dictated = [
    { date: "2026-01-04", words: 12.7, text: "private" },
    { date: "2026-01-02", durationSec: 3 },
  ];
  cloud.setUsageSources({
    backend: async (route) => (route.includes("meetings") ? assert.fail("down") : dictated),
    agentDays: async () => [{ date: "2026-01-03", agentTurns: 2 }],
  });
  cloud.countHourly("chat_created");
  await account.syncUsage();
  cloud.setUsageSources({ backend: () => Promise.reject(new Error("down")) });
  await account.syncUsage();

  const [first, second] = service.calls("/me/usage").map(({ body }) => body);
  assert.deepEqual(
    recordsOf(first?.days).map(({ date, words, agentTurns, meetings, text }) => [
      date,
      words,
      agentTurns,
      meetings,
      text,
    ]),
    [
      ["2026-01-03", 0, 2, undefined, undefined],
      ["2026-01-04", 12, 0, undefined, undefined],
    ],
  );
  assert.deepEqual(first?.hours, [{ hour: "2026-01-05T09:00:00Z", agents: { chatsCreated: 1 } }]);
  assert.deepEqual([second?.days, second?.hours], [[], undefined]);
});

test("the quit sends the last hours, and nothing is sent for an account that is being deleted", async (t) => {
  const { account, cloud, signIn, service } = await openCloud(t);
  const quit = () => cloud.quitSteps?.report?.["last hours"]?.();
  await signIn();
  await quit();
  cloud.countHourly("chat_created");
  await quit();
  assert.equal(service.calls("/me/usage").length, 1);

  cloud.countHourly("chat_created");
  cloud.deletion.begin();
  await account.syncUsage();
  await quit();
  assert.equal(service.calls("/me/usage").length, 1);
});

test("statistics outlast the network, but not the session", async (t) => {
  const { cloud, signIn, service } = await openCloud(t);
  const { request } = callsFrom("dashboard", (registry) => cloud.operations?.(registry));
  await signIn(ADA);
  service.answer("/me/stats", { status: 200, body: { summary: { words: 5 } } });
  await request("zpDash.cloudStats");
  service.answer("/me/stats", { status: 503 });
  assert.deepEqual(await request("zpDash.cloudStats", 7.9), { summary: { words: 5 } });
  await signIn(GRACE);
  assert.equal(await request("zpDash.cloudStats"), null);
  assert.deepEqual(
    service.calls("/me/stats").map(({ query }) => query.get("days")),
    ["14", "7", "14"],
  );
});
