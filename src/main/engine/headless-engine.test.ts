/** The engine with real processes, and the stand-in for Claude. */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import type { AgentScript } from "../../../stand-ins/agent-cli/script.ts";
import { makeLaunchersOf } from "../../../stand-ins/launchers.ts";
import { openStage } from "../../../stand-ins/stage.ts";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { AGENT_CLIS, CLI_FACTS } from "../../common/rules/clis/agent-clis.ts";
import { createAgentModels } from "../clis/catalog/index.ts";
import { createAgentShell } from "../clis/launch/index.ts";
import type { AgentEvent } from "./agent-events.ts";
import type { HeadlessAgent } from "./agent-headless.ts";
import type { AgentOptions } from "./agent-options.ts";
import { CHAT, listenTo } from "./engine.fixture.ts";
import { createHeadlessEngine } from "./headless-engine.ts";

const ASKING = { ...CHAT, fullPermissions: false, approval: "ask" } as const;

/** The clock stands still unless `hurry` turns it, so no limit strikes on a busy computer. */
function openEngine(t: TestContext, script?: AgentScript, installed?: string[]) {
  const stage = openStage(installed);
  const clock = turnedClock();
  const shell = createAgentShell({ env: { ...process.env, ...stage.env } });
  const engine = createHeadlessEngine({
    shell,
    clock,
    models: createAgentModels(),
    dataDir: scratchFolder(t),
    reportError: (_, error) => assert.ifError(error),
  });
  async function hurry<Value>(work: Promise<Value>): Promise<Value> {
    const turning = setInterval(() => void clock.turn(500), 20);
    return work.finally(() => clearInterval(turning));
  }
  t.after(async () => {
    await hurry(engine.closeAll());
    stage.close();
  });
  const cwd = scratchFolder(t);
  if (script) stage.play({ claude: script });

  function newAgent(options: AgentOptions) {
    const agent = engine.createAgent({ choiceId: "claude:opus", cwd, ...options });
    const heard = listenTo(agent);
    return { agent, ...heard, texts: () => heard.all("text").map(({ text }) => text) };
  }
  return { stage, shell, cwd, newAgent, hurry };
}

function next(agent: HeadlessAgent, kind: AgentEvent["kind"]): Promise<void> {
  return new Promise((resolve) => agent.on("event", (event) => event.kind === kind && resolve()));
}

function answerAll(agent: HeadlessAgent, ...decisions: string[]): void {
  agent.on("event", (event) => {
    if (event.kind === "approval")
      agent.answerApproval(event.approval.requestId, decisions.shift() ?? "deny");
  });
}

test("a chat goes on in one process, with a model switch, and a pass in between takes none of its turns", async (t) => {
  const { stage, newAgent } = openEngine(t, {
    turns: [[{ think: "Hm" }, { say: "Grüße, world 🌍" }], [{ say: "Two" }]],
  });
  const first = newAgent(CHAT);
  const { sessionId } = await first.agent.send("One");
  const typed = first.all("delta").filter(({ channel }) => channel === "text");
  assert.deepEqual(
    typed.map(({ text }) => text),
    ["Grüße,", " world", " 🌍"],
  );

  const naming = newAgent({ lean: true, fullPermissions: false });
  await naming.agent.send("Name this coding session.\n\n## You\n\nPlease fix the login page now");
  assert.deepEqual(naming.texts(), ["fix-login-page"]);

  const second = newAgent({ ...CHAT, sessionId, choiceId: "claude:sonnet" });
  assert.equal((await second.agent.send("Again")).ok, true);
  assert.deepEqual([second.texts(), second.all("model-fallback")], [["Two"], []]);
  assert.equal(stage.calls("claude").filter((call) => call.arguments.includes("--input-format")).length, 1);
});

test("below full access nothing is written without the user's yes, and a yes for the chat lasts", async (t) => {
  const edits = ["1", "2"].map((digit) => ({ edit: "a.txt", old: "0", new: digit }));
  const { cwd, newAgent } = openEngine(t, { turns: [[{ write: "a.txt", content: "lost" }, ...edits]] });
  writeFileSync(join(cwd, "a.txt"), "0 0");
  const { agent, all } = newAgent(ASKING);
  answerAll(agent, "deny", "session");
  await agent.send("Go");
  assert.deepEqual(
    all("approval").map(({ approval }) => approval.title),
    ["Replace a file", "Edit a file"],
  );
  assert.equal(readFileSync(join(cwd, "a.txt"), "utf8"), "1 2");
  assert.deepEqual(all("tool-edit")[0]?.edit.files[0]?.hunks[0]?.lines, ["-0", "+1"]);
});

