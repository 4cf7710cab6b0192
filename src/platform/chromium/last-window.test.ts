import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { openTestDesktop } from "../../../test/desktop.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { findBrowser } from "./find-browser.ts";

test("a window opens again right after the browser's only one has closed", {
  skip: lacksDisplay(),
}, async (t) => {
  const folder = scratchFolder(t);
  writeFileSync(join(folder, "page.html"), "<!doctype html><title>Page</title>");
  const display = await openOwnDisplay();
  const desktop = await openTestDesktop(folder, [], display.env.DISPLAY);
  t.after(async () => {
    await desktop.close();
    await display.close();
  });
  for (let opened = 0; opened < 2; opened++) {
    const window = desktop.windows.create({ width: 400, height: 300 });
    const page = desktop.windows.createPage({ kind: "dashboard", file: "page.html" });
    window.addView(page);
    await until(() => !page.isLoading(), `window ${opened}`);
    window.destroy();
    page.close();
  }
});

test("on a Mac, the app quits when the user has told its browser to", { skip: lacksDisplay() }, async (t) => {
  const folder = scratchFolder(t);
  writeFileSync(join(folder, "page.html"), "<!doctype html><title>Page</title>");
  const display = await openOwnDisplay();
  // This computer's browser ends with its last window, as a Mac's does when it is told to quit.
  const desktop = await openTestDesktop(folder, [], display.env.DISPLAY, "darwin");
  t.after(async () => {
    await desktop.close();
    await display.close();
  });
  const isAsked = new Promise<void>((resolve) => {
    desktop.app.onBeforeQuit((event) => {
      event.preventDefault();
      resolve();
    });
  });
  const page = desktop.windows.createPage({ kind: "dashboard", file: "page.html" });
  desktop.windows.create({ width: 400, height: 300 }).addView(page);
  await until(() => !page.isLoading());
  page.run("top.close()").catch(() => {});
  await isAsked;
});

test("on a Mac, a click in the Dock while the app is in front opens the user's own browser", {
  skip: lacksDisplay(),
}, async (t) => {
  const folder = scratchFolder(t);
  writeFileSync(join(folder, "page.html"), "<!doctype html><title>Page</title>");
  const display = await openOwnDisplay();
  const desktop = await openTestDesktop(folder, [], display.env.DISPLAY, "darwin");
  t.after(async () => {
    await desktop.close();
    await display.close();
  });
  const page = desktop.windows.createPage({ kind: "dashboard", file: "page.html" });
  desktop.windows.create({ width: 400, height: 300 }).addView(page);
  await until(() => desktop.app.isActive());
  // A second start of the program has the running browser open a window, as a click in the Dock does on a Mac.
  const program = findBrowser({ os: "linux", env: process.env })!;
  const profile = dirname(desktop.app.crashDumpsPath());
  const env = { ...process.env, ...display.env };
  // A click just after the window came to the front counts as the one that brought it there.
  for (let clicks = 0; clicks < 20 && desktop.records.opened.length === 0; clicks++) {
    spawn(program, [`--user-data-dir=${profile}`, "--no-sandbox"], { env, stdio: "ignore" });
    await sleep(2000);
  }
  assert.equal(desktop.records.opened[0], program);
});

test("a window that was asked of a browser that was ending is the next one's", {
  skip: lacksDisplay(),
}, async (t) => {
  const folder = scratchFolder(t);
  writeFileSync(join(folder, "page.html"), "<!doctype html><title>Page</title>");
  const program = findBrowser({ os: "linux", env: process.env });
  const slow = join(folder, "slow-to-ask");
  const wait = 'case "$*" in *-other*) sleep 1 ;; esac';
  writeFileSync(slow, `#!/bin/sh\n${wait}\nexec "${program}" "$@"\n`, { mode: 0o755 });
  process.env.TAMSEL_BROWSER = slow;
  const display = await openOwnDisplay();
  const desktop = await openTestDesktop(folder, [], display.env.DISPLAY);
  t.after(async () => {
    await desktop.close();
    await display.close();
  });
  const open = async () => {
    const window = desktop.windows.create({ width: 400, height: 300 });
    const page = desktop.windows.createPage({ kind: "dashboard", file: "page.html" });
    window.addView(page);
    await until(() => !page.isLoading());
    return window;
  };
  (await open()).destroy();
  await open();
  // The slow program would ask the next browser meanwhile, whose own window then would lack the app's name and icon.
  await sleep(3000);
  await until(() => display.xdotool("search", "--onlyvisible", "--classname", "^tamsel$"));
});
