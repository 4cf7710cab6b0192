import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import { startBrowser } from "./browser-process.ts";
import { findBrowser } from "./find-browser.ts";

test("the browser calls nobody by itself, and leaves its crash dumps in its own profile", async (t) => {
  const asked: (string | undefined)[] = [];
  const proxy = createServer((request, response) => {
    asked.push(request.url);
    response.writeHead(502).end();
  }).on("connect", (request, socket) => {
    asked.push(request.url);
    socket.on("error", () => {}).end("HTTP/1.1 502 Refused\r\n\r\n");
  });
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  const { port } = proxy.address() as AddressInfo;
  const profile = mkdtempSync(join(tmpdir(), "tamsel-calls-"));
  const program = findBrowser({ os: "linux", env: process.env })!;
  const { tools, ended } = startBrowser(
    {
      program,
      profile,
      display: false,
      isRoot: process.getuid?.() === 0,
      switches: [`--proxy-server=http://127.0.0.1:${port}`],
    },
    { tone: "dark", background: "#000000" },
    { url: "data:," },
  );
  t.after(async () => {
    await tools.browser.send("Browser.close").catch(() => {});
    await ended;
    proxy.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });

  // Left to itself, the browser asks for accounts, updates and the time within three seconds.
  await setTimeout(6000);
  assert.deepEqual(asked, []);

  const renderer = await until(async () => {
    const { processInfo } = await tools.browser.send("SystemInfo.getProcessInfo");
    return processInfo.find(({ type }: { type: string }) => type === "renderer");
  });
  process.kill(renderer.id, "SIGSEGV");
  await until(() => readdirSync(profile, { recursive: true }).some((name) => String(name).endsWith(".dmp")));
});

test("the browser starts on a profile that was left locked under another host name, and clears old measurements", async (t) => {
  const profile = mkdtempSync(join(tmpdir(), "tamsel-lock-"));
  symlinkSync("former-name-4242", join(profile, "SingletonLock"));
  const measurements = ["BrowserMetrics", "DeferredBrowserMetrics"].map((name) =>
    join(profile, name, "old.pma"),
  );
  for (const file of measurements) {
    mkdirSync(dirname(file));
    writeFileSync(file, "");
  }
  const program = findBrowser({ os: "linux", env: process.env })!;
  const { tools, ended } = startBrowser(
    { program, profile, display: false, isRoot: process.getuid?.() === 0 },
    { tone: "dark", background: "#000000" },
    { url: "data:," },
  );
  t.after(async () => {
    await tools.browser.send("Browser.close").catch(() => {});
    await ended;
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  await assert.doesNotReject(tools.browser.send("Browser.getVersion"));
  await until(() => !measurements.some(existsSync));
});

test("windows open also after the system has tidied its temporary folder, and leave no measurements behind", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const profile = mkdtempSync(join(tmpdir(), "tamsel-windows-"));
  const { tools, ended, openAppWindow } = startBrowser(
    {
      program: findBrowser({ os: "linux", env: process.env })!,
      profile,
      display: true,
      xDisplay: display.env.DISPLAY,
      isRoot: process.getuid?.() === 0,
    },
    { tone: "dark", background: "#000000" },
    { url: "data:text/html,0" },
  );
  t.after(async () => {
    await tools.browser.send("Browser.close").catch(() => {});
    await ended;
    await display.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  const measurements = () =>
    readdirSync(profile, { recursive: true }).filter((name) => String(name).endsWith(".pma"));
  const isOpen = (address: string) =>
    until(async () => {
      const { targetInfos } = await tools.browser.send("Target.getTargets");
      return targetInfos.some(({ url }: { url: string }) => url === address);
    }, address);
  await isOpen("data:text/html,0");
  const socketFolder = dirname(readlinkSync(join(profile, "SingletonSocket")));
  for (const address of ["data:text/html,1", "data:text/html,2"]) {
    rmSync(join(socketFolder, "SingletonCookie"));
    openAppWindow(address);
    await isOpen(address);
  }
  await until(() => measurements().length === 0, "an empty folder");
});

/** In most containers nobody may. */
const mayBeSomebodyElse = () => spawnSync("unshare", ["--map-root-user", "true"]).status === 0;

// As root it is told to warn of nothing, so root must start it as somebody else here.
test("an ordinary user's window has no warning of the browser's over its page", {
  skip: lacksDisplay() || !mayBeSomebodyElse(),
}, async (t) => {
  const display = await openOwnDisplay();
  const folder = mkdtempSync(join(tmpdir(), "tamsel-warning-"));
  const program = join(folder, "browser");
  const browser = findBrowser({ os: "linux", env: process.env })!;
  const line = `exec unshare --map-user=65534 --map-group=65534 '${browser}' "$@"`;
  writeFileSync(program, `#!/bin/sh\n${line}\n`, { mode: 0o755 });
  const { tools, ended } = startBrowser(
    {
      program,
      profile: join(folder, "profile"),
      display: true,
      xDisplay: display.env.DISPLAY,
      isRoot: false,
    },
    { tone: "dark", background: "#000000" },
    { url: "data:text/html,page" },
  );
  t.after(async () => {
    await tools.browser.send("Browser.close").catch(() => {});
    await ended;
    await display.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });

  const { targetId } = await until(async () => {
    const { targetInfos } = await tools.browser.send("Target.getTargets");
    return targetInfos.find(({ type }: { type: string }) => type === "page");
  });
  const { sessionId } = await tools.browser.send("Target.attachToTarget", { targetId, flatten: true });
  const heightOfBars = async () => {
    const expression = "document.hasFocus() && outerHeight - innerHeight";
    return (await tools.session(sessionId).send("Runtime.evaluate", { expression })).result.value;
  };
  await until(async () => (await heightOfBars()) !== false, "the window");
  // Warnings come right after the window.
  await setTimeout(2000);
  assert.equal(await heightOfBars(), 0);
});
