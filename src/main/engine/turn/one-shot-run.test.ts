import assert from "node:assert/strict";
import { existsSync, readFileSync, statSync } from "node:fs";
import { delimiter, dirname } from "node:path";
import { test } from "node:test";
import { AGENT_CLIS, perCli } from "../../../common/rules/clis/agent-clis.ts";
import type { AgentEvent, TurnResult } from "../agent-events.ts";
import type { AgentOptions } from "../agent-options.ts";
import { CLI_ENGINES } from "../cli-engines.ts";
import { CHAT, puppetEngine, says } from "../engine.fixture.ts";

const UNFINISHED =
  "The CLI exited without a completed turn. Send another message to recover the saved session.";

/** The real table, with a reader for every CLI that takes each line as the event it is. */
const engines = perCli((cli) => ({
  ...CLI_ENGINES[cli],
  reader: () => ({ read: (record: object) => [record as AgentEvent] }),
}));

test("the prompt goes on the input, and lines are read whole however they are cut", async () => {
  const { cli, sent, all, agent } = await puppetEngine().begin({ lean: true, warm: true });
  assert.deepEqual([cli.stdin.written, cli.stdin.writable], [["Hello"], false]);
  assert.deepEqual(await agent.join({ id: "j", text: "Also" }), { ok: false, reason: "no-turn" });
  const output = ["Welcome!", JSON.stringify(says.text("Hi")), "", "42", JSON.stringify(says.result())].join(
    "\r\n",
  );
  for (const piece of output.match(/.{1,7}/gs) ?? []) cli.stdout.emit("data", piece);
  cli.close(0);
  assert.deepEqual([(await sent).ok, all("text").length, agent.sessionId], [true, 1, "s1"]);
});

test("how a run ends", async () => {
  const stoppedAgent = [says.started("reviewer"), says.ended("reviewer", "stopped")];
  const innerWork = [says.started("build", { owned_by_subagent: true }), says.ended("build", "stopped")];
  const cut = 'was stopped before it answered, so this reply is not final. Send "continue" to pick it up.';
  const cases: {
    prints: object[];
    code?: number;
    stderr?: string;
    byUser?: true;
    ends: Partial<TurnResult>;
  }[] = [
    { prints: [says.init], ends: { error: UNFINISHED, resumable: "unfinished" } },
    { prints: [], ends: { error: UNFINISHED, resumable: "" } },
    { prints: [says.result()], code: 2, ends: { error: "The agent exited with code 2.", exitCode: 2 } },
    { prints: [], code: 1, stderr: `lost ${"x".repeat(100_000)}`, ends: { error: "x".repeat(65_536) } },
    {
      prints: [],
      code: 1,
      stderr:
        "cli.js:7\n  throw error;\n  ^\n\nError [ERR_DISK]: No space left: /home\n    at main (cli.js:7:9) {\n  code: 'ERR_DISK'\n}\n\nNode.js v24.24.0\n",
      ends: { error: "Error [ERR_DISK]: No space left: /home" },
    },
    { prints: [], code: 1, stderr: "\x1b[31mNo\x1b[0m luck\n\x1b[0m", ends: { error: "No luck" } },
    {
      prints: [],
      code: 1,
      stderr: "\x1b[91mError: \x1b[0ma.json is no JSON: \n{\n  a\n}\n\nIn line 2:\n  a\n  ^\n",
      ends: { error: "Error: a.json is no JSON:  In line 2:   a   ^" },
    },
    {
      prints: [says.result({ is_error: true, errors: ["No\nluck", "No luck"] })],
      code: 1,
      stderr: "noise",
      ends: { error: "No luck", failure: "error" },
    },
    {
      prints: [...stoppedAgent, says.result()],
      ends: {
        error: `The background agent "reviewer" ${cut}`,
        resumable: "background-cut",
        agentsCut: ["reviewer"],
      },
    },
    {
      prints: [...innerWork, says.result()],
      ends: { error: `The background work "build" ${cut}`, workCut: true },
    },
    {
      prints: [says.result()],
      stderr: "Background tasks still running after 10m; terminating",
      ends: { error: `Background work ${cut}` },
    },
    {
      prints: [says.started("reviewer"), says.result()],
      ends: { ok: false, resumable: "background-unresolved" },
    },
    {
      prints: [...stoppedAgent, ...innerWork, says.result()],
      byUser: true,
      ends: { error: 'You stopped the background agent "reviewer".', resumable: "background-user-stopped" },
    },
    {
      prints: [...stoppedAgent, says.text("As you wish"), says.result()],
      byUser: true,
      ends: { ok: true, agentsStoppedByUser: ["reviewer"] },
    },
  ];
  for (const { prints, code = 0, stderr, byUser, ends } of cases) {
    const { begin, engine } = puppetEngine();
    if (byUser) engine.userStops.markUserStop("reviewer");
    const { cli, sent, errors, events } = await begin({});
    cli.print(...prints);
    cli.close(code, stderr);
    const result = await sent;
    assert.deepEqual(result, { ...result, ok: false, ...ends });
    assert.equal(errors().length, result.ok ? 0 : 1);
    assert.equal(events.at(-1)?.kind, "done");
  }
});

