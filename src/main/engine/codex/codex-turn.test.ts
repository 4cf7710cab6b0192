import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { scratchFolder } from "../../../../test/folders.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import type { AgentOptions } from "../agent-options.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";
import { agreeUntil, codex, reply, sentAs } from "../rpc.fixture.ts";

const CODEX = { ...CHAT, choiceId: "codex:gpt-5.5" };
const ASK = { fullPermissions: false, approval: "ask" } as const;

function codexEngine() {
  const made = puppetEngine();
  /** A turn that Codex has begun. */
  async function running(options: AgentOptions = {}) {
    const turn = await made.begin({ ...CODEX, ...options });
    await agreeUntil(turn.cli);
    await reply(turn.cli, "turn/start");
    turn.cli.print(codex.started);
    return turn;
  }
  return { ...made, running };
}

const tokens = (requests: number, turnId = "t1", threadId = "s1") => {
  const figures = (count: number) => ({
    inputTokens: 100 * count,
    cachedInputTokens: 80 * count,
    outputTokens: 5 * count,
  });
  return codex.inTurn("thread/tokenUsage/updated", {
    turnId,
    threadId,
    tokenUsage: { last: figures(1), total: figures(requests) },
  });
};

test("every turn names its access, whatever the thread had before", async () => {
  const reads = { permissions: "tamsel-planner" };
  const works = { permissions: "tamsel", runtimeWorkspaceRoots: ["/", "/more"] };
  const cases: [AgentOptions, object][] = [
    [{}, { approvalPolicy: "never", sandboxPolicy: { type: "dangerFullAccess" } }],
    [{ mode: "planner" }, { approvalPolicy: "never", ...reads }],
    [
      { ...ASK, mode: "planner" },
      { approvalPolicy: "never", ...reads },
    ],
    [ASK, { approvalPolicy: "on-request", approvalsReviewer: "user", ...works }],
    [
      { ...ASK, approval: "auto" },
      { approvalPolicy: "on-request", approvalsReviewer: "auto_review", ...works },
    ],
    [{ fullPermissions: false }, { approvalPolicy: "never", ...works }],
  ];
  for (const [options, access] of cases) {
    const { cli } = await codexEngine().running({ ...options, extraDirs: ["/more", "relative"] });
    const [{ threadId, input, model, serviceTier, additionalContext, ...named } = {}] = sentAs(
      cli,
      "turn/start",
    );
    assert.deepEqual(named, access);
  }
});

test("a thread, new or resumed, opens read-only unless the turn has full access", async () => {
  const cases: [AgentOptions, string, string][] = [
    [{}, "never", "danger-full-access"],
    [{ mode: "planner" }, "never", "read-only"],
    [ASK, "on-request", "read-only"],
  ];
  for (const [options, ...expected] of cases)
    for (const [sessionId, method] of [
      ["", "thread/start"],
      ["s1", "thread/resume"],
    ] as const) {
      const { cli } = await codexEngine().running({ ...options, sessionId });
      const [{ approvalPolicy, sandbox } = {}] = sentAs(cli, method);
      assert.deepEqual([approvalPolicy, sandbox], expected);
    }
});

test("a Planner leaves the kept way only for rules that let a command out of the sandbox", async (t) => {
  const forbids = 'prefix_rule(pattern=["rm"], decision = "forbidden")\n';
  const cases: [file: string, rules: string, isOneShot: boolean][] = [
    ["login/rules/a.rules", `${forbids}# prefix_rule(pattern=["git"])`, false],
    ["login/rules/a.rules", `${forbids}prefix_rule(pattern=["git"], decision="allow")`, true],
    ["login/rules/a.rules", 'prefix_rule(pattern=["git"])', true],
    // A project's rules count only at full access.
    ["project/.codex/rules/a.rules", 'prefix_rule(pattern=["git"])', false],
  ];
  for (const [file, rules, isOneShot] of cases) {
    const folder = scratchFolder(t);
    writeWhole(join(folder, file), rules);
    const place = { cwd: join(folder, "project", "part"), env: { CODEX_HOME: join(folder, "login") } };
    const { cli } = await codexEngine().begin({ ...CODEX, ...place, mode: "planner" });
    assert.match(JSON.stringify(cli.launch.args), isOneShot ? /exec.*--ignore-rules/ : /app-server/);
  }
});

