import assert from "node:assert/strict";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import { claudeProjectSlug } from "../../base/cli-logs/session-logs.ts";
import { type Clock, systemClock } from "../../base/clock.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { createAgentModels } from "../../clis/catalog/index.ts";
import { readClaudeContextReport } from "./claude-context-report.ts";

const POSIX = { skip: process.platform === "win32" };

/** With a shell script in Claude's place. */
function read(cwd: string, script: string, clock: Clock = systemClock) {
  const env = { HOME: cwd, PATH: process.env.PATH ?? "" };
  const shell = {
    warmLoginPath: async () => "",
    launchFor: () => ({ ok: true as const, command: "/bin/sh", args: ["-c", script], env, cwd: "/" }),
  };
  const choice = createAgentModels({ clock: systemClock }).findChoice("claude:claude-haiku-4-5");
  return readClaudeContextReport(
    { shell, clock, ownership: { ownChildProcess() {} } },
    { choice, sessionId: "own", cwd, env, projectSettings: false, signal: new AbortController().signal },
  );
}

test("only the fork's own transcript is removed", POSIX, async (t) => {
  const cwd = scratchFolder(t);
  const left: boolean[] = [];
  for (const session_id of ["fork", "own", "../other"]) {
    const file = join(cwd, ".claude/projects", claudeProjectSlug(cwd), `${session_id}.jsonl`);
    writeWhole(file, "");
    const answer = await read(cwd, `echo '${JSON.stringify({ result: "Screen", session_id })}'`);
    assert.deepEqual(answer, { ok: true, markdown: "Screen" });
    left.push(existsSync(file));
  }
  assert.deepEqual(left, [false, true, true]);
  assert.deepEqual(await read(cwd, "echo not logged in >&2"), { ok: false, error: "not logged in" });
});

test("when the time is up, the program behind the shell is ended too", POSIX, async (t) => {
  const cwd = scratchFolder(t);
  let timeIsUp = () => {};
  const after: Clock["after"] = (_, act) => {
    timeIsUp = act;
    return () => {};
  };
  const reading = read(cwd, "sleep 600 & echo $! > pid; wait", { ...systemClock, after });
  const pid = await until(() => Number(readFileSync(join(cwd, "pid"), "utf8")));
  timeIsUp();
  assert.deepEqual(await reading, { ok: false, error: "Claude did not answer /context in time." });
  await until(() => !isRunning(pid));
});