test("a message joins the running turn", async (t) => {
  const turns = [[{ until: "go" }, { say: "Done" }]];
  const { stage, newAgent } = openEngine(t, { turns, replies: { Also: [{ say: "That too" }] } });
  const { agent, all, texts } = newAgent(CHAT);
  const sent = agent.send("One");
  await next(agent, "session");
  await agent.join({ id: "j1", text: "Also" });
  stage.release("go");
  assert.equal((await sent).ok, true);
  assert.deepEqual([texts(), all("joined").length], [["Done", "That too"], 1]);
});

test("Stop leaves the process for the next turn, with nothing left in it to answer", async (t) => {
  const { stage, newAgent } = openEngine(t, { turns: [[{ hang: true }]] });
  const { agent, all, texts } = newAgent(CHAT);
  const sent = agent.send("One");
  await next(agent, "session");
  await agent.join({ id: "regretted", text: "No" });
  assert.deepEqual(await agent.unjoin("regretted"), { ok: true });
  await agent.join({ id: "unread", text: "Also" });
  agent.stop();
  assert.equal((await sent).outcome, "stopped");

  assert.equal((await agent.send("Two")).ok, true);
  assert.deepEqual([texts(), all("join-returned").map(({ id }) => id)], [["You said: Two"], ["unread"]]);
  assert.equal(stage.calls("claude").length, 1);
});

test("a turn lasts until its background agent has reported", async (t) => {
  const helper = {
    helper: "reviewer",
    steps: [{ until: "go" }, { run: "ls" }],
    answer: "Fine",
    background: true,
  };
  for (const options of [CHAT, {}]) {
    const { stage, newAgent } = openEngine(t, { turns: [[helper, { say: "Started" }]] });
    const { agent, texts, all } = newAgent(options);
    void next(agent, "usage").then(() => stage.release("go"));
    assert.equal((await agent.send("Review")).ok, true);
    assert.deepEqual(texts(), ["Started", "reviewer reports: Fine"]);
    assert.equal(all("agent-delta")[0]?.detail, "ls");
  }
});

test("a process that ignores Stop, or whose child holds its pipes, does not hold the turn", async (t) => {
  const crash = [{ print: '{"half": ' }, { exit: 1, stderr: "It broke", leavePipesOpen: true }];
  const { newAgent, hurry } = openEngine(t, { replies: { deaf: [{ hang: "deaf" }], crash } });
  for (const options of [CHAT, { timeoutMs: 0 }]) {
    const { agent } = newAgent(options);
    const sent = agent.send("deaf");
    await next(agent, "session");
    agent.stop();
    assert.equal((await hurry(sent)).outcome, "stopped");
    assert.equal((await hurry(newAgent(options).agent.send("crash"))).error, "It broke");
  }
});

test("a message of megabytes arrives whole", async (t) => {
  const { stage, newAgent } = openEngine(t, {});
  const message = `${"'é".repeat(1_000_000)}\u2028\nThe end`;
  for (const options of [CHAT, {}]) {
    const { agent, texts } = newAgent(options);
    await agent.send(message);
    assert.deepEqual(texts(), ["You said: The end"]);
    assert.ok(stage.calls("claude").at(-1)!.input[0]!.includes("'é".repeat(1_000_000)));
  }
});

test("a session is resumed by a new process, under its own login only", async (t) => {
  const { newAgent } = openEngine(t, {});
  const { sessionId } = await newAgent({}).agent.send("One");
  const resumed = await newAgent({ ...CHAT, sessionId }).agent.send("Two");
  assert.deepEqual([resumed.ok, resumed.sessionId], [true, sessionId]);
  const stranger = newAgent({ ...CHAT, sessionId, env: { CLAUDE_CONFIG_DIR: scratchFolder(t) } });
  assert.deepEqual([(await stranger.agent.send("Three")).outcome, stranger.errors()], ["session-lost", []]);
});

