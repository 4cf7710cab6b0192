import assert from "node:assert/strict";
import test from "node:test";
import { AGENT_CLIS, type AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { modelFor } from "./agent-cursor-effort.ts";
import { type AgentModels, createAgentModels } from "./agent-models.ts";
import { codexFast } from "./fast-mode.ts";

const rows = (...models: string[]) => models.map((model) => ({ model }));
const choicesOf = (models: AgentModels, cli: AgentCli) =>
  models.listChoices().filter((choice) => choice.cli === cli);
const modelsOf = (models: AgentModels, cli: AgentCli) => choicesOf(models, cli).map(({ model }) => model);

test("before any CLI was asked the built-in models are offered, less those that need a check first", () => {
  const models = createAgentModels();
  assert.deepEqual(
    AGENT_CLIS.map((cli) => modelsOf(models, cli).length),
    [7, 5, 3, 1, 3, 6, 0, 1],
  );
  assert.equal(models.listChoices()[0]?.id, "claude:claude-fable-5-1");
  assert.deepEqual(models.findChoice("agy:gemini-3.8-flash-medium"), {
    id: "agy:gemini-3.8-flash-medium",
    cli: "agy",
    cliLabel: "Agy",
    model: "gemini-3.8-flash-medium",
    label: "Gemini 3.8 Flash",
    effortLevels: ["low", "medium", "high", "max"],
    defaultEffort: "high",
  });
});

test("a model that no list names is rebuilt from its id; an id that names none is not", () => {
  const { findChoice, cheapChoiceFor, claudeFallbackFor } = createAgentModels();
  assert.deepEqual(findChoice("opencode:a/b:free"), {
    id: "opencode:a/b:free",
    cli: "opencode",
    cliLabel: "OpenCode",
    model: "a/b:free",
    label: "a/b:free",
  });
  assert.deepEqual(findChoice("cursor:gone-high")?.effortLevels, ["high"]);
  for (const id of ["", "claude", ":x", "other:x", "codex:"]) assert.equal(findChoice(id), null);

  assert.deepEqual(["claude:gone", "grok:grok-4.7", "other:x"].map(cheapChoiceFor), [
    "claude:haiku",
    "grok:grok-4.7",
    "other:x",
  ]);
  assert.deepEqual(
    [
      "claude:Opus-9",
      "claude:claude-sonnet-5[1m]",
      "claude:claude-fable-5",
      "claude:acme-Opus",
      "agy:claude-opus-4-6",
    ].map(claudeFallbackFor),
    ["claude-sonnet-5[1m]", "claude-haiku-4-5", "", "sonnet", ""],
  );
});

test("the offer picks and orders a CLI's models, and an empty list replaces nothing", () => {
  const models = createAgentModels();
  models.useList("codex", rows("a", "new", "b", "blocked", "b"));
  const offer = { offered: ["b", "unlisted", "blocked", "a"], blocked: ["blocked"] };
  models.useOffer("codex", { ...offer, auto: false });
  assert.deepEqual(modelsOf(models, "codex"), ["b", "a"]);
  models.useOffer("codex", { ...offer, auto: true });
  assert.equal(models.useList("codex", []), false);
  assert.deepEqual(modelsOf(models, "codex"), ["new", "b", "a"]);

  models.useList("muse", rows("new", "muse-spark-1.2", "muse-wonder-1.0"));
  assert.deepEqual(modelsOf(models, "muse"), ["new", "muse-spark-1.2", "muse-wonder-1.0"]);
});

test("OpenCode's ids get names for people", () => {
  const models = createAgentModels();
  models.useList(
    "opencode",
    rows("opencode/deepseek-v4.1-flash", "openrouter/qwen-3-coder", "zai/glm-4-5", "my_model"),
  );
  assert.deepEqual(
    choicesOf(models, "opencode").map(({ label }) => label),
    ["DeepSeek V4.1 Flash", "openrouter / Qwen 3 Coder", "zai / GLM 4.5", "My Model"],
  );
});

test("a requested effort becomes a level that the model has", () => {
  const models = createAgentModels();
  models.useList("claude", [
    { model: "claude-fable-5", effortLevels: ["low", "medium"] },
    { model: "claude-haiku-4-5", effortLevels: [] },
  ]);
  models.useList("codex", [
    { model: "gpt-5.5", effortLevels: ["low", "high", "xhigh"], defaultEffort: "max" },
  ]);
  const cases: [choiceId: string, wanted: string, rung: string][] = [
    ["claude:any", " ", "high"],
    ["claude:any", " MAX ", "max"],
    ["claude:any", "ultra", "ultracode"],
    ["claude:any", "minimal", "low"],
    ["claude:any", "constructor", "high"],
    ["claude:claude-fable-5", "ultra", "medium"],
    ["claude:claude-fable-5", "", "medium"],
    ["claude:claude-haiku-4-5", "high", ""],
    ["claude:claude-haiku-4-5", "", ""],
    ["codex:any", "", "medium"],
    ["codex:any", "ultracode", "ultra"],
    ["codex:gpt-5.5", "ultracode", "xhigh"],
    ["codex:gpt-5.5", "", "high"],
    ["kimi:k3", "medium", "low"],
    ["kimi:k3.1-pro", "low", "max"],
    ["opencode:a/b", "high", ""],
    ["cursor:x-low", "", "low"],
    ["nothing", "max", "high"],
    ["nothing", "medium", "medium"],
  ];
  for (const [choiceId, wanted, rung] of cases)
    assert.equal(models.effortFor(choiceId, wanted), rung, `${choiceId} ${wanted}`);

  models.effortLevelsFor("kimi:k3").pop();
  assert.deepEqual(models.effortLevelsFor("kimi:k3"), ["low", "high", "max"]);
});

test("agy's slugs fold into families, and an effort runs a slug that agy really has", () => {
  const models = createAgentModels();
  const flash = "gemini-3.8-flash";
  assert.deepEqual(
    ["", "xhigh", "none"].map((effort) => models.agySlugFor(flash, effort)),
    [`${flash}-medium`, `${flash}-high`, `${flash}-medium`],
  );

  models.useList("agy", [
    ...rows(`${flash}-low`, `${flash}-high`, "plain", "pro-low", "pro-medium", "pro-high", "banned-low"),
    { model: `${flash}-medium`, label: "Flash (medium) " },
  ]);
  models.useOffer("agy", { offered: [flash], auto: true, blocked: ["banned", "pro-medium"] });
  assert.deepEqual(
    choicesOf(models, "agy").map(({ model, label, effortLevels }) => [model, label, effortLevels?.join()]),
    [
      ["plain", "plain", ""],
      ["pro-low", "pro", "low,high,max"],
      [`${flash}-medium`, "Flash", "low,medium,high,max"],
    ],
  );
  assert.deepEqual(models.effortLevelsFor("agy:pro"), ["low", "high", "max"]);
  const runs = [
    ["plain", "max"],
    ["pro-high", ""],
    ["pro-high", "medium"],
    ["pro-low", "MAX"],
  ] as const;
  assert.deepEqual(
    runs.map(([model, effort]) => models.agySlugFor(model, effort)),
    ["plain", "pro-high", "pro-low", "pro-high"],
  );
});

test("Cursor's variants share a ladder, and an effort picks its model", () => {
  const models = createAgentModels();
  models.useList("cursor", [
    { model: "sol-extra-high-fast", label: "Sol Extra High Fast" },
    ...rows("sol-medium-fast", "sol-low", "auto"),
  ]);
  const [fast, , slow, auto] = choicesOf(models, "cursor");
  assert.deepEqual([fast?.selectedLabel, fast?.defaultEffort], ["Sol Fast", "xhigh"]);
  assert.deepEqual(
    [fast, slow, auto].map((choice) => choice?.effortLevels),
    [["medium", "xhigh"], ["low"], []],
  );
  assert.deepEqual([modelFor(fast!, "medium"), modelFor(fast!)], ["sol-medium-fast", "sol-extra-high-fast"]);
  assert.throws(() => modelFor(fast!, "low"), /Cursor no longer offers that effort/);
});

test("a run is fast only when asked and offered, and Codex is always told its tier", () => {
  const models = createAgentModels();
  models.useList("codex", [
    { model: "gpt-5.5", ...codexFast({ service_tiers: [{ id: "priority", description: "1.5x" }] }) },
    { model: "gpt-6-astra", ...codexFast({ service_tiers: [{ id: "ultrafast" }] }) },
  ]);
  const cases: [choiceId: string, fast: boolean, ultrafast: boolean, words: string][] = [
    ["codex:gpt-5.5", false, false, '-c service_tier="default"'],
    ["codex:gpt-5.5", true, false, '-c service_tier="priority"'],
    ["codex:gpt-5.5", true, true, '-c service_tier="default"'],
    ["codex:gpt-6-astra", true, false, '-c service_tier="default"'],
    ["codex:gpt-6-astra", false, true, '-c service_tier="ultrafast"'],
    ["claude:claude-opus-5[1m]", true, false, '--settings {"fastMode":true}'],
    ["claude:claude-opus-5[1m]", false, true, ""],
    ["claude:claude-fable-5", true, false, ""],
  ];
  for (const [id, fast, ultrafast, words] of cases)
    assert.equal(models.fastArgs(id, fast, ultrafast).join(" "), words);
});
