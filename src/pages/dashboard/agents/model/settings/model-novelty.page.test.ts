import { assert, test } from "../../../../../../test/pages/harness.ts";
import { noteSeenModels } from "./model-novelty.ts";

const DAY = 24 * 60 * 60 * 1000;
const claude = (models: Record<string, string>) => ({
  tool: "Claude Code",
  models: Object.entries(models).map(([name, label]) => ({ id: `claude:${name}`, label })),
});
const FIRST = noteSeenModels(undefined, [claude({ opus: "Opus 5 (1M)" })], DAY);

test("a first list has nothing new, be it the computer's, an agent's, or the one after a damaged record", () => {
  const codex = { tool: "Codex", models: [{ id: "codex:big", label: "Big 6" }] };
  const damaged = { tools: ["Codex"], models: [] };
  const later = [noteSeenModels(FIRST.record, [codex], 2 * DAY), noteSeenModels(damaged, [codex], 2 * DAY)];
  for (const { fresh } of [FIRST, ...later]) assert.equal(fresh.size, 0);
});

test("a model that arrives later is new for fourteen days", () => {
  const list = [claude({ opus: "Opus 5 (1M)", next: "Next 6" })];
  const { record, fresh } = noteSeenModels(FIRST.record, list, 2 * DAY);
  assert.deepEqual([...fresh], ["claude:next"]);
  assert.equal(noteSeenModels(record, list, 16 * DAY - 1).fresh.size, 1);
  assert.equal(noteSeenModels(record, list, 16 * DAY).fresh.size, 0);
});

test("another id or another name doesn't make a model new; another version does", () => {
  const cases: [Record<string, string>, boolean][] = [
    [{ "opus-latest": "Opus 5" }, false],
    [{ opus: "The Opus, 5" }, false],
    [{ opus: "Opus 5.1" }, true],
  ];
  for (const [models, isNew] of cases)
    assert.equal(
      noteSeenModels(FIRST.record, [claude(models)], 2 * DAY).fresh.size > 0,
      isNew,
      JSON.stringify(models),
    );
});

test("a record from before names were kept knows a model by its dated id", () => {
  const old = { tools: ["Claude Code"], models: { "claude:claude-haiku-4-5-20251001": 0 } };
  assert.equal(noteSeenModels(old, [claude({ haiku: "Haiku 4.5" })], DAY).fresh.size, 0);
});