test("another model keeps the process, and another mode waits for the old one to let go of the thread", async () => {
  const { running, begin, puppets } = codexEngine();
  const { cli } = await running();
  cli.print(codex.completed());
  await running({ sessionId: "s1", choiceId: "codex:gpt-6-astra", effort: "low" });
  const { model, effort, serviceTier } = sentAs(cli, "turn/start")[1] ?? {};
  assert.deepEqual([puppets.length, model, effort, serviceTier], [1, "gpt-6-astra", "low", "default"]);
  cli.print(codex.completed());

  const next = await begin({ ...CODEX, sessionId: "s1", mode: "planner" });
  assert.deepEqual([cli.signals, next.cli.heard], [["SIGTERM"], []]);
  cli.close(null);
  await setImmediate();
  await agreeUntil(next.cli);
  assert.equal(sentAs(next.cli, "thread/resume")[0]?.threadId, "s1");
});

test("an MCP server that was added in a terminal is there from the next message on, and Codex's own notes end no process", async (t) => {
  const folder = scratchFolder(t);
  const { begin, puppets } = codexEngine();
  const starts: number[] = [];
  for (const settings of [
    "",
    "[projects.'/work']\ntrust_level = 'trusted'",
    "[mcp_servers.notes]\ncommand = 'notes'",
  ]) {
    writeWhole(join(folder, "config.toml"), settings);
    const before = puppets.at(-1);
    const { cli } = await begin({ ...CODEX, sessionId: "s1", env: { CODEX_HOME: folder } });
    if (cli !== before) before?.close(null);
    await setImmediate();
    await agreeUntil(cli);
    await reply(cli, "turn/start");
    cli.print(codex.started, codex.completed());
    starts.push(puppets.length);
  }
  assert.deepEqual(starts, [1, 1, 2]);
});

test("a message takes the process that still opens ahead, and learns its thread from it", async () => {
  const { engine, running, puppets } = codexEngine();
  const ahead = () => engine.createAgent({ ...CODEX, cwd: "/" }).prewarm();
  assert.deepEqual(
    [await ahead(), await ahead()],
    [
      { ok: true, started: true },
      { ok: true, reused: true },
    ],
  );
  const { events } = await running();
  assert.deepEqual([puppets.length, events], [1, [{ kind: "session", sessionId: "s1" }]]);
});

test("a chat goes on in a copy of its thread, and says so, if a terminal still has that open when the message comes", async () => {
  const refusal = "thread s1 already has an active writer";
  for (const { answer, thread, told } of [
    { answer: refusal, thread: "s2", told: ["session", "note"] },
    { answer: undefined, thread: "s1", told: [] },
  ]) {
    const { engine, begin, puppets } = codexEngine();
    const chat = { ...CODEX, sessionId: "s1" };
    await engine.createAgent({ ...chat, cwd: "/" }).prewarm();
    const [cli] = puppets as [(typeof puppets)[number]];
    await agreeUntil(cli, "thread/resume");
    await reply(cli, "thread/resume", refusal);
    assert.deepEqual(sentAs(cli, "thread/fork"), []);

    const { events } = await begin(chat);
    await reply(cli, "thread/resume", answer);
    if (answer) await reply(cli, "thread/fork", { thread: { id: "s2" } });
    const kinds = events.map(({ kind }) => kind);
    assert.deepEqual([puppets.length, sentAs(cli, "turn/start")[0]?.threadId, kinds], [1, thread, told]);
  }
});

test("a failure before the message is written falls back to a one-shot run, and none after it does", async () => {
  const { begin, puppets, clock } = puppetEngine();
  const failures = [
    () => puppets.at(-1)!.close(2, "unknown command"),
    () => reply(puppets.at(-1)!, "initialize", "No"),
    () => clock.turn(60_000),
  ];
  for (const fail of failures) {
    const { errors } = await begin(CODEX);
    await fail();
    await setImmediate();
    assert.deepEqual([puppets.at(-1)?.launch.args[0], errors()], ["exec", []]);
  }
  const { cli, outcome } = await begin(CODEX);
  await agreeUntil(cli);
  cli.close(1);
  assert.deepEqual([(await outcome())?.error, puppets.at(-1)], ["Codex stopped unexpectedly.", cli]);
});

