import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import type { ErrorReport } from "../../base/error-reports.ts";
import { importCrashDumps } from "./crash-dumps.ts";
import { createErrorOutbox, IMPORTS_NAME, type StoredReport } from "./error-outbox.ts";

const fault = (message: string, stack = message): ErrorReport => ({
  source: "test",
  severity: "error",
  name: "Error",
  message,
  stack,
  details: {},
});

function open(t: TestContext, folder = join(scratchFolder(t), "outbox")) {
  const clock = turnedClock();
  const state = { isShared: true, isUp: true, counted: 0 };
  const uploaded: StoredReport[] = [];
  const signals: AbortSignal[] = [];
  /** Holds up every upload while a test has set it. */
  const hold: { until?: Promise<unknown> } = {};
  const launch = () =>
    createErrorOutbox({
      folder,
      clock,
      places: { home: "/home/ada" },
      logFolders: [],
      isShared: () => state.isShared,
      context: () => ({ appVersion: "1.0.0" }),
      count() {
        state.counted += 1;
      },
      async upload(report, dump, signal) {
        signals.push(signal);
        await hold.until;
        signal.throwIfAborted();
        if (!state.isUp) throw new Error("HTTP 503");
        assert.equal(dump !== null && existsSync(dump), report.hasMinidump === true);
        uploaded.push(report);
      },
    });
  const files = () =>
    existsSync(folder)
      ? readdirSync(folder)
          .filter((name) => name !== IMPORTS_NAME)
          .sort()
      : [];
  async function share(isShared: boolean) {
    state.isShared = isShared;
    await outbox.sharingChanged(isShared);
  }
  const outbox = launch();
  return { outbox, launch, clock, state, uploaded, signals, hold, folder, files, share };
}

test("a report waits on disk for a service that is away, with its repeats counted", async (t) => {
  const { outbox, launch, clock, state, uploaded, files } = open(t);
  state.isUp = false;
  outbox.breadcrumb("dictation_state", { to: "recording", transcript: "my words" });
  outbox.capture(fault("first", "Error\n    at /home/ada/x:1:2"));
  await clock.turn(1000);
  outbox.capture(fault("second", "Error\n    at /home/ada/x:1:3"));
  await outbox.flush();
  assert.deepEqual([files().length, uploaded.length, state.counted], [1, 0, 1]);
  await outbox.close();

  state.isUp = true;
  const next = launch();
  await next.flush();
  assert.equal(uploaded.length, 0, "before its time");
  await clock.turn(120_000);
  await next.flush();
  const [report] = uploaded;
  assert.ok(report);
  assert.deepEqual([report.message, report.occurrenceCount, files()], ["first", 2, []]);
  assert.ok(!JSON.stringify(report).includes("my words"));
});

test("a report that is filed during an upload goes in the same pass", async (t) => {
  const { outbox, signals, hold, uploaded } = open(t);
  const { promise, resolve } = Promise.withResolvers<void>();
  hold.until = promise;
  outbox.capture(fault("one"));
  const sending = outbox.flush();
  await until(() => signals.length === 1);
  outbox.capture(fault("two"));
  resolve();
  await sending;
  assert.deepEqual(
    uploaded.map(({ message }) => message),
    ["one", "two"],
  );
});

test("turning sharing off ends the upload under way and leaves nothing behind", async (t) => {
  const { outbox, clock, signals, hold, uploaded, files, state, share } = open(t);
  const { promise, resolve } = Promise.withResolvers<void>();
  hold.until = promise;
  outbox.capture(fault("one"));
  outbox.capture(fault("two"));
  const sending = outbox.flush();
  await until(() => signals.length === 1);
  await share(false);
  assert.equal(signals[0]!.aborted, true);
  resolve();
  await sending;
  assert.deepEqual([uploaded, files()], [[], []]);

  const counted = state.counted;
  for (const message of ["three", "three", "four"]) outbox.capture(fault(message));
  await outbox.settled();
  await clock.turn(60_001);
  outbox.capture(fault("three"));
  await outbox.settled();
  assert.deepEqual([files(), state.counted - counted], [[], 3]);
});

