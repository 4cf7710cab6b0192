import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { importLegacy } from "../store/legacy.ts";
import { listEntries } from "../store/lessons.ts";
import { memoryOf } from "../store/place.ts";
import { applyReport } from "./apply.ts";
import { writeReport } from "./report.ts";
import { review } from "./review.ts";

test("old notes are imported once, reviewed and applied, and a secret among them is blanked", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  const write = (file: string, note: object) => writeWhole(join(place.folder, file), JSON.stringify(note));
  const rules = ["Ship only on Tuesdays", "", "The key is sk-hunter2"];
  write("global.json", { rules, traps: ["Reworded since"] });
  write("branches/a/b.json", {
    facts: [{ content: "Caching failed", category: "dead_end" }],
    deadEnds: ["Nobody knows"],
  });
  const verdicts = [
    { ref: "R1", verdict: "keep", kind: "rule", text: "Release on Tuesdays only." },
    { ref: "R1", verdict: "drop" },
    { ref: "R3", verdict: "drop", reason: "secret" },
    { ref: "T1", verdict: "drop", reason: "outdated" },
    { ref: "F1", verdict: "drop", reason: "code" },
    { ref: "D1", verdict: "keep", kind: "note", text: "Of no known kind." },
  ];
  const answers = ["Sorry.", `Here: ${JSON.stringify({ verdicts })}`];
  const report = await review(place, { now: 0, runModel: async () => answers.shift() ?? "" });
  const page = readFileSync(writeReport(place, report, ["node", "review"]), "utf8");
  assert.match(
    page,
    /Dropped because: secret 1, vague 1, code 1\..*\*\*R1\*\* \(rule\) became a decision.*Not decided\n\n- \*\*D1/s,
  );

  write("global.json", { rules, traps: ["Something else by now"] });
  assert.deepEqual((await Promise.all([importLegacy(place, 0), importLegacy(place, 0)])).sort(), [0, 5]);
  assert.deepEqual(readdirSync(join(place.folder, "archive/1970-01-01/branches/a")), ["b.json"]);
  assert.deepEqual(await applyReport(place, report, 1), {
    kept: 1,
    confirmed: 0,
    blocked: 0,
    held: 0,
    dropped: 2,
    unsure: 1,
    skipped: 1,
  });
  assert.deepEqual(
    (await listEntries(place, ["active"], 9)).map(({ text }) => text),
    ["Release on Tuesdays only."],
  );
  assert.doesNotMatch(
    page + JSON.stringify(report) + readFileSync(join(place.folder, "memory.db"), "latin1"),
    /hunter2/,
  );
});
