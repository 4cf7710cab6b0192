import assert from "node:assert/strict";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { openCloud } from "../../cloud/cloud.fixture.ts";
import { uploadErrorReport } from "./upload-report.ts";

test("a report and its dump arrive for whoever is signed in, and a dump that has gone costs only itself", async (t) => {
  const { cloud, service, signIn } = await openCloud(t);
  const dump = join(scratchFolder(t), "a.dmp");
  writeFileSync(dump, "memory");
  const report = (digit: number) => ({
    reportId: `0b0e7f0c-0000-4000-8000-00000000000${digit}`,
    fingerprint: "f",
    occurrenceCount: 1,
    source: "test",
    context: { appVersion: "1.0.0" },
  });
  const send = (digit: number, path: string | null, signal = new AbortController().signal) =>
    uploadErrorReport(cloud, report(digit), path, signal);

  await assert.rejects(send(0, null), /not signed in/);
  await signIn();
  await send(1, dump);
  await send(2, "/no/such.dmp");
  await assert.rejects(send(3, dump, AbortSignal.abort()), { name: "AbortError" });
  const completed = (digit: number) => service.calls(`/me/errors/${report(digit).reportId}/complete`);
  assert.deepEqual(
    [1, 2, 3].map((digit) => completed(digit).map(({ body }) => body.minidumpBytes)),
    [[6], [0], []],
  );
  assert.ok(existsSync(dump));
});
