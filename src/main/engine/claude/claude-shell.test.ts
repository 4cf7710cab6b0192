import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";

test("below full access Claude's shell reads the start-up files in the home folder, and runs commands where it was told", async (t) => {
  const HOME = scratchFolder(t);
  const cwd = scratchFolder(t);
  writeFileSync(join(HOME, ".bash_profile"), "echo read\n");
  const { cli } = await puppetEngine({ installed: ["bash"] }).begin({ ...CHAT, mode: "planner" });
  const shell = cli.launch.env.CLAUDE_CODE_SHELL ?? "";
  const run = (...args: string[]) => execFileSync(shell, args, { cwd, env: { HOME }, encoding: "utf8" });
  assert.equal(run("-c", "-l", "SNAPSHOT_FILE=x; pwd"), `read\n${HOME}\n`);
  assert.equal(run("-c", "-l", "pwd; echo $SHELL"), `${cwd}\n/bin/bash\n`);
  assert.equal(run("-c", "pwd"), `${cwd}\n`);

  const full = await puppetEngine().begin(CHAT);
  assert.equal(full.cli.launch.env.CLAUDE_CODE_SHELL, undefined);
});
