import assert from "node:assert/strict";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { nameWindows } from "./desktop-entry.ts";
import { createLoginItem } from "./login-item.ts";
import { batteryPercent, blockSleep, percentInPmset } from "./power.ts";
import { screenPicture } from "./screen-picture.ts";

test("the login item names the app's command so that no sign in a path can change it", async (t) => {
  const home = scratchFolder(t);
  const command = ["/my apps/node", '/a"$b%<&'];
  for (const [os, file, written] of [
    ["linux", ".config/autostart/tamsel.desktop", String.raw`Exec="/my apps/node" "/a\\"\\$b%%<&"`],
    ["darwin", "Library/LaunchAgents/app.tamsel.login.plist", '<string>/a"$b%&lt;&amp;</string>'],
  ] as const) {
    const item = createLoginItem({ os, home, env: {}, command });
    await item.set(true);
    assert.ok(readFileSync(join(home, file), "utf8").includes(written), os);
    assert.equal(await item.isOn(), true);
    appendFileSync(join(home, file), "Hidden=true\n");
    assert.equal(await item.isOn(), false, "the desktop's own settings have turned it off");
    await item.set(false);
    assert.equal(existsSync(join(home, file)), false);
  }
});

test("the windows of a Wayland desktop get an entry that no menu shows, written again only when it changes", (t) => {
  const home = scratchFolder(t);
  const entry = { home, env: {}, command: ["/my apps/node"], icon: "/my apps/icon.svg" };
  nameWindows("chrome-main", entry);
  const file = join(home, ".local/share/applications/chrome-main.desktop");
  const text = readFileSync(file, "utf8");
  assert.match(text, /^Name=Tamsel\nExec="\/my apps\/node"\nIcon=\/my apps\/icon.svg\nNoDisplay=true$/m);
  utimesSync(file, 1, 1);
  nameWindows("chrome-main", entry);
  assert.equal(statSync(file).mtimeMs, 1000);
});

test("a charge is told only while the computer runs on its own battery", async (t) => {
  const folder = scratchFolder(t);
  function supply(name: string, facts: Record<string, string>): void {
    mkdirSync(join(folder, name), { recursive: true });
    for (const [fact, value] of Object.entries(facts)) writeFileSync(join(folder, name, fact), `${value}\n`);
  }
  supply("mouse", { type: "Battery", scope: "Device", status: "Discharging", capacity: "3" });
  supply("BAT0", { type: "Battery", status: "Charging", capacity: "9" });
  assert.equal(await batteryPercent("linux", folder), null);
  supply("BAT0", { status: "Discharging" });
  assert.equal(await batteryPercent("linux", folder), 9);
  supply("BAT0", { capacity: "" });
  assert.equal(await batteryPercent("linux", folder), undefined);

  const report = (source: string) =>
    `Now drawing from '${source} Power'\n -InternalBattery-0 (id=42)\t8%; 0:20 remaining`;
  assert.deepEqual([percentInPmset(report("Battery")), percentInPmset(report("AC"))], [8, null]);
});

test("the program that blocks sleep ends with its input, and a missing one is only told", async (t) => {
  const folder = scratchFolder(t);
  const failures: string[] = [];
  blockSleep("linux", { PATH: folder }, (why) => failures.push(why))();
  await until(() => failures.length === 1);

  writeFileSync(
    join(folder, "systemd-inhibit"),
    `#!/bin/sh\necho "$1" > "$0.what"; shift 3; "$@"; echo > "$0.ended"`,
    {
      mode: 0o755,
    },
  );
  blockSleep("linux", { PATH: `${folder}:${process.env.PATH}` }, (why) => failures.push(why))();
  await until(() => existsSync(join(folder, "systemd-inhibit.ended")));
  assert.equal(failures.length, 1);
  const what = readFileSync(join(folder, "systemd-inhibit.what"), "utf8").trim();
  assert.equal(what, "--what=idle", "the user can still suspend the computer");
});

test("a Mac's own program takes one display, and the picture is left nowhere", async (t) => {
  const bounds = { x: -1440, y: 0, width: 1440, height: 900 };
  let file = "";
  const picture = await screenPicture("darwin", bounds, scratchFolder(t), async (program, words) => {
    assert.equal(
      [program, ...words.slice(0, -1)].join(" "),
      "/usr/sbin/screencapture -x -t png -R-1440,0,1440,900",
    );
    file = words.at(-1)!;
    writeFileSync(file, "png");
  });
  assert.deepEqual([String(picture), existsSync(file)], ["png", false]);
  await assert.rejects(screenPicture("linux", bounds, ""), /only on a Mac/);
});
