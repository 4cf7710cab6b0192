/** Real commands, handed over through `tamsel-job` and run by real workers. */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, type TestContext, test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { isRunning } from "../../../../test/processes.ts";
import { until } from "../../../../test/until.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { ended, leaveNoJobs, POSIX, tamselJob, untilFile } from "../jobs.fixture.ts";
import { readJob, tailJob } from "../records/job-folder.ts";
import type { Job } from "../records/job-record.ts";
import { LOG_LIMIT } from "./run-job.ts";

function workshop(t: TestContext, variables = {}) {
  leaveNoJobs(t, () => [root]);
  const cwd = scratchFolder(t);
  const project = join(cwd, "project");
  const root = join(cwd, "data", "jobs", "chat");
  mkdirSync(project);
  const own = { TAMSEL_JOB_ROOT: root, TAMSEL_JOB_PROJECT: project, TAMSEL_JOB_READY_POLL_MS: "50" };
  const env = { ...own, ...variables };
  const type = (...args: string[]) => tamselJob(args, { cwd, env });
  return {
    cwd,
    project,
    root,
    type,
    start: (command: string, ...more: string[]) =>
      type("start", "--key", "work", "--command", command, "--verify", "true", ...more),
    end: () => ended(root, "work"),
    log: () => tailJob(root, "work"),
    pidIn: (name: string) => until(() => Number(readFileSync(join(cwd, name), "utf8"))),
  };
}

const ENDINGS: [what: string, command: string, options: string[], expected: Partial<Job>, error?: RegExp][] =
  [
    [
      "succeeds",
      "touch out",
      ["--verify", "test -e out"],
      { status: "succeeded", exitCode: 0, verifyExitCode: 0 },
    ],
    [
      "fails in a pipe",
      "(exit 3) | cat",
      [],
      { status: "failed", exitCode: 3 },
      /^Command exited with code 3\./,
    ],
    ["is killed", "kill -9 $$", [], { status: "failed", exitCode: null }, /^Command ended with SIGKILL\./],
    ["fails its check", "true", ["--verify", "exit 2"], { status: "verification_failed", verifyExitCode: 2 }],
    ["times out", "sleep 600", ["--timeout-seconds", "1"], { status: "timed_out", error: "" }],
    ["stalls", "sleep 600", ["--stall-minutes", "0.02"], { status: "stalled" }, /^No new output/],
    ["crashes and hangs", "echo 'TypeError: x'; sleep 600", [], { status: "stalled", stallReason: "crash" }],
    [
      "only polls",
      "until test -f never; do sleep 1; done",
      ["--stall-minutes", "0.02"],
      { status: "stalled" },
      /^No new output/,
    ],
  ];

test("a command ends with its worker, whoever killed that", POSIX, async (t) => {
  const { root, start, pidIn } = workshop(t);
  start("echo $$ > pid; sleep 600; true");
  const command = await pidIn("pid");
  // The guard starts a moment after the command, and so before the worker's second heartbeat from now.
  const heartbeats = new Set<number>();
  const workerPid = await until(() => {
    const { workerPid = 0, heartbeatAt = 0 } = readJob(root, "work");
    return heartbeats.add(heartbeatAt).size > 2 ? workerPid : 0;
  });
  process.kill(workerPid, "SIGKILL");
  await until(() => !isRunning(command), "the command's end");
});

