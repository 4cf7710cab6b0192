import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { isRunning } from "../../../test/processes.ts";
import { until } from "../../../test/until.ts";
import type { AgentStatus, ModelCatalog } from "../../common/contract/records/clis.ts";
import { hostIn } from "../base/host.fixture.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { createAgentModels } from "./catalog/index.ts";
import { takeUpdateLock } from "./install/update-lock.ts";
import { scratchComputer } from "./launch/computer.fixture.ts";
import { ProfileStore } from "./logins/index.ts";
import { createUpkeep } from "./upkeep.ts";

const HOUR = 3_600_000;
const OPUS = "claude-opus-5-5[1m]";

function setUp(t: TestContext) {
  const closers: (() => unknown)[] = [];
  t.after(() => Promise.all(closers.map((close) => close())));
  const computer = scratchComputer(t);
  const logFile = join(computer.home, "logs", "agent-update.log");
  const world = { isTurnRunning: () => false, adminList: null as unknown };
  const logged = (event: string): Record<string, unknown>[] =>
    (existsSync(logFile) ? readFileSync(logFile, "utf8").trim().split("\n") : [])
      .map((line) => JSON.parse(line))
      .filter((entry) => entry.event === event);

  async function startApp(env: Record<string, string> = {}) {
    const clock = turnedClock();
    const plain = hostIn(computer.home, { clock, env, logDir: dirname(logFile) });
    const checked: unknown[] = [];
    const push = ({ name }: { name: string }, payload: unknown) =>
      void (name.endsWith("Checked") && checked.push(payload));
    const host = { ...plain, pages: { ...plain.pages, push } };
    const shell = computer.openBlinkeredShell(env);
    const models = createAgentModels({ clock });
    const profiles = new ProfileStore({ dir: "", shell, clock, report: assert.fail });
    const upkeep = createUpkeep(host, {
      shell,
      profiles,
      models,
      isAnyTurnRunning: () => world.isTurnRunning(),
      fetchModelList: async () => world.adminList,
    });
    const { request } = callsFrom("dashboard", upkeep.operations);
    closers.push(upkeep.close);
    upkeep.loadSaved();
    upkeep.start();
    await clock.turn(2_000);
    const offered = (cli: string) =>
      models
        .listChoices()
        .filter((choice) => choice.cli === cli)
        .map(({ label }) => label);
    return {
      clock,
      host,
      shell,
      request,
      offered,
      close: upkeep.close,
      checks: (count: number) => until(() => checked.length >= count, `${count} checks`),
    };
  }

  /** Its version is in a file, which its update command rewrites. */
  function updatable(command: string, update = `echo 2.0.0 > ~/${command}.version`) {
    computer.write(`${command}.version`, "1.0.0");
    computer.script(
      `.local/bin/${command}`,
      `case $1 in --version) cat ~/${command}.version;; update|upgrade) ${update};; esac`,
    );
  }

  /** A probe of a model prints the file of that name in `answers`. */
  function claude(version: string, answers: Record<string, object | string>, reported: object[] = []) {
    rmSync(join(computer.home, "answers"), { recursive: true, force: true });
    for (const [model, answer] of Object.entries(answers))
      computer.write(
        `answers/${model}`,
        typeof answer === "string" ? answer : `A banner\n${JSON.stringify(answer)}`,
      );
    const list = JSON.stringify({ type: "control_response", response: { response: { models: reported } } });
    computer.script(
      ".local/bin/claude",
      `case $1 in --version) echo ${version};; -p) echo '${list}';; --safe-mode) cat ~/answers/"\${10}";; esac`,
    );
  }
  return { ...computer, world, logged, startApp, updatable, claude };
}

const ran = (model: string, contextWindow = 1_000_000) => ({
  result: "OK",
  modelUsage: { [model]: { contextWindow } },
});

test("installed CLIs are updated a minute after the start, and none while a turn runs", async (t) => {
  const { startApp, updatable, logged, world, home } = setUp(t);
  updatable("codex", "echo 2.0.0 > ~/codex.version; touch ~/turn");
  updatable("kimi", "rm ~/kimi.version");
  updatable("muse");
  world.isTurnRunning = () => existsSync(join(home, "turn"));
  const { clock } = await startApp();
  const results = () => logged("result").map(({ cli, ok, after, error }) => [cli, ok, after, error]);

  await clock.turn(60_000);
  await until(() => results().length > 0);
  await until(async () => {
    const unlock = await takeUpdateLock(home);
    unlock?.();
    return unlock;
  });
  assert.deepEqual(results(), [["codex", true, "2.0.0", ""]], "a turn began during the first update");
  await clock.turn(6 * HOUR);
  assert.equal(logged("start").length, 1);

  world.isTurnRunning = () => false;
  await clock.turn(6 * HOUR);
  await until(() => results().length === 3);
  assert.deepEqual(results()[2], ["kimi", false, "", "kimi stopped running after its update"]);
});

