import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { accountFolder } from "../../src/main/backend/index.ts";
import type { Page } from "../../src/platform/desktop.ts";
import { APP_VERSION, openApp } from "../app.ts";
import { personAt } from "../person.ts";
import { until } from "../until.ts";
import { COMMAND, makeProject, newChat, openChatId, visitAgents } from "./visitor.ts";

const shows = (page: Page, screen: string) =>
  until(
    () => page.run(`document.querySelector('.rail [aria-current=page]')?.dataset.view === "${screen}"`),
    screen,
  );
const themeOf = (page: Page) => page.run("document.documentElement.dataset.agentTheme");

test("the dashboard", async (t) => {
  const first = await openApp(t);
  const { computer } = first;

  await t.test("a user looks around, closes the window and comes back", async () => {
    const { app, dashboard } = first;
    assert.deepEqual(app.registry.unanswered(), [], "whatever a page can ask has a handler");
    const page = await dashboard();
    await shows(page, "today");
    await page.run("document.querySelector('.rail [data-view=agents]').focus()");
    await (await personAt(page)).press("Enter");
    await shows(page, "agents");
    assert.equal(await page.run("zpDash.getVersion()"), APP_VERSION);

    page.reload();
    await shows(await dashboard(), "agents");
    await page.run("localStorage.setItem('tamsel_kept', 'yes')");

    await until(() => app.backend.status.current() === "ready");
    app.mainWindow.window()!.close();
    assert.deepEqual(
      [page.isDestroyed(), app.mainWindow.activePane(), app.host.pages.all()],
      [true, null, []],
    );
    assert.equal((await app.backend.probeBackendHealth()).up, true, "the app lives on without a window");

    await app.router.openDashboard("scheduler", { userAsked: true });
    await shows(await dashboard(), "scheduler");
    assert.equal(app.mainWindow.window()!.isVisible(), true);
  });

  await t.test("a theme that the user picks dresses the page at once", async () => {
    const page = await first.dashboard();
    assert.equal(await page.run("zpDash.setAgentTheme('light', { manual: true })"), "light");
    await until(async () => (await themeOf(page)) === "light");
    assert.equal(await page.run("document.documentElement.dataset.theme"), "light");
  });

  assert.equal(await first.quit(), 0);
  const settings = JSON.parse(readFileSync(join(computer.dataDir, "settings.json"), "utf8"));
  assert.equal(settings.agentTheme, "light");
  const open = await computer.open();
  const { app, dashboard } = open;

  await t.test("the next launch has that theme from its first paint, and what the page kept", async () => {
    const page = await dashboard();
    assert.equal(await themeOf(page), "light");
    assert.equal(await page.run("localStorage.getItem('tamsel_kept')"), "yes");
    assert.doesNotMatch(computer.log(), /\[(error|fatal)\]/);
  });

  await t.test("a screen's code and styles are loaded when it is first opened, and not before", async () => {
    const page = await dashboard();
    // Each reading below adds to the browser's list, which otherwise ends at 250 files.
    await page.run("performance.setResourceTimingBufferSize(100_000)");
    const loaded = () =>
      page.run(`(async () => {
        const names = new Set(performance.getEntriesByType("resource").map(({ name }) => name));
        const scripts = [...names].filter((name) => name.endsWith(".js"));
        const texts = await Promise.all(scripts.map(async (name) => (await fetch(name)).text()));
        const rules = [...document.styleSheets].flatMap(({ cssRules }) => [...cssRules]);
        return {
          agents: texts.join().includes("Agents running"),
          settings: texts.join().includes("settings_section_viewed"),
          styles: rules.some((rule) => rule.selectorText === ".settings-panel"),
        };
      })()`) as Promise<Record<string, boolean>>;
    await until(async () => (await loaded()).agents, "the Agents view's code");
    assert.deepEqual(await loaded(), { agents: true, settings: false, styles: false });

    await (await personAt(page)).press(`${COMMAND}+,`);
    await until(() => page.run("document.querySelector('#view-settings > *')?.checkVisibility()"));
    assert.deepEqual(await loaded(), { agents: true, settings: true, styles: true });
  });

  await t.test("the menu's keys zoom the page and open the chat switcher", async () => {
    const page = await dashboard();
    const person = await personAt(page);

    await person.press(`${COMMAND}+=`);
    await until(() => page.zoomLevel() === 0.5);
    await person.press(`${COMMAND}+0`);
    await until(() => page.zoomLevel() === 0);

    const visitor = await visitAgents(open);
    await makeProject(open, visitor, "shop");
    const first = await newChat(visitor);
    await newChat(visitor);
    const modifiers = process.platform === "darwin" ? 4 : 2;
    for (const key of [{ key: COMMAND }, { key: "`", code: "Backquote", windowsVirtualKeyCode: 192 }])
      await page.debugger.send("Input.dispatchKeyEvent", { type: "rawKeyDown", modifiers, ...key });
    await visitor.sees(".agent-switcher");
    // The release of the modifier key was lost. The next key makes up for it.
    await person.press("ArrowLeft");
    await until(async () => (await openChatId(visitor)) === first, "the chat before");
  });

  await t.test("a page reaches the backend, and hears of its death and its return", async () => {
    const page = await dashboard();
    await until(() => app.backend.status.current() === "ready");
    assert.deepEqual(await page.run("zpBackend.request('GET', '/api/permissions')"), {
      status: 200,
      data: { accessibility: true },
    });

    const { ZP_DB_PATH, ZP_SETUP_COMPLETE, TAMSEL_DICTATION } = computer.backend.starts()[0]!.variables;
    const database = join(accountFolder(computer.dataDir, app.host.account.currentUser()), "usage.db");
    assert.deepEqual([ZP_DB_PATH, ZP_SETUP_COMPLETE, TAMSEL_DICTATION], [database, "1", "0"]);

    await page.run("window.heard = []; zpBackend.onEvent((event) => heard.push(event.type))");
    process.kill(app.backend.child()!.pid!, "SIGKILL");
    await until(() => page.run("heard.join().endsWith('backend_recovering,backend_ready')"));
  });

  await t.test("a dashboard whose process has died comes back by itself", async () => {
    const page = await dashboard();
    page.debugger.send("Page.crash").catch(() => {});
    await until(() => computer.log().includes("[recover] dashboard page back after crashed"));
    assert.equal(await (await dashboard()).run("zpDash.getVersion()"), APP_VERSION);
  });
});