describe("a job", { concurrency: 4, ...POSIX }, () => {
  for (const [what, command, options, expected, error] of ENDINGS)
    test(`that ${what} ends as ${expected.status}`, async (t) => {
      const shop = workshop(t, { TAMSEL_JOB_CRASH_QUIET_MS: "1000" });
      await shop.start(command, ...options);
      const job = await shop.end();
      assert.partialDeepStrictEqual(job, expected);
      if (error) assert.match(job.error!, error);
    });

  test("that writes output and errors logs them in their order", async (t) => {
    const shop = workshop(t);
    await shop.start("for at in 1 2 3 4 5 6 7 8; do echo step $at; echo warning $at >&2; done");
    await shop.end();
    const pairs = [1, 2, 3, 4, 5, 6, 7, 8].map((at) => `step ${at}\nwarning ${at}\n`);
    assert.ok(readFileSync(join(shop.root, "work", "output.log"), "utf8").includes(pairs.join("")));
  });

  test("that floods its log keeps the first 8 MB and the latest output", async (t) => {
    const shop = workshop(t);
    const flood = "head -c 20000000 /dev/zero | tr '\\0' x; echo; echo 'ValueError: 🌡 too hot'";
    await shop.start(`echo first; ${flood}; ${untilFile("goOn")}; exit 1`);
    await until(() => shop.log().endsWith("\nValueError: 🌡 too hot\n"), "the latest output of a running job");
    writeFileSync(join(shop.cwd, "goOn"), "");
    const { outputBytes = 0, ...job } = await shop.end();
    assert.partialDeepStrictEqual(job, { status: "failed", logTruncated: true });
    assert.ok(outputBytes > 2e7, `${outputBytes}`);
    const log = readFileSync(join(shop.root, "work", "output.log"), "utf8");
    assert.match(log, /^first\nx+\n\[Tamsel\] .+\nx+\nValueError: 🌡 too hot\n$/);
    assert.ok(log.length > LOG_LIMIT && log.length < LOG_LIMIT + 20_000, `${log.length}`);
  });

  test("that ignores SIGTERM is killed at a cancel, with its child", async (t) => {
    const shop = workshop(t);
    await shop.start("trap '' TERM; sleep 600 & echo $! > child; wait");
    const child = await shop.pidIn("child");
    await shop.type("cancel", "work");
    assert.equal((await shop.end()).status, "cancelled");
    await until(() => !isRunning(child));
  });

  test("ends the children in its group, and doesn't wait for one that left it", async (t) => {
    const shop = workshop(t);
    await shop.start("sleep 600 & echo $! > inside; set -m; sleep 600 & echo $! > outside");
    const [inside, outside] = [await shop.pidIn("inside"), await shop.pidIn("outside")];
    t.after(() => process.kill(outside));
    const { status, warning } = await shop.end();
    assert.equal(status, "succeeded");
    assert.match(warning!, /kept its output open/);
    assert.deepEqual([isRunning(inside), isRunning(outside)], [false, true]);
  });

  test("that is a server is ready when its check passes, and goes on", async (t) => {
    const shop = workshop(t);
    await shop.start(`touch up; ${untilFile("down")}; exit 1`, "--keep-running", "--verify", "test -e up");
    await until(() => readJob(shop.root, "work").readyAt);
    assert.partialDeepStrictEqual(JSON.parse(await shop.type("status", "work")), {
      status: "running",
      ready: true,
    });
    writeFileSync(join(shop.cwd, "down"), "");
    assert.partialDeepStrictEqual(await shop.end(), { status: "failed", exitCode: 1 });
  });

  test("doesn't spend its deadline while the computer sleeps", async (t) => {
    const shop = workshop(t, { TAMSEL_JOB_PAUSE_GAP_MS: "1500" });
    await shop.start("sleep 600");
    const pid = await until(() => readJob(shop.root, "work").workerPid);
    process.kill(pid, "SIGSTOP");
    const frozenAt = Date.now();
    await until(() => Date.now() - frozenAt > 2000);
    process.kill(pid, "SIGCONT");
    const job = await until(() => [readJob(shop.root, "work")].find(({ pausedMs = 0 }) => pausedMs >= 2000));
    assert.equal(job.deadlineAt, job.startedAt! + job.timeoutMs! + job.pausedMs!);
  });

  test("stops when its project or its chat is deleted, and doesn't bring the folder back", async (t) => {
    for (const what of ["project", "root"] as const) {
      const shop = workshop(t);
      await shop.start("echo $$ > shell; sleep 600");
      const shell = await shop.pidIn("shell");
      rmSync(shop[what], { recursive: true, maxRetries: 5 });
      await until(() => !isRunning(shell));
      assert.equal(existsSync(shop[what]), false);
    }
  });

  test("is refused in a sandbox that would end its worker, where no other's worker counts as gone", async (t) => {
    const { cwd, root, start } = workshop(t, { TAMSEL_JOB_PROCESS_SPACE: "the app's" });
    await assert.rejects(start("touch ran"), /No job was started/);
    assert.equal(existsSync(root), false);

    const unseen = { status: "running", workerPid: spawnSync("true").pid, heartbeatAt: Date.now() };
    writeWhole(join(root, "outside", "state.json"), JSON.stringify(unseen));
    const env = { TAMSEL_JOB_ROOT: root, TAMSEL_JOB_PROCESS_SPACE: "the app's" };
    assert.equal(JSON.parse(await tamselJob(["status", "outside"], { cwd, env })).status, "running");
  });

  test("runs once, however often and at once its key is started", async (t) => {
    const shop = workshop(t);
    await Promise.all([shop.start("echo ran"), shop.start("echo ran")]);
    await shop.end();
    assert.partialDeepStrictEqual(JSON.parse(await shop.start("echo ran")), {
      reused: true,
      status: "succeeded",
    });
    await assert.rejects(shop.type("worker", join(shop.root, "work")), /EEXIST/);
    await assert.rejects(shop.start("echo other"), /already belongs to a different command/);
    assert.equal(await shop.type("tail", "work"), "ran\n");
  });
});
