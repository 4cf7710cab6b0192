import assert from "node:assert/strict";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import type { ModelCatalog } from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS } from "../../../common/rules/clis/agent-clis.ts";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { scratchComputer } from "../launch/computer.fixture.ts";
import { createAgentModels } from "./agent-models.ts";
import { createLiveLists } from "./lists/live-lists.ts";
import { registerModelOperations } from "./model-operations.ts";

const NOTHING_SAVED = { ok: false, error: "No saved model list yet" };

function setUp(t: TestContext) {
  const computer = scratchComputer(t);
  const dataDir = scratchFolder(t);
  function startApp() {
    const shell = computer.openBlinkeredShell();
    const models = createAgentModels({ clock: turnedClock(7) });
    const lists = createLiveLists({ shell, models, dataDir, log: assert.fail });
    lists.loadSaved();
    const parts = {
      shell,
      models,
      lists,
      dataDir,
      onListed() {},
      onClaudeRefreshed() {},
    };
    const { request } = callsFrom("dashboard", (registry) => registerModelOperations(registry, parts));
    return async (name: string, payload?: object) =>
      (await request(`zpAgent.${name}`, payload)) as ModelCatalog;
  }
  const install = (command: string) => computer.script(`.local/bin/${command}`, "true");
  return { ...computer, savedFile: join(dataDir, "agent-installed-clis.json"), startApp, install };
}

const availableIn = ({ choices }: ModelCatalog) => [
  ...new Set(choices.filter((row) => row.available).map((row) => row.cli)),
];

test("the menu's rows say which CLIs are here, whatever the shell prints, and each carries its ladder", async (t) => {
  const { startApp, install, script, write } = setUp(t);
  write(".profile", 'echo Welcome; PATH="$HOME/tools:$PATH"');
  const claude = script("tools/claude", "true");
  install("cursor-agent");

  const catalog = await startApp()("listModels");
  assert.deepEqual([availableIn(catalog), catalog.installed.claude], [["claude", "cursor"], claude]);
  assert.deepEqual([catalog.choices[0]?.defaultEffort, catalog.choices[0]?.topEffort], ["high", "ultracode"]);
  assert.deepEqual(Object.keys(catalog.effortByCli), AGENT_CLIS);
  assert.deepEqual(
    Object.values(catalog.effortByCli).map(({ defaultEffort }) => defaultEffort),
    ["high", "medium", "high", "high", "high", "high", "", ""],
  );
});

test("a look for new agents starts no CLI that has listed its models", async (t) => {
  const { home, startApp, script } = setUp(t);
  const install = (command: string, lists: string) =>
    script(`.local/bin/${command}`, `echo ${command} >> ~/starts; echo "${lists}"`);
  const ask = startApp();
  const found = async (newOnly = true) => {
    writeFileSync(join(home, "starts"), "");
    const { choices } = await ask("listModels", newOnly ? { newOnly } : undefined);
    const lists = (id: string) => choices.some((choice) => choice.id === id && choice.available);
    const starts = readFileSync(join(home, "starts"), "utf8").trim().split("\n").sort();
    return [starts.join(), lists("opencode:a/one"), lists("cursor:composer")];
  };
  install("opencode", "a/one");
  assert.deepEqual(await found(), ["opencode", true, false]);
  install("cursor-agent", "Sign in first");
  assert.deepEqual(await found(), ["cursor-agent", true, false]);
  install("cursor-agent", "composer - Composer");
  assert.deepEqual(await found(), ["cursor-agent", true, true]);
  assert.deepEqual(await found(), ["", true, true]);
  assert.deepEqual(await found(false), ["cursor-agent,opencode", true, true]);
});

test("after a restart the last look answers without a shell, and a refresh of one CLI keeps all the others", async (t) => {
  const { home, startApp, install, write } = setUp(t);
  for (const command of ["claude", "grok", "kimi"]) install(command);
  assert.deepEqual(await startApp()("listSavedModels"), NOTHING_SAVED);
  await startApp()("listModels");

  write(".profile", 'touch "$HOME/shell-ran"');
  const ask = startApp();
  const saved = await ask("listSavedModels");
  assert.deepEqual(
    [availableIn(saved), saved.saved, existsSync(join(home, "shell-ran"))],
    [["claude", "grok", "kimi"], true, false],
  );

  install("codex");
  assert.equal((await ask("refreshModels", { cli: "codex" })).refreshed?.found, true);
  assert.deepEqual((await ask("refreshModels", { cli: "muse" })).refreshed, {
    cli: "muse",
    found: false,
    answered: false,
  });
  assert.deepEqual(availableIn(await startApp()("listSavedModels")), ["claude", "codex", "grok", "kimi"]);
  assert.deepEqual(await ask("refreshModels", { cli: "Codex" }), { ok: false, error: "Unknown agent" });
});

test("a look that finds nothing is answered but not kept, and a saved one that makes no sense is not used", async (t) => {
  const { startApp, install, savedFile } = setUp(t);
  const ask = startApp();
  const claude = install("claude");
  await ask("listModels");
  rmSync(claude);
  assert.deepEqual(availableIn(await ask("listModels")), []);
  assert.deepEqual(availableIn(await startApp()("listSavedModels")), ["claude"]);

  for (const text of ["{", '["/a"]', '{"claude":"/a","grok":"relative"}', '{"claude":7}']) {
    writeFileSync(savedFile, text);
    assert.deepEqual(await startApp()("listSavedModels"), NOTHING_SAVED, text);
  }
});

