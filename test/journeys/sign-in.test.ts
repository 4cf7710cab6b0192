/** Nobody touches the mouse in these journeys. */
import assert from "node:assert/strict";
import { existsSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "../../src/platform/desktop.ts";
import { newComputer, type OpenApp, OWNER, openApp } from "../app.ts";
import { turnedClock } from "../clock.ts";
import { personAt } from "../person.ts";
import { until } from "../until.ts";

const GRACE = { email: "grace@example.com", name: "Grace Hopper", password: "a bug in relay 70" };
const DAY_MS = 86_400_000;

const textOf = (page: Page, selector: string) =>
  page.run(`document.querySelector("${selector}")?.textContent`);
const says = (page: Page, selector: string, text: string) =>
  until(async () => String(await textOf(page, selector)).includes(text), `"${text}" in ${selector}`);

async function keyboardAt(page: Page) {
  const person = await personAt(page);
  const focused = () => page.run("document.activeElement.ariaLabel ?? document.activeElement.innerText");
  return {
    ...person,
    /** Tabs to the control of that name and presses it. */
    async choose(name: string) {
      for (let presses = 0; (await focused()) !== name; presses++) {
        assert.ok(presses < 30, `Tab never reaches "${name}"`);
        await person.press("Tab");
      }
      await this.enter();
    },
    /** The key may close the page before it is let go. */
    enter: () => person.press("Enter").catch((error) => assert.ok(page.isDestroyed(), error)),
    async fill(...texts: string[]) {
      for (const [at, text] of texts.entries()) {
        if (at > 0) await person.press("Tab");
        await person.type(text);
      }
      await this.enter();
    },
  };
}

async function signInScreen({ pane }: OpenApp) {
  const page = await pane("onboarding");
  await until(
    () => page.run("document.hasFocus() && document.activeElement.id === 'authEmail'"),
    "the cursor",
  );
  return { page, keyboard: await keyboardAt(page) };
}

async function dashboardOf({ dashboard }: OpenApp, email: string): Promise<Page> {
  const page = await dashboard();
  await says(page, ".account-identity", email);
  return page;
}

test("a newcomer makes an account and stands before the agents, tomorrow too, online or not", async (t) => {
  const open = await openApp(t, { signedIn: false });
  const { computer } = open;
  const { page, keyboard } = await signInScreen(open);
  await keyboard.choose("Create an account");
  await keyboard.fill(GRACE.name, GRACE.email, GRACE.password);
  await says(page, ".auth-view", "Your code is in the terminal");
  await keyboard.fill(computer.cloud.lastCode(GRACE.email)!);

  const dashboard = await dashboardOf(open, GRACE.email);
  await until(() => dashboard.run("document.body.dataset.view === 'agents'"));
  await until(() =>
    dashboard.run("document.hasFocus() && document.activeElement.id === 'agentComposerInput'"),
  );
  assert.equal(page.isDestroyed(), true);
  const file = join(computer.dataDir, "session.json");
  if (process.platform !== "win32") assert.equal(statSync(file).mode & 0o777, 0o600);
  const { accessToken } = (await open.app.cloud.auth.getValidSession())!;
  assert.ok(!readFileSync(file, "utf8").includes(accessToken));
  await open.quit();

  const preferences = JSON.parse(readFileSync(join(computer.dataDir, "browser/Default/Preferences"), "utf8"));
  assert.equal(preferences.credentials_enable_service, false, "the browser offers to keep no password");

  computer.cloud.isOnline = false;
  const offline = await computer.open({ clock: turnedClock(Date.now() + DAY_MS) });
  await dashboardOf(offline, GRACE.email);
  assert.ok(computer.cloud.calls("/auth/refresh").length > 0);
  await offline.quit();

  computer.cloud.isOnline = true;
  const online = await computer.open({ clock: turnedClock(Date.now() + DAY_MS) });
  await dashboardOf(online, GRACE.email);
  assert.notEqual((await online.app.cloud.auth.getValidSession())?.accessToken, accessToken);
  assert.doesNotMatch(computer.log(), /\[(error|fatal)\]/);
  assert.ok(!computer.log().includes(GRACE.password));
});

test("one person logs out, and another gets in with a dashboard and a database of their own", async (t) => {
  const open = await openApp(t);
  const { app, computer } = open;
  computer.cloud.accounts.admit(GRACE.email, GRACE);
  const database = () =>
    app.backend.status.current() === "ready" && app.backend.child()?.launch.env.ZP_DB_PATH;
  const first = await dashboardOf(open, OWNER.email);
  const firstDatabase = await until(database);

  const atDashboard = await keyboardAt(first);
  await atDashboard.choose("Account");
  await atDashboard.choose("Log out");
  const { page, keyboard } = await signInScreen(open);
  assert.deepEqual([first.isDestroyed(), existsSync(join(computer.dataDir, "session.json"))], [true, false]);

  computer.cloud.isOnline = false;
  await keyboard.fill(GRACE.email, GRACE.password);
  await says(page, ".auth-message", "Check your connection");
  computer.cloud.isOnline = true;
  await keyboard.enter();

  await dashboardOf(open, GRACE.email);
  await until(() => /accounts.u-/.test(database() || "") && database() !== firstDatabase, "her database");
});

test("Google's road leads through the consent page and back", async (t) => {
  const open = await openApp(t, { signedIn: false });
  const { keyboard } = await signInScreen(open);
  await keyboard.press("Shift+Tab");
  await keyboard.choose("Continue with Google");

  const consent = new URL(await until(() => open.app.desktop.records.opened[0], "the browser"));
  const form = await (await fetch(consent)).text();
  const state = /name="state" value="([\w-]+)"/.exec(form)![1]!;
  await fetch(
    `${consent.searchParams.get("redirect_uri")}?${new URLSearchParams({ state, email: GRACE.email })}`,
  );

  await dashboardOf(open, GRACE.email);
  assert.match(open.computer.log(), /reason=google-sign-in userAsked=true/);
});

test("whoever signs in after a session has lapsed doesn't get the dashboard of the person before", async (t) => {
  const open = await openApp(t);
  const { app, computer } = open;
  computer.cloud.accounts.admit(GRACE.email, GRACE);
  await dashboardOf(open, OWNER.email);

  computer.cloud.accounts.admit(OWNER.email, { password: "changed on another computer" });
  await app.gate.syncAndGate();
  assert.equal(app.mainWindow.activePane(), "dashboard", "nobody is interrupted while they type");
  await app.router.openDashboard(undefined, { userAsked: true });
  await (await signInScreen(open)).keyboard.fill(GRACE.email, GRACE.password);
  await dashboardOf(open, GRACE.email);
});

test("someone who signed in and never finished set-up is not asked again", async (t) => {
  const computer = await newComputer(t);
  rmSync(join(computer.dataDir, "onboarded.json"));
  await dashboardOf(await computer.open(), OWNER.email);
});
