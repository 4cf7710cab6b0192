import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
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

test("an app whose terminal was closed has nobody to tell, which is no fault", async () => {
  const script = `
    const { reportUncaughtErrors } = await import(${JSON.stringify(import.meta.resolve("./process-errors.ts"))});
    reportUncaughtErrors(process, { reportError: () => process.exit(1) });
    for (const word of ["still", "here"]) {
      console.log(word);
      console.error(word);
      await new Promise((resolve) => setTimeout(resolve, 20));
    }`;
  const app = spawn(process.execPath, ["--input-type=module", "-e", script]);
  app.stdout.destroy();
  app.stderr.destroy();
  assert.deepEqual(await once(app, "exit"), [0, null]);
});
