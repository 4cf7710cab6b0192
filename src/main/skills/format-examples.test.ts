import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { parseChartSpec } from "../../common/rules/answers/chart-spec.ts";
import { parseDiagramSpec } from "../../common/rules/diagrams/diagram-spec.ts";

for (const [word, parse] of [
  ["chart", parseChartSpec],
  ["diagram", parseDiagramSpec],
] as const) {
  test(`every ${word} that agents are shown as an example is one that gets drawn`, () => {
    const file = join(import.meta.dirname, "plugins", "tamsel-formats", "skills", `${word}s`, "SKILL.md");
    const examples = [...readFileSync(file, "utf8").matchAll(/^```(\w+)\n(.*?)^```/gms)];
    assert.ok(examples.length > 0);
    for (const [example, language, source] of examples)
      assert.ok(language === word && parse(source!), example);
  });
}
