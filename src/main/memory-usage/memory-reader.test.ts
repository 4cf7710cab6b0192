import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { test } from "node:test";
import type { Os } from "../../platform/desktop.ts";
import { systemClock } from "../base/clock.ts";
import { runProgram } from "../base/programs/run-program.ts";
import { hostOs } from "../base/system.ts";
import { createMemoryUsageReader } from "./memory-reader.ts";

function readerOf(os: Os, stdout: string) {
  const seen = { runs: 0, now: 0 };
  const read = createMemoryUsageReader({
    os,
    env: {},
    clock: { ...systemClock, steady: () => seen.now },
    rootPid: 10,
    shellPids: async () => [10, 11],
    backendPid: () => 20,
    async run() {
      seen.runs++;
      return { ok: true, code: 0, stdout, stderr: "" };
    },
  });
  return { read, seen };
}

test("the shell and the backend are the app's, all else below it is the agents', and strangers are left out", async () => {
  const table = [
    "PID PPID RSS",
    "5 30 1000",
    " 10 1 1",
    "11 10 2\r",
    "12 11 16",
    "20 1 4",
    "21 20 8",
    "30 10 100",
    "40 1 7",
    "31 10 5 5",
  ];
  assert.deepEqual(await readerOf("darwin", table.join("\n")).read(), {
    ok: true,
    appBytes: 31 * 1024,
    agentBytes: 1100 * 1024,
    totalBytes: 1131 * 1024,
    measure: "resident",
    processCount: 7,
  });
});

test("calls at one moment share a reading, and only Windows answers one again, even a failed one", async () => {
  for (const [os, expected] of [
    ["darwin", [1, 2, 3]],
    ["win32", [1, 1, 2]],
  ] as const) {
    const { read, seen } = readerOf(os, "no table");
    const runs: number[] = [];
    for (seen.now of [1, 15_000, 15_001]) {
      assert.deepEqual(await Promise.all([read(), read()]), [{ ok: false }, { ok: false }]);
      runs.push(seen.runs);
    }
    assert.deepEqual(runs, expected);
  }
});

test("a real child's memory counts as an agent's", async (t) => {
  const holding = "const held = Buffer.alloc(100e6, 1); console.log(); process.stdin.on('data', () => held)";
  const child = spawn(process.execPath, ["-e", holding]);
  t.after(() => child.kill());
  await once(child.stdout, "data");

  const usage = await createMemoryUsageReader({
    os: hostOs(),
    env: process.env,
    clock: systemClock,
    rootPid: process.pid,
    shellPids: () => Promise.reject(new Error("No browser.")),
    backendPid: () => undefined,
    run: runProgram,
  })();

  assert.ok(usage.ok && usage.agentBytes > 100e6 && usage.appBytes > 0, JSON.stringify(usage));
});
