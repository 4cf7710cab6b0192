import assert from "node:assert/strict";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import { type Program, type RunLimits, runProgram } from "./run-program.ts";

const sh = (line: string, { env, ...limits }: Partial<RunLimits & Program> = {}) =>
  runProgram({ command: "/bin/sh", args: ["-c", line], env }, { timeoutMs: 0, ...limits });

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

test("a program with some grace takes its lock file away, and is killed when it doesn't listen", async (t) => {
  const lock = join(scratchFolder(t), "lock");
  const stopped = async (line: string) => {
    const clock = turnedClock();
    const stop = new AbortController();
    const env = { LOCK: lock, NODE: process.execPath };
    const run = sh(line, { env, signal: stop.signal, graceMs: 2000, clock });
    const pid = await until(() => (existsSync(lock) ? Number(readFileSync(lock, "utf8")) : 0));
    stop.abort();
    return { run, clock, pid };
  };
  // Often a child of the shell holds the lock, and outlives the shell for a moment.
  const tidy = `const { rmSync, writeFileSync } = require("node:fs");
    process.on("SIGHUP", () => setTimeout(() => process.exit(rmSync(process.env.LOCK)), 200));
    writeFileSync(process.env.LOCK, String(process.pid));
    setInterval(() => {}, 1000);`;
  const { run } = await stopped(`"$NODE" -e '${tidy}'; true`);
  assert.equal((await run).ok, false);
  assert.equal(existsSync(lock), false);

  const deaf = await stopped(`trap "" HUP; echo $$ > "$LOCK"; sleep 60`);
  await deaf.clock.turn(2000);
  assert.equal((await deaf.run).ok, false);
  await until(() => !isRunning(deaf.pid));
});
