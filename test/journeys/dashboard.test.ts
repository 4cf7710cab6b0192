import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { BUILD, build } from "../../scripts/build.ts";
import { type App, startApp } from "../../src/core/app.ts";
import type { Page } from "../../src/platform/desktop.ts";
import { personAt } from "../person.ts";

const home = mkdtempSync(join(tmpdir(), "tamsel-journey-"));
const env = {
  ...process.env,
  ZP_USER_DATA_DIR: home,
  TAMSEL_LOG_DIR: join(home, "logs"),
  TAMSEL_HEADLESS: "1",
};

async function open(): Promise<App> {
  const app = await startApp({ os: "linux", env, version: "1.2.3", buildFolder: BUILD, outside: false });
  return app!;
}

async function dashboard(app: App): Promise<Page> {
  const page = app.mainWindow.dashboard()!;
  if (page.isLoading()) await new Promise<void>((resolve) => page.onLoaded(resolve));
  return page;
}

before(async () => {
  if (!process.env.TAMSEL_BUILT) await build();
});
after(() => rmSync(home, { recursive: true, force: true }));

test("a person looks around, closes the window, comes back, and finds what the page kept after a restart", async () => {
  let app = await open();
  let page = await dashboard(app);
  const title = "document.querySelector('h1').textContent";
  const person = await personAt(page);
  await person.press("Tab");
  await person.press("Tab");
  await person.press("Enter");
  assert.equal(await page.run(title), "Agents");
  assert.equal(await page.run("zpDash.getVersion()"), "1.2.3");
  assert.deepEqual(await page.run("zpAgent.chatRunning()"), {
    ok: false,
    error: "This is not available yet.",
  });

  page.reload();
  await dashboard(app);
  assert.equal(await page.run(title), "Agents", "a page that loads again stays where it was");
  await page.run("localStorage.setItem('tamsel_kept', 'yes')");

  app.mainWindow.window()!.close();
  assert.equal(page.isDestroyed(), true);
  app.mainWindow.openDashboard();
  page = await dashboard(app);
  assert.equal(await page.run(title), "Home", "a new window starts at home");
  await app.desktop.close();

  app = await open();
  page = await dashboard(app);
  assert.equal(await page.run("localStorage.getItem('tamsel_kept')"), "yes");
  await app.desktop.close();
});
