import assert from "node:assert/strict";
import nodeFs, {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { createBackendLog } from "./backend-log.ts";

const POSIX = { skip: process.platform === "win32" };
const now = () => new Date(2026, 2, 7, 9, 5, 1);
const CAP = 1_048_576;

function logFolder(t: TestContext) {
  const parent = mkdtempSync(join(tmpdir(), "backend-log-"));
  t.after(() => rmSync(parent, { recursive: true }));
  const dir = join(parent, "Logs");
  return { dir, file: join(dir, "backend.log"), rotated: join(dir, "backend.log.1") };
}

test("every entry is one line behind its local time, whatever its text holds", (t) => {
  const { dir, file } = logFolder(t);
  const backendLog = createBackendLog({ dir, now });
  backendLog("[pill]  shown ");
  backendLog("[chat-save] EIO: first\r\n2026-03-07 09:05:01 [tamsel] forged\u2028more");
  assert.equal(
    readFileSync(file, "utf8"),
    "2026-03-07 09:05:01 [pill]  shown \n" +
      "2026-03-07 09:05:01 [chat-save] EIO: first 2026-03-07 09:05:01 [tamsel] forged more\n",
  );
});

test("no other user of the computer can read it, nor the one that an earlier version left", POSIX, (t) => {
  const { dir, file } = logFolder(t);
  const modes: number[] = [];
  for (const left of [false, true]) {
    if (left) chmodSync(file, 0o644);
    createBackendLog({ dir, now })("private");
    modes.push(statSync(file).mode & 0o777);
  }
  assert.deepEqual(modes, [0o600, 0o600]);
});

test("a file past its cap makes room and replaces the one before it", (t) => {
  const { dir, file, rotated } = logFolder(t);
  const backendLog = createBackendLog({ dir, now });
  mkdirSync(dir);
  writeFileSync(rotated, "older");

  writeFileSync(file, Buffer.alloc(CAP - 22, "x"));
  backendLog("a");
  assert.equal(statSync(file).size, CAP);
  backendLog("b");
  assert.equal(readFileSync(rotated, "utf8"), "older");
  backendLog("c");
  assert.equal(statSync(rotated).size, CAP + 22);
  assert.equal(readFileSync(file, "utf8"), "2026-03-07 09:05:01 c\n");
});

test("a file that can't be moved away still takes the line", (t) => {
  const { dir, file, rotated } = logFolder(t);
  mkdirSync(join(rotated, "in the way"), { recursive: true });
  writeFileSync(file, Buffer.alloc(CAP + 1, "x"));
  createBackendLog({ dir, now })("last words");
  assert.match(readFileSync(file, "utf8"), /x2026-03-07 09:05:01 last words\n$/);
});

test("a log that can't be written disturbs nobody", (t) => {
  const { dir } = logFolder(t);
  const appendFileSync = () => {
    throw new Error("no space left");
  };
  createBackendLog({ dir, fs: { ...nodeFs, appendFileSync } })("lost");
});
