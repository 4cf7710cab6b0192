import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import { until } from "../../../../test/until.ts";
import { isThere } from "./process-start.ts";

test("a process that has ended is gone, also where nobody clears it away", {
  skip: process.platform !== "linux",
}, async (t) => {
  const parent = spawn("sh", ["-c", "sleep 600 & echo $!; exec sleep 600"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  t.after(() => parent.kill());
  const pid = Number(await once(parent.stdout, "data"));
  assert.ok(isThere(pid));
  process.kill(pid);
  await until(() => !isThere(pid));
});
