/*
 * Runs the model list operations against a scratch computer whose CLIs are tiny scripts. Each
 * startApp call registers the operations anew over one shared data folder, so a second call plays
 * the part of a restart: what it knows without looking can only come from the saved file. The
 * tests therefore let listModels or refreshModels fill that file first, and then ask a new app for
 * listSavedModels.
 */
import assert from "node:assert/strict";
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import type { ModelCatalog } from "../../contract/records/agents.ts";
import { AGENT_CLIS } from "../../rules/agents/agent-clis.ts";
import { scratchComputer } from "../launch/computer.fixture.ts";
import { createAgentModels } from "./agent-models.ts";
import { type ModelParts, registerModelOperations } from "./model-operations.ts";

/**
 * Compared whole, so a refusal that carried rows along with it would fail as well.
 */
const NOTHING_SAVED = { ok: false, error: "No saved model list yet" };

function setUp(t: TestContext) {
  const computer = scratchComputer(t);
  const dataDir = scratchFolder(t);
  function startApp(listReaders?: ModelParts["listReaders"]) {
    const parts = {
      shell: computer.openBlinkeredShell(),
      models: createAgentModels({ clock: turnedClock(7) }),
      dataDir,
      // Cursor is refused here so that a CLI can be installed and still marked as unsupported.
      canRunChats: (cli: string) => cli !== "cursor",
      listReaders,
    };
    const { request } = callsFrom("dashboard", (registry) => registerModelOperations(registry, parts));
    return async (name: string, payload?: object) =>
      (await request(`zpAgent.${name}`, payload)) as ModelCatalog;
  }
  const install = (command: string) => computer.script(`.local/bin/${command}`, "true");
  return { ...computer, savedFile: join(dataDir, "agent-installed-clis.json"), startApp, install };
}

/**
 * A CLI has several rows, and the set leaves one name for each, in the order of the rows.
 */
const availableIn = ({ choices }: ModelCatalog) => [
  ...new Set(choices.filter((row) => row.available).map((row) => row.cli)),
];

test("the menu's rows say which CLIs are here, whatever the shell prints, and each carries its ladder", async (t) => {
  const { startApp, install, script, write } = setUp(t);
  // Claude is found only through the folder that this profile adds, and the greeting must not
  // spoil the PATH that is read.
  write(".profile", 'echo Welcome; PATH="$HOME/tools:$PATH"');
  const claude = script("tools/claude", "true");
  install("cursor-agent");

  const catalog = await startApp()("listModels");
  assert.deepEqual([availableIn(catalog), catalog.installed.claude], [["claude", "cursor"], claude]);
  assert.deepEqual([catalog.choices[0]?.defaultEffort, catalog.choices[0]?.topEffort], ["high", "ultracode"]);
  assert.ok(catalog.choices.every((row) => Boolean(row.unsupported) === (row.cli === "cursor")));
  assert.deepEqual(Object.keys(catalog.effortByCli), AGENT_CLIS);
  assert.deepEqual(
    Object.values(catalog.effortByCli).map(({ defaultEffort }) => defaultEffort),
    ["high", "medium", "high", "high", "high", "high", "", ""],
  );
});

test("after a restart the last look answers without a shell, and a refresh of one CLI keeps all the others", async (t) => {
  const { home, startApp, install, write } = setUp(t);
  for (const command of ["claude", "grok", "kimi"]) install(command);
  assert.deepEqual(await startApp()("listSavedModels"), NOTHING_SAVED);
  await startApp()("listModels");

  // Written after listModels, which runs the login shell itself. From here on the file shell-ran
  // would betray any shell that listSavedModels started.
  write(".profile", 'touch "$HOME/shell-ran"');
  const ask = startApp();
  const saved = await ask("listSavedModels");
  assert.deepEqual(
    [availableIn(saved), saved.saved, existsSync(join(home, "shell-ran"))],
    [["claude", "grok", "kimi"], true, false],
  );

  install("codex");
  assert.equal((await ask("refreshModels", { cli: "codex" })).refreshed?.found, true);
  // Muse isn't installed, so its list is never asked for and both answers are false.
  assert.deepEqual((await ask("refreshModels", { cli: "muse" })).refreshed, {
    cli: "muse",
    found: false,
    answered: false,
  });
  // A new app has only the file to go by: codex has joined the three from the first look, though
  // each refresh looked for a single CLI.
  assert.deepEqual(availableIn(await startApp()("listSavedModels")), ["claude", "codex", "grok", "kimi"]);
  assert.deepEqual(await ask("refreshModels", { cli: "Codex" }), { ok: false, error: "Unknown agent" });
});

test("a look that finds nothing is answered but not kept, and a saved one that makes no sense is not used", async (t) => {
  const { startApp, install, savedFile } = setUp(t);
  const ask = startApp();
  const claude = install("claude");
  await ask("listModels");
  // Claude was the only CLI, so the next look comes up empty, while the file keeps the look before
  // it.
  rmSync(claude);
  assert.deepEqual(availableIn(await ask("listModels")), []);
  assert.deepEqual(availableIn(await startApp()("listSavedModels")), ["claude"]);

  // Broken JSON, a list, one relative path beside a good one, and a path that is a number: a
  // single bad entry discards the whole file.
  for (const text of ["{", '["/a"]', '{"claude":"/a","grok":"relative"}', '{"claude":7}']) {
    writeFileSync(savedFile, text);
    assert.deepEqual(await startApp()("listSavedModels"), NOTHING_SAVED, text);
  }
});

test("a CLI's own list takes the place of the built-in one, and one that fails costs only its own", async (t) => {
  const { startApp, install } = setUp(t);
  for (const command of ["grok", "muse"]) install(command);
  const ask = startApp({
    grok: async () => [{ model: "grok-9" }],
    muse: () => Promise.reject(new Error("no")),
  });
  const { choices, checks } = await ask("listModels");
  // Grok's one row replaces its built-in ones. Muse's reader rejects, which counts as an empty
  // list, so its three built-in rows stay; their ids don't matter here and are reduced to true.
  assert.deepEqual(
    choices.filter((row) => row.available).map((row) => row.cli === "muse" || row.id),
    ["grok:grok-9", true, true, true],
  );
  assert.deepEqual(checks, { grok: { at: 7, ok: true }, muse: { at: 7, ok: false } });
  assert.equal((await ask("refreshModels", { cli: "grok" })).refreshed?.answered, true);
});