test("Stop interrupts once the turn has begun, and ends only when the turn's commands have", async () => {
  for (const cleaned of [{}, "Unknown method"]) {
    const { agent, cli, outcome } = await puppetEngine().begin(CODEX);
    await agreeUntil(cli);
    agent.stop();
    await reply(cli, "turn/start");
    assert.deepEqual(sentAs(cli, "turn/interrupt"), []);
    cli.print(codex.started, codex.completed("interrupted"));
    assert.deepEqual([sentAs(cli, "turn/interrupt").length, await outcome()], [1, undefined]);
    await reply(cli, "thread/backgroundTerminals/clean", cleaned);
    assert.deepEqual(cli.signals, typeof cleaned === "string" ? ["SIGTERM"] : []);
    if (cli.signals.length > 0) cli.close(null);
    assert.equal((await outcome())?.outcome, "stopped");
  }
});

test("Stop ends a process in which a helper has worked", async () => {
  const { agent, cli } = await codexEngine().running();
  cli.print(codex.inTurn("turn/started", { threadId: "helper" }));
  agent.stop();
  cli.print(codex.completed("interrupted"));
  assert.deepEqual(cli.signals, ["SIGTERM"]);
});

test("Stop ends the process of a turn that never got an id", async () => {
  const { begin, clock } = puppetEngine();
  const { agent, cli } = await begin(CODEX);
  await agreeUntil(cli);
  await reply(cli, "turn/start", {});
  agent.stop();
  await clock.turn(3000);
  assert.deepEqual(cli.signals, ["SIGTERM"]);
});

test("an added message is read only once it is in the thread, and the rest come back", async () => {
  const { agent, cli, all, outcome } = await codexEngine().running();
  const answers = [];
  for (const [id, answer] of [
    ["read", {}],
    ["unread", {}],
    ["late", "no active turn"],
  ] as const) {
    const joining = agent.join({ id, text: id });
    await reply(cli, "turn/steer", answer);
    answers.push(await joining);
  }
  assert.deepEqual(
    [answers, all("joined")],
    [[{ ok: true }, { ok: true }, { ok: false, reason: "refused" }], []],
  );
  cli.print(codex.item({ type: "userMessage", clientId: "read" }), codex.completed());
  await outcome();
  assert.deepEqual(
    [...all("joined"), ...all("join-returned")].map(({ kind, id }) => `${kind} ${id}`),
    ["joined read", "join-returned unread"],
  );
  assert.deepEqual(cli.signals, ["SIGTERM"]);
});

test("Codex gets back the words that an added message cuts off, and only these", async () => {
  const { agent, cli } = await codexEngine().running();
  const writes = (delta: string) => codex.inTurn("item/agentMessage/delta", { delta });
  const told = async (id: string) => {
    const joining = agent.join({ id, text: "The second." });
    await reply(cli, "turn/steer");
    await joining;
    return JSON.stringify(sentAs(cli, "turn/steer").at(-1)).match(/Done|Blue or gr/g);
  };
  cli.print(writes("Done."), codex.item({ type: "agentMessage", text: "Done." }), writes("Blue or gr"));
  assert.deepEqual(await told("first"), ["Blue or gr"]);
  cli.print(codex.item({ type: "userMessage", clientId: "first" }));
  assert.equal(await told("next"), null);
});

test("a turn counts its own requests once, and shows nothing of another turn or thread", async () => {
  const { cli, events, outcome } = await codexEngine().running({ sessionId: "s1" });
  const words = { type: "agentMessage", text: "Not this turn's" };
  cli.print(tokens(7, "earlier"), tokens(7), tokens(8), tokens(9), tokens(9));
  cli.print(codex.item(words, { turnId: "earlier" }), codex.item(words, { threadId: "helper" }));
  cli.print(codex.completed("failed", { id: "earlier" }), codex.completed());
  assert.equal((await outcome())?.ok, true);
  const live = { kind: "usage-live", input: 20, output: 5 };
  const usage = (count: number) => ({
    input: 100 * count,
    output: 5 * count,
    cacheRead: 80 * count,
    cacheWrite: 0,
    costUsd: 0,
  });
  assert.deepEqual(events, [
    live,
    live,
    { kind: "usage", ...usage(2), totalAfter: usage(9) },
    { kind: "done" },
  ]);
});

