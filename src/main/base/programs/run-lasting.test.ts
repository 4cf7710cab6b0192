import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { test } from "node:test";
import { kept } from "./run-lasting.ts";

test("what keeps a program alive on Windows hands on its words, and answers its output and result", () => {
  const words = ["--version", 'a "b"', "100%"];
  const script = "console.log(JSON.stringify(process.argv.slice(1))); process.exitCode = 3";
  const { command, args } = kept({ command: process.execPath, args: ["-e", script, "--", ...words] });
  const { status, stdout } = spawnSync(command, args, { encoding: "utf8" });
  assert.deepEqual([status, JSON.parse(stdout)], [3, words]);
});
