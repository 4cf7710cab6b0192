/** Nobody touches the mouse in these journeys. */
import assert from "node:assert/strict";
import { existsSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { newComputer, type OpenApp, OWNER, openApp } from "../app.ts";
import { turnedClock } from "../clock.ts";
import { until } from "../until.ts";
import { passSetup, type Visitor, visit } from "./visitor.ts";

const GRACE = { email: "grace@example.com", name: "Grace Hopper", password: "a bug in relay 70" };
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

/** Returns the function that says yes in the browser. */
async function beginWithGoogle(open: OpenApp): Promise<() => Promise<unknown>> {
  const visitor = await atSignIn(open, "#authName");
  await visitor.press("Shift+Tab");
  await visitor.choose("Continue with Google");
  const consent = new URL(await until(() => open.app.desktop.records.opened[0], "the browser"));
  const form = await (await fetch(consent)).text();
  const state = /name="state" value="([\w-]+)"/.exec(form)![1]!;
  const query = new URLSearchParams({ state, email: GRACE.email });
  return () => fetch(`${consent.searchParams.get("redirect_uri")}?${query}`);
}

test("a newcomer makes an account and stands before the agents, tomorrow too, online or not", async (t) => {
  const open = await openApp(t, { signedIn: false });
  const { computer } = open;
  const newcomer = await atSignIn(open, "#authName");
  await newcomer.fill(GRACE.name, GRACE.email, GRACE.password);
  await newcomer.reads(".auth-view", "your code is filled in");
  await newcomer.enter();
  await passSetup(open);

  await (await atDashboard(open, GRACE.email)).sees("#agentComposerInput:focus");
  assert.equal(newcomer.page.isDestroyed(), true);
  const file = join(computer.dataDir, "session.json");
  if (process.platform !== "win32") assert.equal(statSync(file).mode & 0o777, 0o600);
  const { accessToken } = (await open.app.cloud.auth.getValidSession())!;
  assert.ok(!readFileSync(file, "utf8").includes(accessToken));
  await open.quit();

  const preferences = JSON.parse(readFileSync(join(computer.dataDir, "browser/Default/Preferences"), "utf8"));
  assert.equal(preferences.credentials_enable_service, false, "the browser offers to keep no password");

  computer.cloud.isOnline = false;
  const offline = await computer.open({ clock: turnedClock(Date.now() + DAY_MS) });
  const back = await atDashboard(offline, GRACE.email);
  await back.sees("#view-today .home:focus");
  await back.use(".rail [data-view=agents]");
  await back.sees("#agentComposerInput:focus");
  assert.ok(computer.cloud.calls("/auth/refresh").length > 0);
  await offline.quit();

  computer.cloud.isOnline = true;
  const online = await computer.open({ clock: turnedClock(Date.now() + DAY_MS) });
  await atDashboard(online, GRACE.email);
  assert.notEqual((await online.app.cloud.auth.getValidSession())?.accessToken, accessToken);
  assert.doesNotMatch(computer.log(), /\[(error|fatal)\]/);
  assert.ok(!computer.log().includes(GRACE.password));
});

test("a newcomer whose session ends during set-up signs in again, and is there", async (t) => {
  const open = await openApp(t, { signedIn: false });
  const newcomer = await atSignIn(open, "#authName");
  await newcomer.fill(GRACE.name, GRACE.email, GRACE.password);
  await newcomer.reads(".auth-view", "your code is filled in");
  await newcomer.enter();
  await newcomer.sees("#setupContinue");
  open.app.cloud.auth.signOut();
  await passSetup(open);
  await (await atSignIn(open)).fill(GRACE.email, GRACE.password);
  await atDashboard(open, GRACE.email);
});

test("one user logs out, and another gets in with a dashboard and a database of their own", async (t) => {
  const open = await openApp(t);
  const { app, computer } = open;
  computer.cloud.accounts.admit(GRACE.email, GRACE);
  const database = () =>
    app.backend.status.current() === "ready" && app.backend.child()?.launch.env.ZP_DB_PATH;
  const ada = await atDashboard(open, OWNER.email);
  const firstDatabase = await until(database);

  await ada.choose("Account");
  await ada.choose("Log out");
  const grace = await atSignIn(open);
  assert.equal(ada.page.isDestroyed(), true);
  assert.equal(existsSync(join(computer.dataDir, "session.json")), false);

  computer.cloud.isOnline = false;
  await grace.fill(GRACE.email, GRACE.password);
  await grace.reads(".auth-message", "Check your connection");
  computer.cloud.isOnline = true;
  await grace.enter();

  await atDashboard(open, GRACE.email);
  await until(() => /accounts.u-/.test(database() || "") && database() !== firstDatabase, "her database");
});

test("Google's road leads through the consent page and back", async (t) => {
  const open = await openApp(t, { signedIn: false });
  const consent = await beginWithGoogle(open);
  await consent();
  await passSetup(open);
  await atDashboard(open, GRACE.email);
  assert.match(open.computer.log(), /reason=google-sign-in userAsked=true/);
});

test("someone who closed the window while in the browser comes back to the app, not to an empty window", async (t) => {
  const open = await openApp(t, { signedIn: false });
  const consent = await beginWithGoogle(open);
  open.app.mainWindow.window()!.close();
  await consent();
  await passSetup(open);
  await atDashboard(open, GRACE.email);
});

test("whoever signs in after a session has lapsed doesn't get the dashboard of the user before", async (t) => {
  const open = await openApp(t);
  const { app, computer } = open;
  computer.cloud.accounts.admit(GRACE.email, GRACE);
  await atDashboard(open, OWNER.email);

  computer.cloud.accounts.admit(OWNER.email, { password: "changed on another computer" });
  await app.gate.syncAndGate();
  assert.equal(app.mainWindow.activePane(), "dashboard", "nobody is interrupted while they type");
  await app.router.openDashboard(undefined, { userAsked: true });
  await (await atSignIn(open)).fill(GRACE.email, GRACE.password);
  await atDashboard(open, GRACE.email);
});

test("a dashboard that finds its session over offers the way back in", async (t) => {
  const open = await openApp(t);
  const { page } = await atDashboard(open, OWNER.email);
  open.app.cloud.auth.signOut();
  page.reload();

  const ada = await atDashboard(open, "Signed out");
  await ada.choose("Account");
  await ada.choose("Sign in");
  await (await atSignIn(open)).fill(OWNER.email, OWNER.password);
  await atDashboard(open, OWNER.email);
});

test("someone who signed in and never finished set-up is not asked again", async (t) => {
  const computer = await newComputer(t);
  rmSync(join(computer.dataDir, "onboarded.json"));
  const open = await computer.open();
  await passSetup(open);
  await atDashboard(open, OWNER.email);
});
