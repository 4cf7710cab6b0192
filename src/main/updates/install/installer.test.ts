import assert from "node:assert/strict";
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { serveSite } from "../../../../test/site.ts";
import { until } from "../../../../test/until.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { sha256 } from "../feed/releases.fixture.ts";
import { installAndRelaunch, installedAppPath } from "./hand-over.ts";
import { createInstaller } from "./installer.ts";
import { noteLoginItem, restoreLoginItem } from "./login-item-note.ts";
import { endedPid, stageMac } from "./mac.fixture.ts";

/** An installed app on a Mac, with one release to download. The quit only notes that it was asked for. */
async function openInstaller(t: TestContext, { isPackaged = true } = {}) {
  const folder = scratchFolder(t);
  const site = await serveSite({ "/app.dmg": (response) => response.end("image") });
  t.after(site.close);
  const clock = turnedClock();
  const work = { dictating: false, agents: false };
  const quit = { asked: false, state: "running" as "running" | "closing" };
  const told: string[] = [];
  const host = hostIn(folder, {
    clock,
    env: { PATH: "/usr/bin:/bin", ZP_UPDATE_RETRY_MS: "0" },
    desktop: {
      app: {
        version: "1.0.0",
        isPackaged,
        execPath: join(folder, "T.app/Contents/MacOS/T"),
        opensAtLogin: async () => true,
      },
    },
    quit: {
      quitWithoutAsking() {
        quit.asked = true;
      },
      isQuitting: () => quit.state !== "running",
      isClosing: () => quit.state === "closing",
      cancelOnQuit() {},
    },
  });
  host.pages.push = (_, payload) => {
    const { stage, waitsForWork, message } = (payload ?? {}) as Record<string, unknown>;
    if (stage || message)
      told.push([stage ?? message, waitsForWork && "after work"].filter(Boolean).join(" "));
  };
  const installer = createInstaller(host, {
    isDictating: () => work.dictating,
    isWorking: () => work.agents,
  });
  const release = { available: true, current: "1.0.0", version: "1.1.0", notes: [] };
  const install = () => installer.install({ ...release, dmg: site.url("/app.dmg"), sha256: sha256("image") });
  return { host, clock, work, quit, told, site, installer, install };
}

test("an update waits until nothing would be cut short, and then for a quiet while", async (t) => {
  const { host, clock, work, quit, told, installer, install } = await openInstaller(t);
  work.agents = true;
  const answer = install();
  assert.deepEqual(await install(), { ok: true, inProgress: true });
  await until(() => told.includes("preparing after work"));
  await clock.turn(60_000);
  work.agents = false;
  await clock.turn(4000);
  work.dictating = true;
  await clock.turn(1000);
  work.dictating = false;
  await clock.turn(4000);
  assert.deepEqual(told, ["downloading", "ready", "preparing after work", "preparing"]);
  await clock.turn(2000);
  assert.deepEqual(await answer, { ok: true });
  assert.equal(told.at(-1), "installing");
  assert.deepEqual(
    [host.flags.readLastSeenVersion(), host.settings.readSettings().analyticsPendingUpdate],
    ["1.1.0", { from: "1.0.0", to: "1.1.0" }],
  );

  // The chats can't be saved, so the app stays open, and the next click starts afresh.
  await clock.turn(600);
  assert.equal(quit.asked, true);
  await clock.turn(1000);
  assert.match(told.at(-1)!, /stayed open/);
  assert.equal(installer.isInstalling(), false);
});

test("a failure frees the way for the next click, an image that was changed is left alone, and a working copy downloads nothing", async (t) => {
  const { host, clock, quit, told, installer, install } = await openInstaller(t);
  const answer = install();
  await until(() => told.includes("preparing"));
  quit.state = "closing";
  await clock.turn(250);
  const error = "Something stopped the update. Try again.";
  assert.deepEqual(await answer, { ok: false, error });
  assert.deepEqual([told.at(-1), installer.isInstalling(), installer.progress()], [error, false, null]);

  quit.state = "running";
  const again = install();
  await until(() => told.at(-1) === "preparing");
  writeFileSync(join(host.dataDir, "updates", "quenbar-v1.1.0.dmg"), "another image");
  await clock.turn(6000);
  assert.match(
    JSON.stringify([await again, quit.asked]),
    /false.*is not the version that was announced.*false/,
  );

  const copy = await openInstaller(t, { isPackaged: false });
  const refused = await copy.install();
  assert.match(refused.ok ? "" : refused.error, /runs from its source/);
  assert.deepEqual(copy.site.asked, []);
});

test("the script that the app leaves behind replaces it", async (t) => {
  const mac = stageMac(t);
  mac.putApps();
  await installAndRelaunch({
    image: mac.image,
    bundle: join(mac.apps, "Tamsel.app"),
    env: mac.env(),
    pid: endedPid(),
  });
  await until(() => !existsSync(mac.image));
  assert.deepEqual(mac.found(), { "Tamsel.app": "new" });
});

test("the app is found through a link from an earlier name", (t) => {
  const folder = scratchFolder(t);
  const inside = join(folder, "Tamsel.app", "Contents", "MacOS");
  mkdirSync(inside, { recursive: true });
  writeFileSync(join(inside, "Tamsel"), "");
  symlinkSync(join(folder, "Tamsel.app"), join(folder, "quenbar.app"));
  const path = installedAppPath(join(folder, "quenbar.app", "Contents", "MacOS", "Tamsel"));
  assert.equal(path, join(folder, "Tamsel.app"));
});

test("an app that opened at login does so after an update too", async (t) => {
  for (const [isPackaged, opened, told] of [
    [true, true, [true]],
    [true, false, []],
    [false, true, []],
  ] as const) {
    const folder = scratchFolder(t);
    const heard: boolean[] = [];
    const app = {
      isPackaged,
      opensAtLogin: async () => opened,
      setOpensAtLogin: async (on: boolean) => void heard.push(on),
    };
    await noteLoginItem(app, folder);
    await restoreLoginItem(app, folder);
    await restoreLoginItem(app, folder);
    assert.deepEqual(heard, told);
  }
});
