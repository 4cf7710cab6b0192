import assert from "node:assert/strict";
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { recordAgentUpdate } from "./agent-update-log.ts";

const clock = turnedClock(0);

test("entries are added with their time, and a log that has grown too big makes way", (t) => {
  const logDir = join(scratchFolder(t), "logs");
  const file = join(logDir, "agent-update.log");
  for (const entries of [[{ output: "x".repeat(300_000) }], [{ cli: "a" }, { cli: "b" }], [{ cli: "c" }]]) {
    recordAgentUpdate(entries, { logDir, clock });
  }
  const lines = ["a", "b", "c"].map((cli) => `{"at":"1970-01-01T00:00:00.000Z","cli":"${cli}"}\n`);
  assert.equal(readFileSync(file, "utf8"), lines.join(""));
  assert.deepEqual([statSync(file).mode & 0o777, statSync(`${file}.1`).size > 300_000], [0o600, true]);
});

test("a log that can't be written costs a warning and no more", (t) => {
  const warn = t.mock.method(console, "warn", () => {});
  for (const logDir of ["", "/dev/null/logs"]) recordAgentUpdate([{}], { logDir, clock });
  assert.equal(warn.mock.callCount(), 2);
});