test("the time limit kills at once, and is half an hour unless one is named", async () => {
  for (const [timeoutMs, limit] of [
    [5000, 5000],
    [undefined, 1_800_000],
    [-1, 1_800_000],
  ] as const) {
    const { begin, clock } = puppetEngine();
    const { cli, sent, errors } = await begin({ timeoutMs });
    await clock.turn(limit - 1);
    assert.equal(cli.signals.length, 0);
    await clock.turn(1);
    cli.close(null);
    assert.deepEqual([(await sent).error, cli.signals], ["timeout", ["SIGKILL"]]);
    assert.deepEqual(errors(), ["The turn took too long and was stopped."]);
  }
});

test("Stop asks, then kills, is no error, and does not wait for pipes that a grandchild holds", async () => {
  const { begin, clock } = puppetEngine();
  const { agent, cli, outcome, errors } = await begin({});
  assert.equal(agent.stop(), true);
  cli.print(says.result({ is_error: true, result: "Interrupted" }));
  await clock.turn(2000);
  assert.deepEqual(cli.signals, ["SIGTERM", "SIGKILL"]);
  cli.exit(null);
  await clock.turn(3000);
  const result = await outcome();
  assert.deepEqual(
    [result?.outcome, result?.error, errors(), agent.stop()],
    ["stopped", undefined, [], false],
  );
});

test("what is refused starts nothing and says nothing", async () => {
  const cases: [AgentOptions, RegExp, { adopt?: true }?][] = [
    [{ choiceId: "nobody:nothing" }, /^Unknown model$/],
    [{ choiceId: "claude:--dangerously-skip-permissions" }, /^Unknown model$/],
    [{ sessionId: "--dangerously-skip-permissions" }, /saved session is damaged/],
    [{ ...CHAT, sessionId: "a b" }, /saved session is damaged/],
    [{}, /^Only a Claude or Grok chat reports/, { adopt: true }],
  ];
  for (const [options, message, how] of cases) {
    const { begin, puppets } = puppetEngine();
    const { sent, events, agent } = await begin(options, "Hello", how);
    assert.match((await sent).error ?? "", message);
    assert.deepEqual([puppets, events, agent.busy], [[], [], false]);
  }
});

test("a command line that can't be built is the turn's error, not an exception", async () => {
  const { sent } = await puppetEngine({ engines }).begin({ choiceId: "cursor:auto", effort: "high" });
  assert.match((await sent).error ?? "", /^Cursor no longer offers that effort/);
});

test("a second message is refused while the first runs, and a listener's fault harms neither", async () => {
  const { begin, faults } = puppetEngine();
  const { agent, cli, sent } = await begin({});
  agent.on("event", () => assert.fail("A listener's fault"));
  assert.equal((await agent.send("More")).error, "That agent is still answering.");
  cli.print(says.result());
  cli.close(0);
  assert.equal((await sent).ok, true);
  assert.ok(faults.length > 0);
});

test("any message reaches every CLI, and none stands on a command line, which others can read", async () => {
  const long = `Begin ${"'é".repeat(200_000)} end`;
  for (const [prompt, os] of [
    [long, "linux"],
    [long, "win32"],
    ["The key is 4711", "linux"],
  ] as const) {
    for (const id of AGENT_CLIS.filter((cli) => cli !== "cursor")) {
      const options = { choiceId: `${id}:auto-1`, env: { TAMSEL_AGY_ONESHOT: "1" } };
      const { cli, sent } = await puppetEngine({ engines, os }).begin(options, prompt);
      const line = cli.launch.args.join(" ");
      assert.ok(line.length < 24_000 && !line.includes(prompt), id);
      const file = line.match(/[^\s=]*prompt\.md/)?.[0];
      assert.ok((file ? readFileSync(file, "utf8") : cli.stdin.written.join("")).endsWith(prompt), id);
      if (file) assert.deepEqual([statSync(file).mode & 0o777, cli.stdin.written], [0o600, []]);
      cli.close(1);
      await sent;
      if (file) assert.equal(existsSync(dirname(file)), false);
    }
  }
});

test("below full access no folder of the PATH is one of the project's own by its relative name", async () => {
  const env = { PATH: ["node_modules/.bin", "/usr/bin", ".", "", "/bin"].join(delimiter) };
  for (const [fullPermissions, PATH] of [
    [true, env.PATH],
    [false, ["/usr/bin", "/bin"].join(delimiter)],
  ] as const) {
    const { cli } = await puppetEngine({ engines }).begin({ env, fullPermissions });
    assert.equal(cli.launch.env.PATH, PATH);
  }
});

