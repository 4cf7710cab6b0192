import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { createOwnershipStore } from "./ownership.ts";

const ID = "0199AAAA-BBBB-7CCC-8DDD-EEEEFFFF0000";

test("a child is the app's own until a minute after its end, and its session for a day, over a restart", async (t) => {
  const file = join(scratchFolder(t), "sessions.json");
  const clock = turnedClock();
  const store = createOwnershipStore(file, clock);
  // It prints more than a pipe holds, and would never end if nobody read on.
  const child = spawn("/bin/sh", ["-c", `echo "session id: ${ID}" >&2; head -c 1000000 /dev/zero >&2`]);
  store.ownChildProcess(child);
  await once(child, "close");

  await clock.turn(59_000);
  assert.deepEqual([`proc:${child.pid}`, `proc:0${child.pid}`, "proc:1"].map(store.owns), [
    true,
    false,
    false,
  ]);
  await clock.turn(1000);
  assert.equal(store.owns(`proc:${child.pid}`), false);
  const restarted = createOwnershipStore(file, clock);
  assert.equal(restarted.owns(`codex:${ID.toLowerCase()}`), true);
  await clock.turn(24 * 3_600_000);
  assert.equal(restarted.owns(`codex:${ID}`), false);
});
