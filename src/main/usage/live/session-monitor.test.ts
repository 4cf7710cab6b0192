import assert from "node:assert/strict";
import { appendFileSync, mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { JsonlFollower } from "../../base/cli-logs/jsonl-follower.ts";
import { SessionMonitor } from "./session-monitor.ts";

const lines = (...records: object[]) => records.map((record) => `${JSON.stringify(record)}\n`).join("");

function watch(t: TestContext, cli: string) {
  const home = scratchFolder(t);
  const clock = turnedClock(Date.now());
  const monitor = new SessionMonitor({ cwd: "/work/my_shop", cli, env: { HOME: home }, clock });
  const heard: string[] = [];
  monitor.on("usage", ({ bar }) => heard.push(bar));
  monitor.on("state", ({ status, watcherKey }) => heard.push(`${status} ${watcherKey}`));
  monitor.on("turn-end", () => heard.push("turn-end"));
  monitor.start();
  monitor.start();
  return {
    write(path: string, text: string, flag = "w") {
      mkdirSync(dirname(join(home, path)), { recursive: true });
      writeFileSync(join(home, path), text, { flag });
      return join(home, path);
    },
    next: () => clock.turn(3000).then(() => heard.splice(0)),
  };
}

test("Claude's message counts once, and only a way from busy to idle ends a turn", async (t) => {
  const { write, next } = watch(t, "claude");
  const session = { pid: process.pid, sessionId: "s", cwd: "/work/my_shop", startedAt: 1 };
  const status = (status: string) => write(".claude/sessions/1.json", lines({ ...session, status }));
  write(".claude/sessions/dead.json", lines({ ...session, pid: 2 ** 30, sessionId: "dead", startedAt: 2 }));
  assert.deepEqual(await next(), []);

  const usage = {
    input_tokens: 2,
    cache_creation_input_tokens: 5000,
    cache_read_input_tokens: 40_000,
    output_tokens: 300,
  };
  const row = { type: "assistant", message: { id: "m", usage } };
  write(".claude/projects/-work-my-shop/s.jsonl", lines(row, row, { type: "assistant", message: { usage } }));
  status("Busy");
  assert.deepEqual(await next(), [
    "last response  in 45.0k / out 300     session  in 45.0k / out 300 = 45.3k over 1 response",
    `busy proc:${process.pid}`,
  ]);
  const ends = [];
  for (const word of ["waiting", "idle", "busy", "", "shell"]) {
    status(word);
    ends.push((await next()).includes("turn-end"));
  }
  assert.deepEqual(ends, [false, false, false, false, true]);
});

test("Codex is followed from its own log of this folder and this session's time", async (t) => {
  const { write, next } = watch(t, "codex");
  const id = "0199aaaa-bbbb-7ccc-8ddd-eeeeffff0000";
  const log = `.codex/sessions/2026/12/26/rollout-2026-12-26T10-${id}.jsonl`;
  utimesSync(write(log, lines({ payload: { cwd: "/work/my_shop/" } })), 1, 1);
  write(".codex/sessions/rollout-other.jsonl", lines({ payload: { cwd: "/work/blog" } }));
  assert.deepEqual(await next(), []);

  const info = {
    last_token_usage: { input_tokens: 5, output_tokens: 1 },
    total_token_usage: { input_tokens: 2000, output_tokens: 9 },
  };
  const events = [
    { type: "task_started" },
    { type: "token_count", info },
    { type: "task_complete" },
    { type: "task_started" },
  ];
  write(log, lines(...events.map((payload) => ({ payload }))), "a");
  assert.deepEqual(await next(), [
    "last response  in 5 / out 1     session  in 2.0k / out 9 = 2.0k over 1 response",
    `busy codex:${id}`,
    "turn-end",
  ]);
  assert.deepEqual(await next(), []);
});

test("a line that is cut inside a character arrives whole, and a log that shrank is read from its start", (t) => {
  const file = join(scratchFolder(t), "log.jsonl");
  const follower = new JsonlFollower(file, { tailBytes: 12 });
  assert.deepEqual(follower.read(), []);
  const last = Buffer.from(lines({ a: "é€" }));
  writeFileSync(file, Buffer.concat([Buffer.from("1\n1234567\n"), last.subarray(0, 9)]));
  assert.deepEqual(follower.read(), [], "the rest of the line in which the tail begins is no record");
  appendFileSync(file, last.subarray(9));
  assert.deepEqual(follower.read(), [{ a: "é€" }]);
  writeFileSync(file, "1\n");
  assert.deepEqual(follower.read(), [1]);
});
