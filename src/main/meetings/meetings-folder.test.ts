import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { registerMeetingsFolder } from "./meetings-folder.ts";

const ensure = (home: string) =>
  callsFrom("dashboard", (registry) => registerMeetingsFolder(registry, home)).request(
    "zpDash.ensureMeetingsProject",
  );

test("the Meetings folder gets its README once, and a failure is answered", async (t) => {
  const home = scratchFolder(t);
  const path = join(home, "Documents", "Tamsel Meetings");
  const readme = join(path, "README.md");
  await ensure(home);
  assert.match(readFileSync(readme, "utf8"), /^# Tamsel Meetings\n\n/);

  writeFileSync(readme, "mine");
  assert.deepEqual([await ensure(home), readFileSync(readme, "utf8")], [{ ok: true, path }, "mine"]);
  assert.match(
    JSON.stringify(await ensure(readme)),
    /"ok":false,"error":"Could not create the Meetings folder: E/,
  );
});