test("what a helper uses counts once, in the turn that ends next", async () => {
  const { running } = codexEngine();
  const helper = (requests: number) => tokens(requests, "h1", "helper");
  const inputs = async (...records: object[]) => {
    const { cli, all, outcome } = await running({ sessionId: "s1" });
    cli.print(...records, codex.completed());
    await outcome();
    return { cli, inputs: all("usage").map(({ input }) => input) };
  };
  const first = await inputs(tokens(1), helper(1), helper(2), helper(2));
  first.cli.print(helper(3));
  const second = await inputs(tokens(2));
  assert.deepEqual(
    [first.inputs, second.inputs],
    [
      [100, 100, 100],
      [100, 100],
    ],
  );
});

test("how a turn fails", async () => {
  const error = (message: string, willRetry = false) =>
    codex.inTurn("error", { error: { message }, willRetry });
  const cases: [object[], string][] = [
    [[codex.completed("interrupted")], "Codex stopped the turn before it finished."],
    [[error("Earlier"), codex.completed("failed", { error: { message: "Its own" } })], "Its own"],
    [[error("The cause"), error("Reconnecting", true), codex.completed("failed")], "The cause"],
    [[codex.completed("failed")], "The agent reported an error."],
  ];
  for (const [records, message] of cases) {
    const { cli, outcome, errors } = await codexEngine().running();
    cli.print(...records);
    assert.deepEqual([(await outcome())?.error, errors(), cli.signals], [message, [message], []]);
  }
});

test("a break in the connection is told of once it has lasted, and again only after another long one", async () => {
  const { clock, running } = codexEngine();
  const { cli, all } = await running();
  const loses = (message: string) =>
    cli.print(codex.inTurn("error", { error: { message }, willRetry: true }));
  const answers = () => cli.print(codex.inTurn("item/started", { item: { type: "agentMessage" } }));
  const told = () => all("retry").map(({ message, recovered }) => (recovered ? "over" : message));
  loses("Reconnecting... 1/5");
  await clock.turn(4000);
  answers();
  loses("Reconnecting... 1/5");
  await clock.turn(4000);
  loses("Reconnecting... waiting for network");
  assert.deepEqual(told(), ["over"]);
  await clock.turn(4000);
  assert.deepEqual(told(), ["over", "Reconnecting... waiting for network"]);
  answers();
  loses("Reconnecting... 1/5");
  assert.deepEqual(told(), ["over", "Reconnecting... waiting for network", "over"]);
});

test("a card shows the change that was announced, masked, and a question that no card can take is refused", async () => {
  const maskSecrets = (value: unknown) =>
    JSON.parse(JSON.stringify(value ?? null).replaceAll("hunter2", "***"));
  const { agent, cli, all } = await codexEngine().running({ ...ASK, maskSecrets });
  const changes = [{ path: "/a", kind: { type: "add" }, diff: "hunter2" }];
  const elicits = (id: number, _meta: object) => ({
    id,
    ...codex.inTurn("mcpServer/elicitation/request", { _meta }),
  });
  cli.print(
    codex.inTurn("item/started", { item: { type: "fileChange", id: "i", changes } }),
    { id: 0, ...codex.inTurn("item/fileChange/requestApproval", { itemId: "i" }) },
    elicits(101, { codex_approval_kind: "mcp_tool_call", tool_name: "note" }),
    elicits(102, {}),
  );
  const [change, tool] = all("approval").map(({ approval }) => approval);
  assert.deepEqual([change?.diffs, tool?.title], [[{ path: "/a", new: "***" }], "Use note"]);
  agent.answerApproval(change!.requestId, "session");
  agent.answerApproval(tool!.requestId, "deny");
  assert.deepEqual(
    cli.heard.slice(-3).map(({ id, result }) => [id, result]),
    [
      [102, undefined],
      [0, { decision: "accept" }],
      [101, { action: "decline", content: null }],
    ],
  );
});

