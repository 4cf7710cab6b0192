import assert from "node:assert/strict";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { scratchFolder } from "../../../../test/folders.ts";
import { systemClock } from "../../base/clock.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import type { Job } from "../records/job-record.ts";
import { createJobProgress } from "./job-progress.ts";
import { cleanSummary, outputLines, readsAsProgress, summaryInput } from "./progress-lines.ts";

function watched(t: TestContext, keys = ["a"]) {
  const root = scratchFolder(t);
  let now = 1e9;
  const jobs = keys.map((key): Job => ({ key, status: "running", startedAt: now, command: "sync" }));
  const asked: { prompt: string; answer(text: string): Promise<void> }[] = [];
  const progress = createJobProgress({ clock: { ...systemClock, now: () => now }, log() {} });
  function summarize(prompt: string) {
    const { promise, resolve } = Promise.withResolvers<string>();
    asked.push({ prompt, answer: (text) => setImmediate(resolve(text)) });
    return promise.then((text) => ({ text, error: "", tokens: { input: 10, output: 2 } }));
  }
  /** One poll, so many seconds later and after this output. */
  function poll(seconds = 0, output = "") {
    now += seconds * 1000;
    for (const job of output ? jobs : []) {
      writeWhole(join(root, job.key, "output.log"), output);
      job.lastOutputAt = now;
    }
    return progress
      .observe({ root, summarize, redact: (text) => text.replaceAll("hunter2", "***") }, jobs)
      .get("a");
  }
  return { poll, asked };
}

test("a model is asked after a minute, for new output only, and at most every three minutes", async (t) => {
  const { poll, asked } = watched(t);
  assert.partialDeepStrictEqual(poll(59, "Linking with hunter2"), { kind: "raw", text: "Linking with ***" });
  assert.equal(asked.length, 0);
  poll(1);
  assert.doesNotMatch(asked[0]!.prompt, /hunter2/);
  await asked[0]!.answer("Linking the app");
  assert.partialDeepStrictEqual(poll(400), { kind: "model", text: "Linking the app" });
  poll(1, "Fetched merchants");
  await asked[1]!.answer("4 merchants fetched");
  assert.partialDeepStrictEqual(poll(179, "More"), {
    text: "Linking the app",
    tokens: { input: 20, output: 4 },
  });
  assert.equal(asked.length, 2);
});

test("two summaries run at a time, and a newer count wins over a late one", async (t) => {
  const { poll, asked } = watched(t, ["a", "b", "c"]);
  poll(60, "Linking");
  assert.equal(asked.length, 2);
  poll(1, "350/1,200");
  await asked[0]!.answer("Linking");
  assert.partialDeepStrictEqual(poll(), { kind: "output", text: "350/1,200" });
  assert.equal(asked.length, 2);
});

test("output is read as a person would see it", () => {
  assert.deepEqual(outputLines("\x1b[32mok\x1b[0m\n10%\r64%\r\n\n"), ["ok", "64%"]);
  for (const line of ["350/1200", "part 2 of 7", "9 out of 20", "64 %"])
    assert.ok(readsAsProgress(line), line);
  for (const line of ["2026/03/15", "03/15/2026", "140%", "0/0"]) assert.ok(!readsAsProgress(line), line);
  assert.equal(
    summaryInput("user id 8841 done, record 12 of 20, no errors"),
    "user id done, record 12 of 20, no errors",
  );
  assert.equal(summaryInput("order 77 failed"), "order 77 failed");
  assert.equal(cleanSummary('\n- Progress: "Linking — nearly"\nMore'), "Linking, nearly");
});
