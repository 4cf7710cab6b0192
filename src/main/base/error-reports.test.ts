import assert from "node:assert/strict";
import test from "node:test";
import { createErrorReports, reporterInLog } from "./error-reports.ts";

test("the log keeps the details of the main process's faults, and the fault even when they can't be written", () => {
  const lines: string[] = [];
  const { reportError } = createErrorReports(reporterInLog((line) => lines.push(line)));
  reportError("backend-process", new Error("ENOENT"), { packaged: false }, "fatal");
  reportError("settings", new Error("full"));
  reportError("usage-sync", new Error("odd"), { size: 1n });
  assert.deepEqual(lines, [
    '[fatal] backend-process: Error ENOENT {"packaged":false}',
    "[error] settings: Error full",
    '[error] usage-sync: Error odd {"size":"[TRUNCATED]"}',
  ]);
});
