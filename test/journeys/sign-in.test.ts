/** Nobody touches the mouse in these journeys. */
import assert from "node:assert/strict";
import { existsSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { systemClock } from "../../src/main/base/clock.ts";
import { type OpenApp, OWNER, openApp } from "../app.ts";
import { turnedClock } from "../clock.ts";
import { until } from "../until.ts";
import { passSetup, type Visitor, visit } from "./visitor.ts";

const GRACE = { email: "grace@example.com", name: "Grace Hopper", password: "a bug in relay 70" };
const ALAN = { email: "alan@example.com", name: "Alan Turing", password: "an endless tape" };
const DAY_MS = 86_400_000;

async function atSignIn({ pane }: OpenApp, firstField = "#authEmail"): Promise<Visitor> {
  const visitor = await visit(await pane("onboarding"));
  await visitor.sees(`${firstField}:focus`);
  return visitor;
}

async function atDashboard({ dashboard }: OpenApp, account: string): Promise<Visitor> {
  const visitor = await visit(await dashboard());
  await visitor.reads(".account-identity", account);
  return visitor;
}

/** Puts a newcomer before the running app: nobody is signed in, and set-up was never finished. */
async function startAfresh({ app, computer }: OpenApp): Promise<void> {
  rmSync(join(computer.dataDir, "onboarded.json"));
  await app.gate.signOut();
}

/** Begins to sign in with Google. Returns the function that says yes in the browser. */
async function beginWithGoogle(open: OpenApp, email: string): Promise<() => Promise<unknown>> {
  const { opened } = open.app.desktop.records;
  const before = opened.length;
  const visitor = await atSignIn(open);
  await visitor.press("Shift+Tab");
  await visitor.choose("Continue with Google");
  const consent = new URL(await until(() => opened[before], "the browser"));
  const { state = "", redirect_uri } = Object.fromEntries(consent.searchParams);
  return () => fetch(`${redirect_uri}?${new URLSearchParams({ state, email })}`);
}

test("signing in and out", async (t) => {
  const today = await openApp(t, { signedIn: false });
  const { computer } = today;
  const sessionFile = join(computer.dataDir, "session.json");
  const { accounts } = computer.cloud;
  let firstToken = "";

  await t.test("a newcomer makes an account and stands before the agents", async () => {
    const newcomer = await atSignIn(today, "#authName");
    await newcomer.fill(GRACE.name, GRACE.email, GRACE.password);
    await passSetup(today);

    await (await atDashboard(today, GRACE.email)).sees("#agentComposerInput:focus");
    assert.equal(newcomer.page.isDestroyed(), true);
    if (process.platform !== "win32") assert.equal(statSync(sessionFile).mode & 0o777, 0o600);
    firstToken = (await today.app.cloud.auth.getValidSession())!.accessToken;
    assert.ok(!readFileSync(sessionFile, "utf8").includes(firstToken));
  });
  await today.quit();

  const preferences = JSON.parse(readFileSync(join(computer.dataDir, "browser/Default/Preferences"), "utf8"));
  assert.equal(preferences.credentials_enable_service, false, "the browser offers to keep no password");

  await t.test("a day later they are let in without a connection", async () => {
    computer.cloud.isOnline = false;
    const offline = await computer.open({ clock: turnedClock(Date.now() + DAY_MS) });
    const back = await atDashboard(offline, GRACE.email);
    await back.sees("#view-today .home:focus");
    await back.use(".rail [data-view=agents]");
    await back.sees("#agentComposerInput:focus");
    assert.ok(computer.cloud.calls("/auth/refresh").length > 0);
    await offline.quit();
    computer.cloud.isOnline = true;
  });

  rmSync(join(computer.dataDir, "onboarded.json"));
  // From now on the cloud service counts as one on the internet, which also has Google and mailed codes.
  const open = await computer.open({
    clock: { ...systemClock, now: () => systemClock.now() + DAY_MS },
    env: { TAMSEL_CLOUD_IS_LOCAL: "" },
  });
  const { app } = open;

  await t.test("with one they get a new session, and go on with an unfinished set-up", async () => {
    await passSetup(open);
    await atDashboard(open, GRACE.email);
    assert.notEqual((await app.cloud.auth.getValidSession())?.accessToken, firstToken);
    assert.doesNotMatch(computer.log(), /\[(error|fatal)\]/);
    assert.ok(!computer.log().includes(GRACE.password));
  });

  await t.test("after a log-out another user gets a dashboard and a database of their own", async () => {
    accounts.admit(OWNER.email, OWNER);
    const database = () =>
      app.backend.status.current() === "ready" && app.backend.child()?.launch.env.ZP_DB_PATH;
    const grace = await atDashboard(open, GRACE.email);
    const firstDatabase = await until(database);

    await grace.choose("Account");
    await grace.choose("Log out");
    const ada = await atSignIn(open);
    assert.equal(grace.page.isDestroyed(), true);
    assert.equal(existsSync(sessionFile), false);

    computer.cloud.isOnline = false;
    await ada.fill(OWNER.email, OWNER.password);
    await ada.reads(".auth-message", "Check your connection");
    computer.cloud.isOnline = true;
    await ada.enter();

    await atDashboard(open, OWNER.email);
    await until(() => /accounts.u-/.test(database() || "") && database() !== firstDatabase, "her database");
  });

  await t.test("whoever signs in after a lapsed session doesn't get that user's dashboard", async () => {
    accounts.admit(OWNER.email, { password: "changed on another computer" });
    await app.gate.syncAndGate();
    assert.equal(app.mainWindow.activePane(), "dashboard", "nobody is interrupted while they type");
    await app.router.openDashboard(undefined, { userAsked: true });
    await (await atSignIn(open)).fill(GRACE.email, GRACE.password);
    await atDashboard(open, GRACE.email);
  });

  await t.test("a dashboard that finds its session over offers the way back in", async () => {
    const { page } = await atDashboard(open, GRACE.email);
    app.cloud.auth.signOut();
    page.reload();

    const grace = await atDashboard(open, "Signed out");
    await grace.choose("Account");
    await grace.choose("Sign in");
    await (await atSignIn(open)).fill(GRACE.email, GRACE.password);
    await atDashboard(open, GRACE.email);
  });

  await t.test("a newcomer whose session ends during set-up signs in again, and is there", async () => {
    await startAfresh(open);
    const newcomer = await atSignIn(open);
    await newcomer.choose("Create an account");
    await newcomer.fill(ALAN.name, ALAN.email, ALAN.password);
    await newcomer.sees("#verifyCode:focus");
    await newcomer.fill(computer.cloud.lastCode(ALAN.email)!);
    await newcomer.sees("#setupContinue");
    app.cloud.auth.signOut();
    await passSetup(open);
    await (await atSignIn(open)).fill(ALAN.email, ALAN.password);
    await atDashboard(open, ALAN.email);
  });

  await t.test("Google's road leads through the consent page and back", async () => {
    await startAfresh(open);
    const consent = await beginWithGoogle(open, "edsger@example.com");
    await consent();
    await passSetup(open);
    await atDashboard(open, "edsger@example.com");
    assert.match(computer.log(), /reason=google-sign-in userAsked=true/);
  });

  await t.test("who closed the window while in the browser doesn't come back to an empty one", async () => {
    await startAfresh(open);
    const consent = await beginWithGoogle(open, "barbara@example.com");
    app.mainWindow.window()!.close();
    await consent();
    await passSetup(open);
    await atDashboard(open, "barbara@example.com");
  });
});
