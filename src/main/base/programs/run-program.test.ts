import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { type RunLimits, runProgram } from "./run-program.ts";

const sh = (line: string, limits: Partial<RunLimits> = {}) =>
  runProgram({ command: "/bin/sh", args: ["-c", line] }, { timeoutMs: 0, ...limits });

test("a run answers its outputs and its code, whether or not it read its input", async () => {
  const input = "é🙂".repeat(100_000);
  assert.deepEqual(await sh("cat; echo no >&2; exit 3", { input }), {
    ok: false,
    code: 3,
    stdout: input,
    stderr: "no\n",
  });
  assert.equal((await sh("true", { input })).ok, true);
});

test("too much output is a failure, cut at the limit", async () => {
  assert.deepEqual(await sh("printf 123456", { maxBytes: 4 }), {
    ok: false,
    code: 1,
    stdout: "1234",
    stderr: "",
  });
});

test("a program that can't be started is a failed run", async () => {
  for (const program of [
    { command: "/no/such/program", args: [] },
    { command: "/bin/sh", args: ["\0"] },
  ]) {
    const { ok, code, stderr } = await runProgram(program, { timeoutMs: 0 });
    assert.deepEqual([ok, code, stderr === ""], [false, 1, false]);
  }
});

test("a program that is stopped takes its lock file away", async (t) => {
  const lock = join(scratchFolder(t), "lock");
  const stop = new AbortController();
  const run = sh(`trap 'rm "${lock}"; exit' HUP; touch "${lock}"; sleep 60 & wait`, { signal: stop.signal });
  await until(() => existsSync(lock));
  stop.abort();
  assert.equal((await run).ok, false);
  await until(() => !existsSync(lock));
});
