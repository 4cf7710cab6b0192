import assert from "node:assert/strict";
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { until } from "../../../test/until.ts";
import { ADA, GRACE, HOUR_MS, openCloud } from "./cloud.fixture.ts";

const rightsOf = (file: string) => statSync(file).mode & 0o777;

test("a sign-up stores nothing before its code is right, and a reset's code replaces the password", async (t) => {
  const { auth, service, file } = await openCloud(t);
  await auth.signupEmail(ADA.email, ADA.password, ADA.name);
  await assert.rejects(auth.verifyEmail(ADA.email, "wrong"), /Invalid code/);
  assert.equal(existsSync(file), false);
  assert.equal((await auth.verifyEmail(ADA.email, service.lastCode(ADA.email)!))?.name, "Ada");
  await assert.rejects(auth.signupEmail(ADA.email, ADA.password, ADA.name), /already registered/);

  auth.signOut();
  await auth.forgotPassword(ADA.email);
  await auth.resetPassword(ADA.email, service.lastCode(ADA.email)!, "difference engine");
  await assert.rejects(auth.loginEmail(ADA.email, ADA.password), /Invalid email or password/);
  assert.equal(auth.currentUser()?.email, ADA.email, "a failed sign-in signs nobody out");
});

test("the session's file is its owner's alone and shows no token, whatever was there before", {
  skip: process.platform === "win32",
}, async (t) => {
  const { launch, signIn, service, file, dataDir, clock } = await openCloud(t);
  const plain = service.accounts.admit(GRACE.email);
  writeFileSync(file, JSON.stringify({ ...plain, expires_at: 0 }));
  writeFileSync(join(dataDir, "session.bin"), "old");
  chmodSync(file, 0o666);

  const { auth } = launch();
  assert.equal(auth.currentUser()?.email, GRACE.email, "a plain record is still read");
  assert.equal(rightsOf(file), 0o600, "reading is enough");

  chmodSync(file, 0o666);
  const { accessToken, refreshToken, expires_at } = (await auth.getValidSession())!;
  assert.deepEqual(
    [rightsOf(file), expires_at, existsSync(join(dataDir, "session.bin"))],
    [0o600, clock.now() + HOUR_MS, false],
  );
  assert.ok(![accessToken, refreshToken].some((token) => readFileSync(file, "utf8").includes(token)));

  chmodSync(file, 0o666);
  await signIn();
  assert.equal(rightsOf(file), 0o600);
});

test("a locked secret store signs nobody out, and a session that begins meanwhile lasts", async (t) => {
  const { launch, signIn, secrets, file } = await openCloud(t);
  await signIn(ADA);
  secrets.locked = true;
  const later = launch();
  assert.deepEqual([later.auth.currentUser()?.email, await later.auth.getValidSession()], [ADA.email, null]);
  // These answers decide between the dashboard and the sign-in screen, at the launch and every hour.
  assert.deepEqual([await later.account.isSignedIn(), await later.account.syncUsage()], [true, true]);
  const opened = Promise.withResolvers<void>();
  secrets.opening = opened.promise;
  const session = later.auth.getValidSession();
  secrets.locked = false;
  opened.resolve();
  assert.ok((await session)?.accessToken, "as soon as its user has opened it");

  secrets.locked = true;
  await signIn(GRACE);
  secrets.locked = false;
  const next = launch().auth;
  assert.equal(next.currentUser()?.email, GRACE.email);
  assert.equal(rightsOf(file), 0o600);
  await next.refreshSession();
  const { accessToken } = (await next.getValidSession())!;
  assert.ok(!readFileSync(file, "utf8").includes(accessToken), "the next renewal encrypts it");
});

test("a session is renewed in its last minute, once for all who ask", async (t) => {
  const { auth, signIn, service, clock } = await openCloud(t);
  await signIn();
  await clock.turn(HOUR_MS - 60_001);
  const before = await auth.getValidSession();
  assert.equal(service.calls("/auth/refresh").length, 0);

  await clock.turn(1);
  const [one, other] = await Promise.all([auth.getValidSession(), auth.getValidSession()]);
  assert.equal(service.calls("/auth/refresh").length, 1);
  assert.equal(one, other);
  assert.notEqual(one?.refreshToken, before?.refreshToken);
});

test("only a 401 ends a session; any other answer to a renewal leaves it as it was", async (t) => {
  const { auth, signIn, service, clock, file } = await openCloud(t);
  await signIn();
  const before = [await auth.getValidSession(), readFileSync(file, "utf8")];
  await clock.turn(2 * HOUR_MS);
  for (const reply of [{ status: 503 }, { status: 403 }, { status: 200, body: "<h1>Hotel Wi-Fi</h1>" }]) {
    service.answer("/auth/refresh", reply);
    assert.deepEqual([await auth.getValidSession(), readFileSync(file, "utf8")], before);
  }
  service.answer("/auth/refresh", { status: 401 });
  assert.deepEqual([await auth.getValidSession(), existsSync(file)], [null, false]);
});

