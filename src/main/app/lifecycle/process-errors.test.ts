import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import test from "node:test";
import { createErrorReports } from "../../base/error-reports.ts";
import { collectedReports } from "../../base/errors.fixture.ts";
import { reportUncaughtErrors } from "./process-errors.ts";

test("uncaught faults are filed whatever was thrown, and a reporter that fails itself harms nobody", (t) => {
  t.mock.method(console, "error", () => {});
  const { errors, reports } = collectedReports();
  const process = new EventEmitter();
  reportUncaughtErrors(process, errors);
  process.emit("uncaughtException", new TypeError("broken"));
  process.emit("unhandledRejection", "a bare text");
  assert.deepEqual(
    reports.map(({ severity, name, message }) => `${severity} ${name} ${message}`),
    ["fatal TypeError broken", "error Error a bare text"],
  );

  createErrorReports({ capture: () => assert.fail("the disk is full") }).reportError("anywhere", null);
});
