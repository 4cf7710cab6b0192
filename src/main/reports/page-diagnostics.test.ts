import assert from "node:assert/strict";
import test from "node:test";
import { createErrorReports, reporterInLog } from "../base/error-reports.ts";
import { ailingPage, collectedReports } from "../base/errors.fixture.ts";
import { attachPageDiagnostics } from "./page-diagnostics.ts";

test("a page's death is filed, unless the quitting app has ended it", () => {
  const { errors, reports } = collectedReports();
  const { page, die } = ailingPage();
  let quitting = false;
  attachPageDiagnostics(page, errors, () => quitting);
  die("clean-exit");
  quitting = true;
  die("killed");
  die("crashed");
  assert.deepEqual(
    reports.map(({ severity, details }) => `${severity} ${details.reason}`),
    ["error clean-exit", "fatal crashed"],
  );
});

test("of another site's page neither the address nor the console is filed", () => {
  const { errors, reports } = collectedReports();
  const { page, die, say } = ailingPage({ isAppPage: false, url: "https://example.com/?token=hush" });
  attachPageDiagnostics(page, errors, () => false);
  say("error", "hush");
  die();
  assert.equal(reports.length, 1);
  assert.doesNotMatch(JSON.stringify(reports), /hush/);
});

test("the log tells where a page's script failed, but not in which words", () => {
  const lines: string[] = [];
  const { page, say } = ailingPage();
  attachPageDiagnostics(page, createErrorReports(reporterInLog((line) => lines.push(line))), () => false);
  say("warning", "only a warning");
  say("error", "could not draw: my private message");
  assert.deepEqual(lines, ["[error] renderer-console: Error at app://dashboard:3"]);
});
