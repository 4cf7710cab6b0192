import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { kept } from "./run-lasting.ts";

test("a program that hangs is ended though the app that started it has gone", {
  skip: process.platform === "win32",
}, async (t) => {
  const folder = scratchFolder(t);
  const pidFile = join(folder, "pid");
  const app = `
    import { existsSync } from "node:fs";
    import { runLasting } from "./run-lasting.ts";
    const args = ["-c", 'echo $$ > "$PID_FILE"; exec sleep 600'];
    const signal = new AbortController().signal;
    void runLasting({ command: "/bin/sh", args, env: process.env }, { signal, limitMs: 2000, folder: process.env.FOLDER });
    setInterval(() => existsSync(process.env.PID_FILE) && process.exit(), 10);`;
  const env = { ...process.env, PID_FILE: pidFile, FOLDER: folder };
  const { status, stderr } = spawnSync(process.execPath, ["--input-type=module", "--eval", app], {
    cwd: import.meta.dirname,
    env,
    encoding: "utf8",
  });
  assert.equal(status, 0, stderr);
  const pid = Number(readFileSync(pidFile, "utf8"));
  process.kill(pid, 0);
  await until(() => {
    try {
      return !process.kill(pid, 0);
    } catch {
      return true;
    }
  }, "the program's end");
});

test("what keeps a program alive on Windows hands on its words, and answers its output and result", () => {
  const words = ["--version", 'a "b"', "100%"];
  const script = "console.log(JSON.stringify(process.argv.slice(1))); process.exitCode = 3";
  const { command, args } = kept({ command: process.execPath, args: ["-e", script, "--", ...words] }, 60_000);
  const { status, stdout } = spawnSync(command, args, { encoding: "utf8" });
  assert.deepEqual([status, JSON.parse(stdout)], [3, words]);
});