test("a sparse renewal keeps what it leaves out, and a sparse sign-in takes nothing from the account before", async (t) => {
  const { auth, account, signIn, service, clock } = await openCloud(t);
  await signIn();
  const before = await auth.getValidSession();
  await clock.turn(HOUR_MS);
  service.answer("/auth/refresh", { status: 200, body: { accessToken: "renewed" } });
  assert.deepEqual(await auth.getValidSession(), {
    ...before,
    accessToken: "renewed",
    expires_at: clock.now() + HOUR_MS,
  });

  service.answer("/auth/login", { status: 200, body: { accessToken: "someone's" } });
  await signIn(GRACE);
  assert.equal(auth.currentUser(), null);
  await clock.turn(HOUR_MS);
  assert.deepEqual(
    [await account.isSignedIn(), auth.isAuthenticated()],
    [false, true],
    "nothing to renew it with",
  );
});

test("the window doesn't wait for a renewal that hangs", async (t) => {
  const { account, signIn, service, clock } = await openCloud(t);
  await signIn();
  await clock.turn(HOUR_MS);
  service.hold("/auth/refresh");
  const isSignedIn = account.isSignedIn();
  await clock.turn(300);
  assert.equal(await isSignedIn, true);
});

test("a quit waits for the renewal under way and begins no other, so the next start is signed in", async (t) => {
  const { auth, cloud, signIn, service, clock, launch } = await openCloud(t);
  await signIn();
  await clock.turn(HOUR_MS);
  const slow = service.hold("/auth/refresh");
  void auth.getValidSession();
  await slow.arrived;
  const quit = cloud.quitSteps?.exit?.renewal?.();
  slow.release();
  await quit;
  const next = launch();
  assert.ok(next.auth.isAuthenticated());

  await clock.turn(HOUR_MS);
  await auth.getValidSession();
  assert.notEqual(await next.auth.getValidSession(), null);
});

test("a session that was renewed while the disk was full is saved at the quit", async (t) => {
  const { auth, cloud, signIn, clock, launch, file } = await openCloud(t);
  await signIn();
  await clock.turn(HOUR_MS);
  const inTheWay = `${file}.${process.pid}.tmp`;
  mkdirSync(inTheWay);
  await auth.getValidSession();
  rmSync(inTheWay, { recursive: true });
  await cloud.quitSteps?.exit?.renewal?.();

  await clock.turn(HOUR_MS);
  assert.notEqual(await launch().auth.getValidSession(), null);
});

test("of two sign-ins the later one holds, also when the earlier is answered last", async (t) => {
  const { auth, signIn, service } = await openCloud(t);
  const slow = service.hold("/auth/login");
  const earlier = assert.rejects(signIn(ADA), /cancelled/);
  await slow.arrived;
  await signIn(GRACE);
  slow.release();
  await earlier;
  assert.equal(auth.currentUser()?.email, GRACE.email);
});

test("a network's failure reaches the user as a sentence, and a page that is no answer signs nobody in", async (t) => {
  const { auth, signIn, service } = await openCloud(t);
  service.isOnline = false;
  await assert.rejects(signIn(), /^Error: Could not reach the sign-in service/);
  service.isOnline = true;
  service.answer("/auth/login", { status: 502, body: "<h1>Bad gateway</h1>" });
  await assert.rejects(signIn(), { message: /^The sign-in service has a problem/, status: 502 });
  service.answer("/auth/login", { status: 200, body: "<h1>Hotel Wi-Fi</h1>" });
  await assert.rejects(signIn(), /Could not reach/);
  assert.equal(auth.isAuthenticated(), false);
});

test("Google is asked for through the browser, and failed exchanges are tried again unseen", async (t) => {
  const { auth, config, service, clock, opened } = await openCloud(t);
  service.answer("/auth/exchange", { status: 500 });
  const signedIn = auth.signInGoogle();
  await clock.turn(1000);
  const query = new URL(opened[0]!).searchParams;
  assert.equal(
    [...query.keys()].join(),
    "response_type,client_id,redirect_uri,scope,state,access_type,prompt",
  );
  assert.match(query.get("state")!, /^[\w-]{32}$/);

  await until(() => clock.waiting() === 1, "the wait for the second exchange");
  service.answer("/auth/exchange");
  await fetch(`${config.google.callbackUrl}?state=${query.get("state")}`);
  await clock.turn(1000);
  assert.equal((await signedIn)?.isNewAccount, true);
});

test("Google's tokens are dropped when they arrive after the user has decided otherwise", async (t) => {
  const { auth, config, signIn, service, clock, opened } = await openCloud(t);
  const decisions: [decide: () => unknown, signedIn?: string][] = [
    [auth.cancelGoogleSignIn],
    [auth.signOut],
    [() => void auth.signInGoogle().catch(() => {})],
    [() => signIn(ADA), ADA.email],
  ];
  for (const [decide, signedIn] of decisions) {
    const exchange = service.hold("/auth/exchange");
    const refused = assert.rejects(auth.signInGoogle(), /^Error: Google sign-in cancelled$/);
    await fetch(`${config.google.callbackUrl}?state=${new URL(opened.at(-1)!).searchParams.get("state")}`);
    await clock.turn(1000);
    await exchange.arrived;
    await decide();
    exchange.release();
    await refused;
    assert.equal(auth.currentUser()?.email, signedIn);
  }
});

test("a consent page left open times out after two minutes", async (t) => {
  const { auth, service, clock } = await openCloud(t);
  const exchange = service.hold("/auth/exchange");
  const refused = assert.rejects(auth.signInGoogle(), /Google sign-in timed out/);
  await clock.turn(120_000);
  exchange.release();
  await refused;
});
