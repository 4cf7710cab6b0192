import assert from "node:assert/strict";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { newScratch, sweepScratch } from "./scratch.ts";

test("what a crash has left goes after a day, since an install may outlast the app", async (t) => {
  const top = join(scratchFolder(t), "scratch");
  await sweepScratch(top, Date.now());
  const folder = newScratch(top, "install");
  writeFileSync(join(folder, "install.sh"), "");
  for (const [hours, isThere] of [
    [23, true],
    [25, false],
  ] as const) {
    await sweepScratch(top, Date.now() + hours * 3_600_000);
    assert.equal(existsSync(folder), isThere);
  }
});
