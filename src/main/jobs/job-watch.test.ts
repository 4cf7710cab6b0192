import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { newErrand, WorkRecord } from "../turns/running/work-record.ts";
import type { ChatJobs } from "./chat-jobs.ts";
import { createJobWatch } from "./job-watch.ts";
import type { Job } from "./records/job-record.ts";

test("jobs that end at once are reported apart when somebody waits for one of them", async () => {
  const clock = turnedClock();
  const address = { repoPath: "/shop", chatId: "c1" };
  const jobs: Job[] = ["build", "test", "logs"].map((key) => ({ key, status: "running", startedAt: 1 }));
  const reports: string[] = [];
  const work = new WorkRecord(clock, () => {});
  const watch = createJobWatch({
    clock,
    work,
    reportError: assert.fail,
    jobsOf: () => ({ listUnreported: () => jobs }) as unknown as ChatJobs,
    isBusy: () => false,
    onSettled: async (_, settled) => void reports.push(settled.map(({ key }) => key).join()),
    onChange() {},
  });
  const run = { ...newErrand(), isAwaited: true };
  for (const job of jobs) watch.noteStart(address, job, [job.key === "logs" ? run : newErrand()]);
  watch.watch(address);
  for (const job of jobs) job.status = "succeeded";
  await clock.turn(5000);
  assert.deepEqual(reports, ["build,test"]);
  await clock.turn(5000);
  assert.deepEqual(reports, ["build,test", "logs"]);
  await work.finished(run);
  assert.deepEqual(work.all, []);
});