test("each CLI's own list takes the place of the built-in one, and one that fails costs only its own", async (t) => {
  const { startApp, install, script, write } = setUp(t);
  write(".profile", "echo 'Welcome {Jo}'");
  const levels = ["minimal", "high"].map((effort) => ({ effort }));
  const codex = [
    { slug: "gpt-5.5", display_name: "Five", supported_reasoning_levels: levels },
    { slug: "gpt-5.6-sol", visibility: "hide" },
    { slug: "gpt-5.6-luna", service_tiers: [{ id: "priority" }] },
  ];
  script(".local/bin/codex", `[ "$*" = "debug models" ] && echo '${JSON.stringify({ models: codex })}'`);
  write(".codex/config.toml", 'model = "gpt-oss:20b"\nmodel_provider = "local"\n');
  script(".local/bin/agy", "printf 'pro-low\\tPro (Low)\\npro-high\\tPro (High)\\nno slug\\tx\\n'; exit 1");
  script(
    ".local/bin/opencode",
    "printf 'opencode/free\\nzai/glm-5\\nbare\\nzai/glm-5\\n-x/y\\na/claude-5@default\\nkilo/~x/kimi\\nmine/qwen\\n'",
  );
  write(
    ".config/opencode/opencode.jsonc",
    '{ "model": "kilo/~x/kimi", "provider": { "zai": {}, "mine": { "models": { "qwen": {}, "gone": {} } } }, } // My own',
  );
  write(
    ".local/state/opencode/model.json",
    '{"recent":[{"providerID":"a","modelID":"claude-5@default"},{"providerID":"zai","modelID":"glm-5"}]}',
  );
  script(
    ".local/bin/cursor-agent",
    "printf 'Models\\n\\033[1mauto\\033[0m - Auto (current, default)\\nauto - Twice\\n'",
  );
  for (const command of ["grok", "muse", "kimi"]) install(command);
  const efforts = [{ value: "xhigh" }, { id: "low", default: true }, { value: "odd" }];
  const grok = {
    a: { info: { model: "grok-9", name: "<b>", reasoning_efforts: efforts } },
    b: { info: { hidden: true } },
  };
  write(".grok/models_cache.json", JSON.stringify({ models: grok }));
  const muse = (provider_id: string, ...rows: object[]) =>
    JSON.stringify({ provider_id, rows: rows.map((row) => ({ visibility: "visible", ...row })) });
  write(".local/share/muse/model-catalog/a.json", muse("other", { model_id: "foreign" }));
  write(".local/share/muse/model-catalog/b.json", muse("meta", { model_id: "unseen", visibility: "hidden" }));
  write(
    ".local/share/muse/model-catalog/c.json",
    muse("meta", { model_id: "muse-b-2.0" }, { model_id: "muse-a", is_default: true }),
  );
  write(
    ".kimi-code/config.toml",
    '[models."kimi-code/k3"]\nmax_context_size = 131072\n[providers.x]\nmodel = "not-one"\n',
  );

  const offered = ({ choices }: ModelCatalog) =>
    choices.filter((row) => row.available).map((row) => `${row.id} ${row.label} ${row.effortLevels}`.trim());
  const ask = startApp();
  const live = await ask("listModels");
  assert.deepEqual(offered(live), [
    "codex:gpt-oss:20b gpt-oss:20b",
    "codex:gpt-5.6-luna gpt-5.6-luna",
    "codex:gpt-5.5 Five high",
    "codex:auto Auto",
    "agy:pro-low Pro low,high,max",
    "grok:grok-9 grok-9 low,xhigh",
    "muse:muse-a Muse A",
    "muse:muse-b-2.0 Muse B 2.0",
    "muse:auto Auto",
    "kimi:k3 K3 low,high,max",
    "opencode:kilo/~x/kimi kilo / ~x Kimi",
    "opencode:a/claude-5@default a / Claude 5@default",
    "opencode:mine/qwen mine / Qwen",
    "opencode:opencode/free Free",
    "opencode:zai/glm-5 zai / GLM 5",
    "cursor:auto Auto",
  ]);
  const row = (id: string) => live.choices.find((choice) => choice.id === id)!;
  assert.deepEqual(
    [
      row("codex:gpt-5.6-luna").fast,
      row("grok:grok-9").defaultEffort,
      row("kimi:k3").alias,
      row("kimi:k3").contextWindow,
    ],
    [true, "low", "kimi-code/k3", 131072],
  );

  script(".local/bin/codex", "echo '{\"models\":'");
  const failed = await ask("refreshModels", { cli: "codex" });
  assert.deepEqual([failed.refreshed?.answered, failed.checks.codex], [false, { at: 7, ok: false }]);
  assert.deepEqual([offered(failed), failed.checks.agy?.ok], [offered(live), true]);
  const keptOnDisk = (catalog: ModelCatalog) =>
    offered(catalog).filter((row) => /^(codex|agy|opencode):/.test(row));
  assert.deepEqual(keptOnDisk(await startApp()("listSavedModels")), keptOnDisk(live));
});