test("every word of the fullest command lines is one that the CLI takes", async (t) => {
  const { newAgent, cwd } = openEngine(t, { turns: [[{ fail: "No luck" }]] });
  const env = { TAMSEL_BROWSER_SOCK: "s", TAMSEL_BROWSER_CHAT: "c", TAMSEL_BROWSER_MCP: "m" };
  const all = { env, effort: "high", fast: true, fallbackModel: "sonnet", extraDirs: [cwd, "/"] };
  const failing = newAgent({ ...all, ...ASKING, approval: "auto", mode: "build" });
  await failing.agent.send("Go");
  assert.deepEqual(failing.errors(), ["No luck"]);
  const pass = newAgent({ ...all, lean: true, readOnly: true, noTools: true });
  assert.equal((await pass.agent.send("Go")).ok, true);
});

test("a chat whose folder is gone is told so", async (t) => {
  const { newAgent } = openEngine(t);
  for (const options of [CHAT, {}]) {
    const { error = "" } = await newAgent({ ...options, cwd: "/no/such/folder" }).agent.send("Hello");
    assert.match(error, /^This chat's folder no longer exists: \/no\/such\/folder\. Restore/);
  }
});

test("without a script the stand-in says what it is, and looks at the folder only with leave", async (t) => {
  const { cwd, newAgent } = openEngine(t);
  writeFileSync(join(cwd, "notes.md"), "");
  const { agent, texts } = newAgent(ASKING);
  answerAll(agent, "deny", "allow");
  await agent.send("Hello");
  assert.match(texts().join(), /only a stand-in.*Install \*\*Claude Code/s);
  assert.doesNotMatch(texts().join(), /notes\.md/);
  await agent.send("Please do");
  assert.match(texts().join(), /\| `notes\.md` \| File \|/);
});

test("a message waits for the update that has taken its program away, unless it is stopped or no longer wanted then", async (t) => {
  const { stage, shell, newAgent } = openEngine(t, undefined, []);
  const program = join(shell.home, ".local/bin/claude");
  mkdirSync(dirname(program), { recursive: true });
  symlinkSync(join(makeLaunchersOf(["claude"]), "claude"), program);
  const ready = Promise.withResolvers<void>();
  const updating = shell.whileUpdating("claude", async () => {
    assert.equal((await newAgent({}).agent.send("While it looks for a new version")).ok, true);
    renameSync(program, `${program}-old`);
    await ready.promise;
    renameSync(`${program}-old`, program);
  });
  await until(() => !existsSync(program));

  const [waits, stopped, unwanted] = [newAgent({}), newAgent({}), newAgent({})];
  const answers = [waits, stopped].map(({ agent }) => agent.send("Hello"));
  let why = "";
  answers.push(unwanted.agent.send("Hello", { objection: async () => why }));
  await until(() => waits.all("opening").length && stopped.all("opening").length);
  stopped.agent.stop();
  assert.equal((await answers[1])?.outcome, "stopped");
  assert.equal(stage.calls("claude").length, 1);
  why = "It was removed.";
  ready.resolve();
  await updating;
  assert.equal((await answers[0])?.ok, true);
  assert.deepEqual([(await answers[2])?.error, stage.calls("claude").length], [why, 2]);
  assert.deepEqual(
    waits.all("opening").map(({ program, isUpdating }) => [program, isUpdating]),
    [
      ["Claude Code", true],
      ["", undefined],
    ],
  );
});

test("a CLI that this computer doesn't have is named, whatever the agent may do", async (t) => {
  const { newAgent } = openEngine(t, undefined, []);
  for (const cli of AGENT_CLIS) {
    const error = `${CLI_FACTS[cli].label} was not found. Install it in Settings, Agents, or choose another agent.`;
    for (const level of [CHAT, ASKING, { ...CHAT, mode: "planner" }, { lean: true }]) {
      const { agent, all } = newAgent({ ...level, choiceId: `${cli}:maker/model` });
      assert.equal((await agent.send("Hello")).error, error);
      assert.ok(all("error").length <= 1, "said once");
    }
  }
});

test("a Claude that ends before it has read anything is quoted", async (t) => {
  const { shell, newAgent } = openEngine(t, undefined, []);
  const program = join(shell.home, ".local/bin/claude");
  const lastWords = "env: node: No such file or directory";
  mkdirSync(dirname(program), { recursive: true });
  writeFileSync(program, `#!/bin/sh\necho '${lastWords}' >&2; exit 127`, { mode: 0o755 });
  for (const level of [CHAT, ASKING])
    assert.equal((await newAgent(level).agent.send("Hello")).error, lastWords);
});
