import assert from "node:assert/strict";
import fs, { existsSync, mkdirSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { runJobCommand } from "../job-command.ts";
import { awakeMs, findJob, listJobs, markAll } from "./job-folder.ts";
import type { Job } from "./job-record.ts";
import { lastLines, settledReport } from "./job-report.ts";
import { MAX_JOBS } from "./job-start.ts";

const NOW = 1_000_000_000;
const GONE = 2 ** 22 + 1;
const put = (root: string, job: Job) => writeWhole(join(root, job.key, "state.json"), JSON.stringify(job));
/** Runs `tamsel-job`, whose worker ends at once. */
const type = (root: string, line: string) =>
  runJobCommand(line.split(" "), process.cwd(), {
    execPath: process.execPath,
    workerPath: "-v",
    env: { TAMSEL_JOB_ROOT: root },
  });

test("a job is interrupted only when its worker is gone, never came, or is silent while the computer is awake", (t) => {
  const root = scratchFolder(t);
  const silent = { workerPid: process.pid, heartbeatAt: NOW - 180_000 };
  const cases: [Partial<Job>, wokeAt: number, expected: RegExp][] = [
    [{ workerPid: GONE }, 0, /^interrupted The worker exited/],
    // The worker's id has been given to another process, such as after a restart of the computer.
    [
      { workerPid: process.pid, workerBegan: "before", heartbeatAt: NOW - 60_000 },
      0,
      /^interrupted The worker exited/,
    ],
    [{ status: "starting", startedAt: NOW - 31_000 }, 0, /^interrupted The worker did not start/],
    [{ status: "starting", startedAt: NOW - 29_000 }, 0, /^starting/],
    [silent, 0, /^interrupted The worker stopped reporting/],
    [silent, NOW - 30_000, /^running/],
    // A system that doesn't tell when it woke.
    [{ ...silent, heartbeatAwakeMs: awakeMs() }, 0, /^running/],
    [{ ...silent, heartbeatAwakeMs: awakeMs() - 180_000 }, 0, /^interrupted The worker stopped reporting/],
    [{ status: "succeeded", workerPid: GONE }, 0, /^succeeded/],
  ];
  for (const [fields, wokeAt, expected] of cases) {
    put(root, { key: "a", status: "running", ...fields });
    const job = findJob(root, "a", NOW, () => wokeAt);
    assert.match(`${job?.status} ${job?.error}`, expected);
  }
});

test("a damaged record and a stray folder cost the chat none of its other jobs", (t) => {
  const root = scratchFolder(t);
  put(root, { key: "good", status: "succeeded", startedAt: 1 });
  writeWhole(join(root, "torn", "state.json"), '{"key":');
  mkdirSync(join(root, ".stray folder"));
  assert.deepEqual(
    listJobs(root).map(({ key, status }) => `${key} ${status}`),
    ["torn interrupted", "good succeeded"],
  );
});

test("a start that is refused says why and writes nothing", async (t) => {
  const root = join(scratchFolder(t), "chat");
  const start = "start --key a --command x --verify y";
  const refusals = {
    "start --key ../a --command x": /Use a job key/,
    "start --key a --verify y": /needs --command\./,
    "start --key a --command --verify": /needs both/,
    "start --key a --help": /Unknown or incomplete job option --help\.\n\ntamsel-job:/,
    [`${start} --label`]: /incomplete job option --label/,
    [`${start} --url file:///x`]: /http:\/\/ or https:\/\//,
    [`${start} --timeout-seconds soon`]: /The job deadline/,
    [`${start} --stall-minutes -1`]: /--stall-minutes from 0/,
    [`${start} --retry-of a`]: /a new --key/,
    [`${start} --retry-of b`]: /no job with that key/,
    "tail b": /no job with the key b/,
    wait: /Unknown action wait/,
  };
  for (const [line, message] of Object.entries(refusals)) await assert.rejects(type(root, line), message);
  assert.equal(existsSync(root), false);
});

test("a start that a full disk stops leaves its key free", async (t) => {
  const root = join(scratchFolder(t), "chat");
  t.mock.method(fs, "writeFileSync", () => {
    throw new Error("ENOSPC");
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.reset();
    syncBuiltinESMExports();
  });
  await assert.rejects(type(root, "start --key a --command x --verify y"), /ENOSPC/);
  assert.deepEqual(listJobs(root), []);
});

test("a full chat makes room by its oldest job that was heard of, and by no other", async (t) => {
  const root = scratchFolder(t);
  for (let n = 1; n <= MAX_JOBS; n++) put(root, { key: `j${n}`, status: "failed", startedAt: n });
  const start = "start --key new --command x --verify y";
  await assert.rejects(type(root, start), /reached its job record limit/);
  await type(root, "status j7");
  markAll(root, listJobs(root).slice(8), "reported");
  await type(root, start);
  assert.deepEqual(
    ["j6", "j7", "j9", "new"].map((key) => existsSync(join(root, key))),
    [true, false, true, true],
  );
});

test("a failure is offered one rerun, and its error's own line is never pushed out", (t) => {
  const jobs: Job[] = [
    { key: "first", status: "failed" },
    { key: "again", status: "stalled", retryOf: "first" },
    { key: "other", status: "verification_failed" },
    { key: "late", status: "timed_out" },
  ];
  const { note } = settledReport(scratchFolder(t), jobs, { redact: String });
  assert.match(note, /^Failed: other\. .* Do not rerun again: it was already a retry/);
  const lines = lastLines(`TypeError: x\n${"  at frame\n".repeat(30)}`);
  assert.deepEqual([lines.length, ...lines.slice(0, 3)], [20, "TypeError: x", "...", "  at frame"]);
});
