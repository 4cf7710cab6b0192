import assert from "node:assert/strict";
import test from "node:test";
import type { Display, Os, Rect } from "../desktop.ts";
import { Signal } from "../signal.ts";
import { createPower, createScreen, createShell } from "./computer.ts";
import { createRecords } from "./recorded.ts";
import type { ServiceEvent } from "./service.ts";

test("links, files and folders are opened by the system's own program, never through a shell", async () => {
  const address = "https://example.com/?a=1&b=2";
  const cases: [Os, string, string[], string[]][] = [
    ["darwin", "open", [address], ["-R", "/a/b.txt"]],
    ["win32", "explorer.exe", [address], ["/select,/a/b.txt"]],
    ["linux", "xdg-open", [address], ["/a"]],
  ];
  for (const [os, program, link, file] of cases) {
    const started: [string, string[]][] = [];
    const run = async (name: string, words: string[]) => void started.push([name, words]);
    const shell = createShell({ os, outside: true, records: createRecords(), run });
    await shell.openExternal(address);
    await shell.reveal("/a/b.txt");
    assert.deepEqual(started, [
      [program, link],
      [program, file],
    ]);
    await assert.rejects(shell.openExternal("not an address"));
  }
});

test("a link that came to the app's browser is opened in the user's own copy of it", async () => {
  const started: [string, string[]][] = [];
  const run = async (name: string, words: string[]) => void started.push([name, words]);
  const shell = createShell({ os: "darwin", outside: true, records: createRecords(), run });
  const url = "https://example.com/?a=1&b=2";
  await shell.openInOwnCopy("/Applications/Google Chrome.app/Contents/MacOS/Google Chrome", url);
  await shell.openInOwnCopy("/opt/homebrew/bin/chromium", url);
  assert.deepEqual(started, [
    ["open", ["-n", "-a", "/Applications/Google Chrome.app", "--args", url]],
    ["/opt/homebrew/bin/chromium", [url]],
  ]);
});

test("a place on the screen belongs to the nearest display, a window to the one that shows most of it", () => {
  const display = (id: number, bounds: Rect): Display => ({ id, bounds, workArea: bounds, scaleFactor: 1 });
  const left = display(1, { x: 0, y: 0, width: 1000, height: 800 });
  const right = display(2, { x: 1000, y: 0, width: 1000, height: 800 });
  const screen = createScreen(
    () => [left, right],
    () => () => {},
    async () => null,
  );
  assert.equal(screen.nearestPoint({ x: 2500, y: 900 }), right);
  assert.equal(screen.nearestPoint({ x: 999, y: 5 }), left);
  assert.equal(screen.matching({ x: 800, y: 0, width: 500, height: 100 }), right);
  assert.equal(screen.matching({ x: -900, y: -900, width: 10, height: 10 }), left, "one that shows nowhere");
});

test("idle time counts from the last touch, and the lock is told when it changes", () => {
  const notices = new Signal<[ServiceEvent]>();
  let now = 1_000_000;
  const heard: string[] = [];
  const power = createPower(notices.listen, new Signal().listen, () => now);
  power.on("lock-screen", () => heard.push("locked"));
  power.on("unlock-screen", () => heard.push("unlocked"));
  const notice = (idle: boolean, screenLocked: boolean) => notices.emit({ kind: "idle", idle, screenLocked });
  notice(true, false);
  now += 30_000;
  notice(true, true);
  assert.equal(power.idleSeconds(), 90, "the browser says so after the first minute");
  notice(false, false);
  assert.equal(power.idleSeconds(), 0);
  assert.deepEqual(heard, ["locked", "unlocked"]);
});