test("Claude stays as it is for a user who has turned its own updates off", async (t) => {
  const { startApp, updatable, logged, write } = setUp(t);
  updatable("claude");
  updatable("kimi");
  const updated = async () => {
    const before = logged("result").length;
    const { clock, close } = await startApp();
    await clock.turn(60_000);
    const results = () => logged("result").slice(before);
    await until(() => results().some(({ cli }) => cli === "kimi"));
    await close();
    return results().map(({ cli }) => cli);
  };
  assert.deepEqual(await updated(), ["claude", "kimi"]);
  write(".claude/settings.json", '{"env":{"DISABLE_AUTOUPDATER":"1"}}');
  assert.deepEqual(await updated(), ["kimi"]);
});

test("a slow update goes on, one that hangs is ended with all it started, the next CLI has its turn, and the lock is free", async (t) => {
  const { startApp, updatable, logged, home } = setUp(t);
  updatable(
    "codex",
    "touch ~/.local/bin/codex; trap '' TERM; sleep 600 & echo $! > ~/new; mv ~/new ~/pid; wait",
  );
  updatable("kimi");
  const { clock, shell } = await startApp();
  await clock.turn(60_000);
  await until(() => existsSync(join(home, "pid")));
  assert.equal(await takeUpdateLock(home), null);
  assert.ok(shell.updateOf("codex"), "a message waits, since the program is no longer the one from before");

  await clock.turn(5 * HOUR);
  assert.ok(shell.updateOf("codex"), "it may still write");
  await clock.turn(HOUR);
  (await until(() => takeUpdateLock(home)))();
  assert.equal(shell.updateOf("codex"), undefined);
  assert.deepEqual(
    logged("result").map(({ cli, error }) => [cli, error]),
    [
      ["codex", "Stopped after 6 hours with no result."],
      ["kimi", ""],
    ],
  );
  await until(() => !isRunning(Number(readFileSync(join(home, "pid"), "utf8"))));
});

test("an update steps aside for an install, and a copy that is only tried out does nothing unasked", async (t) => {
  const { startApp, claude, logged, home } = setUp(t);
  const unlock = (await takeUpdateLock(home))!;
  const first = await startApp();
  await first.clock.turn(60_000);
  await until(() => logged("skipped").length === 1);
  unlock();
  await first.close();

  claude("2.1.0", { [OPUS]: ran(OPUS) });
  const { clock, request, checks } = await startApp({ TAMSEL_AGENT_AUTOUPDATE: "off" });
  await clock.turn(7 * HOUR);
  await request("zpAgent.listModels");
  const { agents } = (await request("zpAgent.authStatus", {})) as { agents: AgentStatus[] };
  assert.deepEqual(agents[0]?.modelChecks, [], "none is said to be checked now");
  await request("zpAgent.authStatus", { fresh: true });
  await checks(1);
  assert.deepEqual(
    [logged("off").length, logged("start"), logged("check").map(({ trigger }) => trigger)],
    [1, [], ["refresh"]],
  );
});

test("an npm install that no longer runs is put back in its own prefix, after npm's leftovers are cleared", async (t) => {
  const { startApp, write, script, link, logged, home } = setUp(t);
  const modules = ".npm-global/lib/node_modules/@openai";
  write(`${modules}/codex/package.json`, '{"name":"@openai/codex","version":"1.5.0"}');
  link(".npm-global/bin/codex", script(`${modules}/codex/bin/codex`, "cat ~/version"));
  for (const name of [".codex-Ab12Cd34", ".codex-Ab12Cd3"]) write(`${modules}/${name}/file`, "");
  script(".npm-global/bin/npm", 'echo "$*" > ~/npm-words; echo 1.5.0 > ~/version');

  await (await startApp()).clock.turn(60_000);
  const result = await until(() => logged("result")[0]);
  assert.deepEqual(
    [result?.before, readdirSync(join(home, modules)).sort()],
    ["1.5.0", [".codex-Ab12Cd3", "codex"]],
  );
  assert.equal(
    readFileSync(join(home, "npm-words"), "utf8").trim(),
    `install -g --prefix ${join(home, ".npm-global")} @openai/codex@1.5.0 --include=optional --ignore-scripts=false`,
  );
});

test("a Claude model is offered once it has run, is asked about until then, and is not paid for twice", async (t) => {
  const { startApp, claude, logged } = setUp(t);
  claude("2.1.0", { [OPUS]: { is_error: true, result: "Overloaded", modelUsage: {}, subtype: "unknown" } });
  const app = await startApp();
  app.host.settings.writeSettings({ autoUpdateAgents: false });
  await app.checks(1);
  assert.equal(app.offered("claude")[0], "Fable 5.1");
  await app.clock.turn(60_000);
  await app.checks(2);
  claude("2.1.0", { [OPUS]: ran("claude-opus-5-5-20260901") });
  await app.clock.turn(5 * 60_000);
  await app.checks(3);
  assert.deepEqual(
    [app.offered("claude")[0], logged("retry-scheduled").map(({ inMs }) => inMs)],
    ["Opus 5.5 (1M)", [60_000, 300_000]],
  );
  await app.close();

  const again = await startApp();
  assert.equal(again.offered("claude")[0], "Opus 5.5 (1M)");
  await again.checks(1);
  assert.deepEqual(
    logged("probe").map(({ accepted }) => accepted),
    [null, null, true],
  );
});

