import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import test from "node:test";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import { killProcessGroup, killTree, stopChild } from "./process-group.ts";

test("a process goes together with what it started", async () => {
  const child = spawn("/bin/sh", ["-c", "sleep 600 & echo $!; wait"], { detached: true });
  const grandchild = Number(await once(child.stdout, "data"));
  assert.ok(isRunning(grandchild));
  killProcessGroup(child.pid!);
  await until(() => !isRunning(grandchild) && !isRunning(child.pid!));
});

test("a child that leads no group is stopped alone", async () => {
  const child = spawn("sleep", ["600"]);
  assert.throws(() => killProcessGroup(child.pid!), { code: "ESRCH" });
  stopChild(child);
  assert.deepEqual(await once(child, "exit"), [null, "SIGTERM"]);
});

test("an id that would reach the app itself is never signalled", () => {
  for (const pid of [0, 1, -5, 1.5, Number.NaN])
    assert.throws(() => killProcessGroup(pid, "SIGCONT"), RangeError);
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
