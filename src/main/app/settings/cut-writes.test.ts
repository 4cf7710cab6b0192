import assert from "node:assert/strict";
import { existsSync, mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { createSettings } from "./index.ts";

test("a start removes what a killed app was writing in its folders, and leaves files of the user's that are called alike", (t) => {
  const dataDir = scratchFolder(t);
  const [cut, others] = [
    ["settings.json.4711.tmp", "preview-edits/notes-md.txt.4711.tmp", "connectors/accounts.json.4711.tmp"],
    ["agent-drops/1/report.4711.tmp", "preview-edits/notes-md.txt"],
  ];
  for (const file of [...cut, ...others].map((name) => join(dataDir, name))) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, "words");
    utimesSync(file, 0, 0);
  }
  createSettings(hostIn(dataDir, { dataDir, desktop: { app: {} } })).startSteps?.afterWindow?.[
    "cut writes"
  ]?.();
  assert.deepEqual(
    [...cut, ...others].filter((name) => existsSync(join(dataDir, name))),
    others,
  );
});