test("the outbox keeps the newest fifty, and neither a damaged report nor a dump without one", async (t) => {
  const { outbox, launch, clock, state, folder, files } = open(t);
  state.isUp = false;
  for (let count = 0; count < 55; count++) {
    outbox.capture(fault(`fault ${String.fromCharCode(65 + count)}`));
    await clock.turn(10);
  }
  await outbox.close();
  assert.equal(files().length, 50);
  const [oldest] = files()
    .map((name) => JSON.parse(readFileSync(join(folder, name), "utf8")).report.message)
    .sort();
  assert.equal(oldest, "fault F");

  writeFileSync(join(folder, files()[0]!), "{");
  writeFileSync(join(folder, "0b0e7f0c-0000-4000-8000-000000000000.dmp"), "memory");
  await launch().flush();
  assert.equal(files().length, 49);
});

test("a full disk costs a report its dump or the report itself, leaves no pieces, and blocks no later one", async (t) => {
  const disk = fullDisk(t, 256 * 1024);
  if (!disk) return t.skip("It takes the right to mount a disk.");
  const { outbox, state, uploaded, folder, files, clock } = open(t, join(disk.folder, "outbox"));
  const dump = join(scratchFolder(t), "large.dmp");
  writeFileSync(dump, Buffer.alloc(512 * 1024));
  state.isUp = false;
  outbox.capture(fault("with a dump"), dump);
  await outbox.flush();
  assert.deepEqual([files().length, files()[0]!.endsWith(".json")], [1, true]);

  disk.fill();
  const before = files();
  for (let count = 0; count < 60; count++)
    outbox.capture(fault(`fault ${String.fromCharCode(65 + count)}`), dump);
  await outbox.flush();
  assert.deepEqual(files(), before);

  disk.empty();
  state.isUp = true;
  outbox.capture(fault("with room again"));
  await clock.turn(60_000);
  await outbox.flush();
  assert.deepEqual(uploaded.map(({ message }) => message).sort(), ["with a dump", "with room again"]);
  assert.deepEqual(readdirSync(folder), []);
  await outbox.close();
});

test("each new crash of the app's own browser is one report, and none from before the user shared", async (t) => {
  const { outbox, clock, uploaded, folder, share } = open(t);
  const crashes = scratchFolder(t);
  const seconds = Math.floor(clock.now() / 1000);
  const dumps = { old: seconds - 100, new: seconds + 100, odd: null };
  await share(true);
  for (const [name, time] of Object.entries(dumps))
    writeFileSync(join(crashes, `${name}.dmp`), time ? minidump("/opt/browser/chrome", time) : "no dump");
  assert.equal(await importCrashDumps(crashes, folder, outbox), 1);
  assert.equal(await importCrashDumps(crashes, folder, outbox), 0);
  await outbox.flush();
  const [report, ...others] = uploaded;
  assert.deepEqual(
    [report?.details, others.length],
    [{ recoveredAfterLaunch: true, executable: "chrome" }, 0],
  );
});

test("a crash from before the user shared stays here, also when the disk was full at that moment", async (t) => {
  const disk = fullDisk(t, 64 * 1024);
  if (!disk) return t.skip("It takes the right to mount a disk.");
  const { outbox, clock, folder, share } = open(t, join(disk.folder, "outbox"));
  const crashes = scratchFolder(t);
  writeFileSync(join(crashes, "old.dmp"), minidump("/opt/browser/chrome", Math.floor(clock.now() / 1000)));
  await share(false);
  disk.fill();
  await share(true);
  assert.equal(await importCrashDumps(crashes, folder, outbox), 0);
});

/** A real disk of that size; undefined where this user may not mount one. */
function fullDisk(t: TestContext, bytes: number) {
  // Registered first, since the disk has to be unmounted before its folder is removed.
  t.after(() => spawnSync("umount", [folder]));
  const folder = scratchFolder(t);
  if (spawnSync("mount", ["-t", "tmpfs", "-o", `size=${bytes}`, "tmpfs", folder]).status !== 0)
    return undefined;
  const filling = join(folder, "filling");
  return {
    folder,
    fill: () => assert.throws(() => writeFileSync(filling, Buffer.alloc(bytes)), { code: "ENOSPC" }),
    empty: () => rmSync(filling),
  };
}

/** The least that is a sound dump: a header, one stream, one module and its name. */
function minidump(program: string, seconds: number): Buffer {
  const name = Buffer.from(program, "utf16le");
  const dump = Buffer.alloc(32 + 12 + 112 + 4 + name.length);
  dump.write("MDMP");
  const numbers = {
    4: 0xa793,
    8: 1,
    12: 32,
    20: seconds,
    32: 4,
    36: 112,
    40: 44,
    44: 1,
    68: 156,
    156: name.length,
  };
  for (const [at, value] of Object.entries(numbers)) dump.writeUInt32LE(value, Number(at));
  name.copy(dump, 160);
  return dump;
}