for (const [what, odd] of Object.entries({
  "answers something else": { ...ran(OPUS), result: "OK." },
  "breaks off after it ran": { ...ran(OPUS), result: "Reached the budget", is_error: true },
}))
  test(`a Claude model that ${what} is paid for once a day, and when the user asks`, async (t) => {
    const { startApp, claude, logged } = setUp(t);
    claude("2.1.0", { [OPUS]: odd });
    const app = await startApp();
    await app.checks(1);
    for (let minute = 0; minute < 14; minute++) {
      await app.clock.turn(60_000);
      await app.request("zpAgent.listModels");
    }
    await app.close();
    const again = await startApp();
    await again.checks(1);
    assert.equal(logged("probe").length, 1);
    await again.request("zpAgent.authStatus", { fresh: true });
    await again.checks(2);
    assert.equal(logged("probe").length, 2);

    claude("2.1.0", { [OPUS]: ran(OPUS) });
    again.host.settings.writeSettings({ autoUpdateAgents: false });
    await again.clock.turn(24 * HOUR);
    await again.request("zpAgent.listModels");
    await again.checks(3);
    assert.equal(again.offered("claude")[0], "Opus 5.5 (1M)");
  });

test("a long form that runs at a short window gives way to its plain model, and a new Claude is asked again", async (t) => {
  const { startApp, claude, logged } = setUp(t);
  claude("2.1.0", { [OPUS]: ran(OPUS, 200_000), "claude-opus-5-5": ran("claude-opus-5-5") });
  const app = await startApp();
  await app.checks(1);
  assert.deepEqual(
    [app.offered("claude")[0], logged("probe")[0]?.reason],
    ["Opus 5.5", "ran at a 200000 window, not 1M"],
  );
  await app.close();

  claude("2.2.0", { [OPUS]: ran(OPUS) });
  const again = await startApp();
  await again.checks(1);
  assert.deepEqual([again.offered("claude")[0], logged("retest")[0]?.dropped], ["Opus 5.5 (1M)", [OPUS]]);
});

test("a company's own names for Claude's models are offered beside the list, and nothing else that Claude reports", async (t) => {
  const { startApp, claude } = setUp(t);
  const [own, known] = ["Custom Opus model", "Sonnet 5.6 · Most efficient"];
  claude("2.1.0", {}, [
    { value: "opus", resolvedModel: "acme/large", displayName: "acme/large", description: own },
    { value: "sonnet", resolvedModel: "claude-sonnet-5-6", displayName: "Sonnet", description: known },
  ]);
  const app = await startApp({ TAMSEL_AGENT_AUTOUPDATE: "off" });
  const listed = app.offered("claude");
  const firstChoice = async () => {
    const { choices } = (await app.request("zpAgent.refreshModels", { cli: "claude" })) as ModelCatalog;
    return choices.find(({ cli, auto }) => cli === "claude" && !auto)?.id;
  };
  assert.equal(await firstChoice(), "claude:acme/large");
  assert.deepEqual(app.offered("claude"), ["acme/large", ...listed]);
  await app.close();
  assert.deepEqual((await startApp()).offered("claude"), ["acme/large", ...listed]);
});

test("the admin's list orders, renames and blocks; a bad one changes nothing, and the saved one serves offline", async (t) => {
  const { startApp, claude, world } = setUp(t);
  const reported = ["default", "sonnet", "blocked[1m]", "has space"].map((value) => ({
    value,
    displayName: `Own ${value}`,
  }));
  claude("2.1.0", { held: "unrecognized_model" }, reported);
  world.adminList = {
    version: 1,
    agents: {
      claude: [
        { model: "new", label: "<b>" },
        { model: "new" },
        { model: "held", checkFirst: true },
        { model: "claude-opus-5[1m]", label: "Big" },
        { model: "--flag" },
      ],
      codex: [{ model: "gpt-5.5" }, { model: "gpt-6-astra" }, { model: "gpt-5.6-sol" }],
      kimi: "no list",
    },
    auto: { claude: true, codex: "true" },
    blocked: { claude: ["blocked"], codex: ["gpt-5.6-sol", 7] },
  };
  const wanted = [["Own sonnet", "new", "Big"], ["GPT-5.5", "GPT-6-Astra"], 6];
  const shown = ({ offered }: typeof app) => [offered("claude"), offered("codex"), offered("kimi").length];
  const app = await startApp();
  app.host.settings.writeSettings({ autoUpdateAgents: false });
  await app.checks(1);
  assert.deepEqual(shown(app), wanted);
  const { agents } = (await app.request("zpAgent.authStatus", {})) as { agents: AgentStatus[] };
  assert.deepEqual(
    agents[0]?.modelChecks?.map(({ model, state }) => [model, state]),
    [["held", "hidden"]],
  );

  world.adminList = { version: "1", agents: {} };
  await app.clock.turn(HOUR);
  assert.deepEqual(shown(app), wanted);
  await app.close();
  world.adminList = null;
  assert.deepEqual(shown(await startApp()), wanted);
});
