import assert from "node:assert/strict";
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { openDiagnosticLog } from "./diagnostic-log.ts";

test("the log keeps three files of bounded size", async (t) => {
  const scratch = scratchFolder(t);
  const folder = join(scratch, "logs");
  const clock = turnedClock();
  const log = openDiagnosticLog({ folder, clock, mostFileBytes: 1000 });
  // A file stands in place of the folder, so that none can be made.
  writeFileSync(folder, "");
  log.write("lost");
  log.write("too long", { text: "x".repeat(20_000) });
  await log.close();
  rmSync(folder);

  for (let count = 0; count < 6; count++) {
    log.write("kept", { count, text: "x".repeat(600) });
    await log.close();
  }
  const names = readdirSync(folder).sort();
  assert.deepEqual(names, ["app-diagnostics.log", "app-diagnostics.log.1", "app-diagnostics.log.2"]);
  const counts = names.map((name) => /"count":(\d)/.exec(readFileSync(join(folder, name), "utf8"))?.[1]);
  assert.deepEqual(counts, ["5", "4", "3"]);
});

test("what was lost is counted in the next line that the disk takes", async (t) => {
  const folder = join(scratchFolder(t), "logs");
  const log = openDiagnosticLog({ folder, clock: turnedClock() });
  writeFileSync(folder, "");
  log.write("lost");
  await log.close();
  rmSync(folder);
  log.write("kept");
  await log.close();
  const lines = readFileSync(join(folder, "app-diagnostics.log"), "utf8").trim().split("\n");
  assert.deepEqual(
    lines.map((line) => JSON.parse(line)).map(({ event, count }) => [event, count]),
    [
      ["kept", undefined],
      ["log-dropped", 1],
    ],
  );
});
