import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import test from "node:test";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import { isGroupAlive, killProcessGroup, killTree, leaderOf, stopChild } from "./process-group.ts";

test("a process goes together with what it started", async () => {
  const child = spawn("/bin/sh", ["-c", "sleep 600 & echo $!; wait"], { detached: true });
  const grandchild = Number(await once(child.stdout, "data"));
  assert.ok(isRunning(grandchild));
  killProcessGroup(leaderOf(child)!);
  await until(() => !isRunning(grandchild) && !isRunning(child.pid!));
});

test("what a process has left behind is stopped after its end too", async () => {
  const child = spawn("/bin/sh", ["-c", "sleep 600 >&- & echo $!"], { detached: true });
  const left = Number(await once(child.stdout, "data"));
  if (child.exitCode === null) await once(child, "exit");
  assert.ok(isRunning(left) && isGroupAlive(leaderOf(child)!));
  stopChild(child);
  await until(() => !isRunning(left));
});

/** An ordinary user becomes root of a process table of their own. */
const OWN_TABLE = ["--user", "--map-root-user", "--pid", "--fork", "--mount-proc"];

test("a program that has got the id of an ended one is left alone", {
  skip: spawnSync("unshare", [...OWN_TABLE, "true"]).status !== 0,
}, () => {
  // The shell is process 1 there, and clears away what others leave.
  const words = [...OWN_TABLE, "sh", "-c", '"$@"; exit $?', "", process.execPath];
  const fixture = join(import.meta.dirname, "reused-id.fixture.ts");
  const { stdout, stderr } = spawnSync("unshare", [...words, fixture], { encoding: "utf8" });
  assert.deepEqual(JSON.parse(stdout || "null"), { afterItsEnd: true, whileTheGuardWaits: true }, stderr);
});

test("a child that leads no group is stopped alone", async () => {
  const child = spawn("sleep", ["600"]);
  assert.throws(() => killProcessGroup(leaderOf(child)!), { code: "ESRCH" });
  stopChild(child);
  assert.deepEqual(await once(child, "exit"), [null, "SIGTERM"]);
});

test("an id that would reach the app itself is never signalled", () => {
  for (const pid of [0, 1, -5, 1.5, Number.NaN])
    assert.throws(() => killProcessGroup({ pid, hasEnded: () => false }, "SIGCONT"), RangeError);
});

test("on Windows the tree is ended by force, and a failure is answered", () => {
  const ran: string[] = [];
  const run = (command: string, args: string[]) => void ran.push([command, ...args].join(" "));
  assert.deepEqual(
    [42, 0, -5, 1.5].map((pid) => killTree(pid, run)),
    [true, false, false, false],
  );
  assert.deepEqual(ran, ["taskkill /pid 42 /T /F"]);
  assert.equal(
    killTree(42, () => assert.fail("no such process")),
    false,
  );
});
