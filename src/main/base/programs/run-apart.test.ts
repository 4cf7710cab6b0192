import assert from "node:assert/strict";
import { test } from "node:test";
import { createRunApart } from "./run-apart.ts";

const LINUX = { skip: process.platform !== "linux" };
const sh = (line: string) => ({ command: "/bin/sh", args: ["-c", line], env: { WORD: "ü" }, cwd: "/" });

test("programs run beside the app, side by side, and answer as if it had started them", LINUX, async () => {
  const run = createRunApart("linux");
  const [parent, echo, missing, slow] = await Promise.all([
    run(sh("echo $PPID"), { timeoutMs: 0 }),
    run(sh('cat; pwd; echo "$WORD" >&2; exit 3'), { timeoutMs: 0, input: "in\n" }),
    run({ command: "/no/such/program", args: [] }, { timeoutMs: 0 }),
    run(sh("echo begun; exec sleep 60"), { timeoutMs: 1000 }),
  ]);
  assert.notEqual(Number(parent.stdout), process.pid);
  assert.deepEqual(echo, { ok: false, code: 3, stdout: "in\n/\n", stderr: "ü\n" });
  assert.match(missing.stderr, /ENOENT/);
  assert.deepEqual([slow.ok, slow.stdout], [false, "begun\n"]);
});

test(
  "when the process that starts them is killed, its runs have failed, and the next one works",
  LINUX,
  async () => {
    const run = createRunApart("linux");
    assert.equal((await run(sh("kill -9 $PPID"), { timeoutMs: 1000 })).ok, false);
    assert.equal((await run(sh("echo again"), { timeoutMs: 0 })).stdout, "again\n");
  },
);
