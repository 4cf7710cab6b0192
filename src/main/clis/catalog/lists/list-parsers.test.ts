import assert from "node:assert/strict";
import { test } from "node:test";
import { createAgentModels } from "../agent-models.ts";
import { parseCodexCatalog, parseOpencodeCatalog } from "./list-parsers.ts";

test("whoever runs Codex on a provider of their own begins with their own model, also for the app's short runs", () => {
  const listed = JSON.stringify({ models: [{ slug: "gpt-6-astra" }, { slug: "gpt-5.5" }] });
  const usual = ["codex:gpt-6-astra", "codex:gpt-5.6-luna"];
  for (const [settings, expected] of [
    [{ model: "qwen/coder:30b", model_provider: "local" }, ["codex:qwen/coder:30b", "codex:qwen/coder:30b"]],
    [{ model: "gpt-5.5", model_provider: "azure" }, ["codex:gpt-5.5", "codex:gpt-5.5"]],
    [{ model: "gpt-5.5" }, usual],
    [{ model: "gone", model_provider: "openai" }, usual],
    [{ model_provider: "local" }, usual],
  ] as const) {
    const models = createAgentModels();
    models.useList("codex", parseCodexCatalog(listed, settings));
    const id = models.listChoices().find(({ cli }) => cli === "codex")!.id;
    assert.deepEqual([id, models.cheapChoiceFor(id)], expected, JSON.stringify(settings));
  }
});

test("a maker with hundreds of models leaves every other one its place in OpenCode's list", () => {
  const modelsOf = (maker: string, count: number) =>
    Array.from({ length: count }, (_, at) => `${maker}/${at}`);
  const listed = [...modelsOf("abacus", 260), ...modelsOf("harbor", 2), ...modelsOf("northwind", 120)];
  assert.deepEqual(
    parseOpencodeCatalog(listed.join("\n")).map(({ model }) => model),
    [...modelsOf("abacus", 99), ...modelsOf("harbor", 2), ...modelsOf("northwind", 99)],
  );
});
