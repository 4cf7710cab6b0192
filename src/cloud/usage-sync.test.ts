/*
 * Runs the usage sync against the fixture's service, which can go offline, give set replies or
 * hold one back. In these cases syncUsage answers whether someone is still signed in afterwards,
 * not whether the call got through: it gives true offline and after a failed renewal.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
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
  // Two syncs but one change: the same features arriving again are not announced.
  assert.deepEqual([account.features(), changes], [{ meetings: true }, 1]);

  service.isOnline = false;
  // A second launch while offline can only have these features from what the first one stored.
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
  // The first sync calls once and its renewal fails. The second calls with the old token, renews,
  // and calls with the new one: three calls, two tokens.
  assert.deepEqual([tokens.length, new Set(tokens).size], [3, 2]);
});

test("a late answer about the account before neither signs the new one out nor gives it features", async (t) => {
  const { account, auth, signIn, service } = await openCloud(t);
  for (const reply of [{ status: 401 }, { status: 200, body: { features: { meetings: true } } }]) {
    await signIn(ADA);
    service.answer("/me/usage", reply);
    const late = service.hold("/me/usage");
    const sync = account.syncUsage();
    // Waits until the request is under way, so that the account changes between question and
    // answer.
    await late.arrived;
    await signIn(GRACE);
    late.release();
    assert.deepEqual([await sync, auth.currentUser()?.email, account.features()], [true, GRACE.email, null]);
  }
});