test("the standing prompt goes with a session's first message, unless the command line carries it", async () => {
  const promptOf = async (options: AgentOptions) => {
    const { cli, sent } = await puppetEngine({ engines }).begin({
      mode: "build",
      env: { TAMSEL_AGY_ONESHOT: "1" },
      ...options,
    });
    const file = cli.launch.args[0]?.match(/Read (\S+)/)?.[1];
    const prompt = file ? readFileSync(file, "utf8") : cli.stdin.written.join("");
    cli.close(0);
    await sent;
    return prompt;
  };
  assert.equal(await promptOf({}), "Hello");
  assert.equal(await promptOf({ sessionId: "s1", standingSent: true }), "Hello");
  // Claude's session keeps the one that it began with, so its message brings the one of another mode.
  for (const resumed of [{ sessionId: "s1" }, { copyOf: "s1" }])
    assert.match(await promptOf(resumed), /in place of.*\n\n# Mode: Build\n.*\n\nUser request:\nHello$/s);
  assert.match(await promptOf({ choiceId: "codex:m" }), /.\n\nUser request:\nHello$/);
  assert.equal(await promptOf({ choiceId: "codex:m", standingSent: true }), "Hello");
  assert.match(await promptOf({ choiceId: "agy:m", standingSent: true }), /^[^\n]+\n\nUser request:\nHello$/);
});

test("a CLI that lingers ends its turn on its record, and the next turn waits for it, but not for ever", async () => {
  for (const wait of ["closes", "hangs", "is stopped"]) {
    const { begin, puppets, clock } = puppetEngine({ engines });
    const first = await begin({ choiceId: "codex:m" });
    first.cli.print({ kind: "session", sessionId: "t1" }, { kind: "done" });
    assert.equal((await first.outcome())?.ok, true);

    const { agent, outcome, events } = await begin({ choiceId: "codex:m", sessionId: "t1" });
    await clock.turn(9999);
    assert.equal(puppets.length, 1);
    if (wait === "closes") first.cli.close(0);
    if (wait === "is stopped") agent.stop();
    await clock.turn(wait === "closes" ? 0 : 1);
    assert.equal(puppets.length, wait === "is stopped" ? 1 : 2);
    if (wait === "is stopped")
      assert.deepEqual([(await outcome())?.outcome, events], ["stopped", [{ kind: "done" }]]);
  }
});

test("a CLI without a closing record ends well by exiting after an answer", async () => {
  for (const answered of [true, false]) {
    const { cli, sent } = await puppetEngine({ engines }).begin({ choiceId: "opencode:a/b" });
    if (answered) cli.print({ kind: "text", text: "Hi" });
    cli.close(0);
    assert.equal((await sent).error, answered ? undefined : UNFINISHED);
  }
});

test("a CLI that stops at its own limit and reports success is cut", async () => {
  const { cli, sent, errors } = await puppetEngine({ engines }).begin({
    choiceId: "agy:m",
    timeoutMs: 300_000,
    env: { TAMSEL_AGY_ONESHOT: "1" },
  });
  cli.print({ kind: "text", text: "Half" }, { kind: "done" });
  cli.close(0, "print timeout after 5m with turn in progress");
  const result = await sent;
  const error = "Gemini stopped at its time limit before it finished.";
  assert.partialDeepStrictEqual(result, { ok: false, failure: "cli-limit", error });
  assert.match(errors().join("|"), /^Gemini stopped at its 5 minute limit[^|]*may be incomplete[^|]*$/);
});

test("the app's other parts hear of its processes, sessions and tools, and their fault ends no turn", async () => {
  const heard: string[] = [];
  const { agent, cli, sent } = await puppetEngine({
    ownership: {
      ownChildProcess: (_child, id) => heard.push(`process ${id}`),
      remember: (_id, sessionId) => heard.push(`session ${sessionId}`),
    },
    toolRecords(_id, record) {
      if (record.type === "result") throw new Error("Analytics broke");
      return [{ action: "start", id: "t1", category: "shell", skillUsed: false }];
    },
  }).begin({ sessionId: "s0" });
  agent.on("event", (event) => event.kind === "product-tool" && heard.push(`tool ${event.tool.id}`));
  cli.print(says.text("Hi"), says.result());
  cli.close(0);
  assert.equal((await sent).ok, true);
  assert.deepEqual(heard, ["session s0", "process claude", "tool t1", "session s1"]);
});

test("Stop reaches a grandchild that holds the pipes of a CLI which has exited", async () => {
  const { begin, clock } = puppetEngine();
  const { agent, cli } = await begin({});
  cli.exit(0);
  agent.stop();
  await clock.turn(2000);
  assert.deepEqual(cli.signals, ["SIGTERM", "SIGKILL"]);
});