test("a file elsewhere may be allowed for the chat, unless the user's programs keep their settings there", async () => {
  const { cli, all } = await codexEngine().running({ ...ASK, cwd: "/shop" });
  for (const path of ["/home/ada/notes.txt", "/home/ada/.bashrc", "/home/ada/.config/autostart/a.desktop"]) {
    const item = { type: "fileChange", id: path, changes: [{ path, kind: { type: "update" }, diff: "+x" }] };
    const request = codex.inTurn("item/fileChange/requestApproval", { itemId: path });
    cli.print(codex.inTurn("item/started", { item }), { id: path, ...request });
  }
  assert.deepEqual(
    all("approval").map(({ approval }) => approval.canSession),
    [true, false, false],
  );
});

test("a yes for the whole chat outlasts the process, and holds for that chat in its folder until it is closed", async () => {
  const { engine, running } = codexEngine();
  const isAsked = async (options: AgentOptions = {}) => {
    const { agent, cli, all, outcome } = await running({ ...ASK, ...options });
    cli.print(codex.asks(7));
    const [card] = all("approval");
    if (card) agent.answerApproval(card.approval.requestId, "session");
    assert.deepEqual(cli.heard.at(-1)?.result, { decision: "accept" });
    cli.print(codex.completed());
    await outcome();
    cli.close(0);
    return card !== undefined;
  };
  assert.deepEqual([await isAsked(), await isAsked()], [true, false]);
  assert.deepEqual([await isAsked({ keptFor: "chat-2" }), await isAsked({ cwd: "/copy" })], [true, true]);
  engine.forgetAllowed("chat-1");
  assert.equal(await isAsked(), true);
});

test("where the user is asked, the turn lasts until its subagents can't ask any more, takes messages meanwhile, and Stop ends them", async () => {
  const helper = (method: string) => ({
    method,
    params: { threadId: "helper", turn: { status: "completed" } },
  });
  const item = { type: "subAgentActivity", kind: "started", agentThreadId: "helper" };
  for (const [options, sign, isHeld] of [
    [ASK, helper("turn/started"), true],
    [ASK, codex.inTurn("item/started", { item }), true],
    [{}, helper("turn/started"), false],
  ] as const) {
    const { cli, outcome } = await codexEngine().running(options);
    cli.print(sign, codex.completed());
    assert.equal((await outcome()) === undefined, isHeld);
    cli.print(helper("turn/completed"));
    assert.deepEqual([(await outcome())?.ok, cli.signals], [true, []]);
  }

  const { agent, all, cli, outcome, sent } = await codexEngine().running(ASK);
  cli.print(helper("turn/started"), codex.completed());
  const refused = agent.join({ id: "no", text: "Also" });
  await setImmediate();
  await reply(cli, "turn/start", "Not now.");
  assert.deepEqual(await refused, { ok: false, reason: "refused" });
  const taken = agent.join({ id: "yes", text: "Also" });
  await setImmediate();
  await reply(cli, "turn/start");
  assert.deepEqual(await taken, { ok: true });
  cli.print(codex.started, codex.item({ type: "userMessage", clientId: "yes" }), codex.completed());
  assert.deepEqual([all("joined").map(({ id }) => id), await outcome()], [["yes"], undefined]);
  agent.stop();
  assert.deepEqual(cli.signals, ["SIGTERM"]);
  cli.close(null);
  assert.equal((await sent).outcome, "stopped");
});

test("a message that comes just as the agent has said its last word reaches it while its subagents work", async () => {
  for (const endComesFirst of [false, true]) {
    const { agent, cli, outcome } = await codexEngine().running(ASK);
    cli.print({ method: "turn/started", params: { threadId: "helper" } });
    const joining = agent.join({ id: "also", text: "Also" });
    if (endComesFirst) cli.print(codex.completed());
    await reply(cli, "turn/steer", "no active turn to steer");
    if (!endComesFirst) cli.print(codex.completed());
    await setImmediate();
    await reply(cli, "turn/start");
    assert.deepEqual([await joining, sentAs(cli, "turn/start").length], [{ ok: true }, 2]);
    cli.print(codex.started, codex.item({ type: "userMessage", clientId: "also" }), codex.completed());
    cli.print({ method: "turn/completed", params: { threadId: "helper", turn: { status: "completed" } } });
    assert.equal((await outcome())?.ok, true);
  }
});
