import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { TEST_ICON } from "../../../test/desktop.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { lacksDisplay, openOwnDisplay } from "../../../test/own-display.ts";
import { until } from "../../../test/until.ts";
import type { Os } from "../desktop.ts";
import { createBrowserHost } from "./browser-host.ts";
import { type BrowserSeat, findBrowser } from "./find-browser.ts";
import { createOrigin } from "./origin.ts";

function hostOn(
  t: TestContext,
  seats: BrowserSeat[],
  { os = "linux" as Os, xDisplay = "", log = (_line: string) => {} } = {},
) {
  const options = {
    os,
    seats,
    icon: TEST_ICON,
    display: xDisplay !== "",
    xDisplay,
    isRoot: process.getuid?.() === 0,
  };
  const look = () => ({ tone: "dark", background: "#000000" }) as const;
  const host = createBrowserHost(options, createOrigin(scratchFolder(t)), look, log);
  t.after(host.close);
  return host;
}

const installed = () => findBrowser({ os: "linux", env: process.env })!;

test("the browser starts on the first seat that it can use, and says why it can use none", async (t) => {
  const folder = scratchFolder(t);
  function browser(name: string, body: string): string {
    writeFileSync(join(folder, name), `#!/bin/sh\n${body}\n`, { mode: 0o755 });
    return join(folder, name);
  }
  const crashing = browser("crashing", `echo "No such library" >&2; exit 127`);
  const confined = browser(
    "confined",
    `case "$*" in *--user-data-dir=*/.hidden*)
       echo "Failed to create ${folder}/.hidden/SingletonLock: Permission denied (13)" >&2; exit 21;;
     esac
     exec '${installed()}' "$@"`,
  );
  const hidden = join(folder, ".hidden");
  const open = join(folder, "open");
  mkdirSync(hidden);

  const host = hostOn(t, [
    { program: crashing, profile: hidden },
    { program: crashing, profile: open },
    { program: confined, profile: hidden },
    { program: confined, profile: open },
  ]);
  await host.start();
  const { program, profile } = host.running();
  assert.deepEqual([program, profile], [confined, open]);

  const refused = hostOn(t, [
    { program: crashing, profile: hidden },
    { program: confined, profile: hidden },
  ]);
  await assert.rejects(refused.start(), ({ message }: Error) => {
    assert.match(
      message,
      /could not start: .*confined\nNo such library\nFailed to create .*Permission denied/,
    );
    return true;
  });
});

test("once its last window has closed, the browser starts again without one, whatever hidden pages it had", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const profile = mkdtempSync(join(tmpdir(), "tamsel-test-"));
  const lines: string[] = [];
  const host = hostOn(t, [{ program: installed(), profile }], {
    xDisplay: display.env.DISPLAY,
    log: (line) => lines.push(line),
  });
  t.after(async () => {
    await display.close();
    rmSync(profile, { recursive: true, force: true });
  });
  await host.start();
  const window = await host.newPage("main");
  await host.service();

  const isBack = new Promise((resolve) => host.onRestarted.listen(resolve));
  host.closePage(window);
  await isBack;
  assert.deepEqual(lines, ["The browser ended (0) and starts again, without a window."]);
});

test("a browser that can't start again because its display has gone tells the end of the session, once", {
  skip: lacksDisplay(),
}, async (t) => {
  const display = await openOwnDisplay();
  const host = hostOn(t, [{ program: installed(), profile: scratchFolder(t) }], {
    xDisplay: display.env.DISPLAY,
  });
  await host.start();
  await host.newPage("main");
  let ends = 0;
  host.onSessionEnded.listen(() => ends++);
  for (const pid of await host.processIds()) process.kill(pid, "SIGKILL");
  await new Promise((resolve) => host.onRestarted.listen(resolve));
  assert.equal(ends, 0, "a crash is none");

  const hasEnded = new Promise<void>((resolve) => void host.onSessionEnded.listen(resolve));
  await display.close();
  await hasEnded;
  assert.equal(ends, 1);
});

test("the app can end although its browser hangs", async (t) => {
  const host = hostOn(t, [{ program: installed(), profile: scratchFolder(t) }]);
  await host.start();
  const [browser] = await host.processIds();
  process.kill(browser!, "SIGSTOP");
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const closed = host.close();
  t.mock.timers.tick(10_000);
  await closed;
});

/** What a Mac tells a running browser by messages, a second start of the program tells it elsewhere. */
async function openOnMac(t: TestContext) {
  const { env, close } = await openOwnDisplay();
  const seat = { program: installed(), profile: scratchFolder(t) };
  const host = hostOn(t, [seat], { os: "darwin", xDisplay: env.DISPLAY });
  t.after(close);
  await host.start();
  const session = await host.attach(await host.newPage("main"));
  return {
    host,
    startAgain(...words: string[]) {
      const switches = [`--user-data-dir=${seat.profile}`, "--no-sandbox"];
      spawn(seat.program, [...switches, ...words], { env: { ...process.env, ...env }, stdio: "ignore" });
    },
    async countWindows() {
      const { targetInfos } = await session.send("Target.getTargets");
      // The host's own hidden page, which it makes 5 seconds after its start, is of another type.
      return targetInfos.filter(({ type }: { type: string }) => type === "page").length;
    },
  };
}

test("on a Mac, a click in the Dock and a link from another app are told, and the browser's own windows close", {
  skip: lacksDisplay(),
}, async (t) => {
  const { host, startAgain, countWindows } = await openOnMac(t);
  const told: string[] = [];
  host.onDockClick.listen(() => told.push("click"));
  host.onForeignLink.listen((url) => told.push(url));
  const link = "http://127.0.0.1:9/?a=1&b=2";
  for (const words of [[], [link]]) {
    const count = told.length;
    startAgain(...words);
    await until(() => told.length > count);
    await until(async () => (await countWindows()) === 1, "the end of the browser's own window");
  }
  assert.deepEqual(told, ["click", link]);
});
