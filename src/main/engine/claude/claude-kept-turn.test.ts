import assert from "node:assert/strict";
import { test } from "node:test";
import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import { CHAT, type Puppet, puppetEngine, says, simpleWatch } from "../engine.fixture.ts";

const ASKING = { ...CHAT, fullPermissions: false, approval: "ask" } as const;
const RESUMED = { ...CHAT, sessionId: "s1" };
const ANSWER = [says.init, says.text("Hi"), says.result()];

const sentKinds = (cli: Puppet) => cli.heard.map((record) => fieldsOf(record.request).subtype ?? record.type);
const lastReply = (cli: Puppet): Fields => fieldsOf(fieldsOf(cli.heard.at(-1)?.response).response);

test("a pass finds the process that was started ahead for it, and ends with it", async () => {
  const { engine, begin, puppets } = puppetEngine();
  const pass = { choiceId: "claude:haiku", cwd: "/", lean: true, noTools: true, keptFor: "words" };
  await engine.createAgent(pass).prewarm();
  assert.match(puppets[0]!.launch.args.join(" "), /--tools {2}--/);
  const { cli, outcome } = await begin(pass, "Explain");
  assert.equal(puppets.length, 1);
  cli.print(says.init, says.text("It means."), says.result());
  assert.deepEqual([(await outcome())?.ok, cli.signals], [true, ["SIGTERM"]]);
  await begin(pass, "Another");
  assert.equal(puppets.length, 2, "it has no memory of the first");
});

test("a task that ends during the last words is reported in the same turn, unless Claude has read of it", async () => {
  const toolResult = { type: "user", message: { content: [{ type: "tool_result", tool_use_id: "call" }] } };
  const started = says.started("helper", { task_type: "local_agent", is_backgrounded: true });
  const ended = [says.init, started, says.ended("helper")];

  const late = await puppetEngine().begin(CHAT);
  late.cli.print(...ended, says.text("It is under way."), says.result());
  assert.equal(await late.outcome(), undefined);
  late.cli.print(says.init, says.text("It found three."), says.report());
  assert.deepEqual([(await late.outcome())?.ok, late.all("text").at(-1)?.text], [true, "It found three."]);

  const read = await puppetEngine().begin(CHAT);
  read.cli.print(...ended, toolResult, says.text("It found three."), says.result());
  assert.equal((await read.outcome())?.ok, true);
});

test("the turns of a chat share one process, and each is told its own share of the running cost", async () => {
  const { begin, puppets } = puppetEngine();
  const costs = [];
  for (const [number, total] of [0.025, 0.032, 0.037].entries()) {
    const { cli, all, sent, agent } = await begin(number === 0 ? CHAT : RESUMED);
    cli.print(says.init, says.text("Hi"), says.result({ total_cost_usd: total }));
    assert.equal((await sent).ok, true);
    assert.equal(agent.standingSent, true);
    costs.push(all("usage")[0]?.costUsd.toFixed(3));
  }
  assert.deepEqual(costs, ["0.025", "0.007", "0.005"]);
  assert.equal(puppets.length, 1);
});

test("after a change of network, a message doesn't go to a process whose connections are dead", async () => {
  let address = "192.168.1.7";
  const { begin, puppets } = puppetEngine({ ownAddress: async () => address });
  async function answer(): Promise<void> {
    const { cli, sent } = await begin(RESUMED);
    cli.print(...ANSWER);
    await sent;
  }
  await answer();
  await answer();
  assert.equal(puppets.length, 1);
  address = "10.8.0.2";
  await answer();
  await answer();
  assert.deepEqual([puppets.length, puppets[0]?.signals], [2, ["SIGTERM"]]);
});

test("only a command of Claude's own goes without what stands before the user's words", async () => {
  for (const [text, isCommand] of [
    ["/compact", true],
    ["/compact layout is wrong", false],
    ["/deploy staging", false],
    ["/etc/hosts", false],
  ] as const) {
    const { cli } = await puppetEngine().begin(CHAT, text, { preface: "Roses first.\n" });
    const told = isCommand ? text : `Roses first.\n${text}`;
    assert.deepEqual(fieldsOf(cli.heard[0]?.message).content, [{ type: "text", text: told }]);
  }
});

test("pictures go ahead of the text", async () => {
  const image = { type: "image", source: { type: "base64", media_type: "image/png", data: "AA" } } as const;
  const { cli } = await puppetEngine().begin(CHAT, "Look", { images: [image] });
  assert.deepEqual(cli.heard, [
    { type: "user", message: { role: "user", content: [image, { type: "text", text: "Look" }] } },
  ]);
});

test("another model is switched live; other settings, or a switch that fails, take a new process", async () => {
  const cases = [
    { change: { choiceId: "claude:sonnet" }, answer: {}, processes: 1 },
    { change: { choiceId: "claude:sonnet" }, answer: "refuse", processes: 2 },
    { change: { choiceId: "claude:sonnet" }, answer: "silence", processes: 2 },
    { change: { effort: "low" }, processes: 2 },
    { change: { env: { CLAUDE_CONFIG_DIR: "/second" } }, processes: 2 },
    { change: { cwd: "/tmp" }, processes: 2 },
  ] as const;
  for (const { change, processes, ...rest } of cases) {
    const { begin, puppets, clock } = puppetEngine();
    const { cli: first, sent } = await begin(CHAT);
    first.print(...ANSWER);
    await sent;
    await begin({ ...RESUMED, ...change });
    if ("answer" in rest)
      await (rest.answer === "silence" ? clock.turn(3000) : first.answer("set_model", rest.answer));

    assert.equal(puppets.length, processes, JSON.stringify(change));
    assert.equal(first.signals.length > 0, processes === 2);
    assert.equal(puppets.at(-1)?.heard.at(-1)?.type, "user");
    if (processes === 2) assert.match(puppets[1]!.launch.args.join(" "), /--resume s1/);
  }
});

test("Stop during a model switch ends the turn without another process", async () => {
  const { begin, puppets } = puppetEngine();
  const first = await begin(CHAT);
  first.cli.print(...ANSWER);
  const { agent, cli, sent, events } = await begin({ ...RESUMED, choiceId: "claude:sonnet" });
  assert.equal(agent.stop(), true);
  cli.close(null);
  assert.equal((await sent).outcome, "stopped");
  assert.deepEqual([puppets.length, events], [1, [{ kind: "done" }]]);
});

test("a process started ahead is sent nothing, is started once, and serves the first message", async () => {
  const { engine, begin, puppets } = puppetEngine();
  const prewarm = (more = {}) =>
    engine.createAgent({ ...CHAT, choiceId: "claude:opus", cwd: "/", ...more }).prewarm();
  assert.deepEqual(await prewarm({ effort: "low" }), { ok: true, started: true });
  assert.deepEqual(await prewarm(), { ok: true, started: true });
  assert.deepEqual(await prewarm(), { ok: true, reused: true });
  assert.deepEqual(await prewarm({ lean: true }), { ok: false, skipped: "not-warm" });
  assert.deepEqual(await prewarm({ sessionId: "--help" }), { ok: false, skipped: "start-failed" });
  assert.deepEqual(puppets.map(sentKinds), [[], []]);

  const { agent } = await begin(CHAT);
  assert.deepEqual(puppets.map(sentKinds), [[], ["user"]]);
  assert.deepEqual(puppets[0]?.signals, ["SIGTERM"]);
  assert.deepEqual(await agent.prewarm(), { ok: false, skipped: "busy" });
});

test("a turn waits for its background work and for the report on it", async () => {
  const { begin, clock } = puppetEngine();
  const { cli, outcome, all } = await begin(CHAT);
  cli.print(says.init, says.started("a"), says.listed(["a"]), says.text("Started"), says.result());
  await clock.turn(3_600_000);
  cli.print(says.listed([]), says.ended("a"));
  await clock.turn(9000);
  cli.print(says.init);
  await clock.turn(60_000);
  assert.equal(await outcome(), undefined);
  cli.print(says.text("It is done"), says.report());
  assert.equal((await outcome())?.ok, true);
  assert.deepEqual([all("text").length, cli.signals], [2, []]);
});

test("a turn that ends short says why, and its process is not kept", async () => {
  const cases: [object[], RegExp, string][] = [
    [
      [says.started("a"), says.result()],
      /^The CLI ended the turn with unresolved background/,
      "background-unresolved",
    ],
    [
      [says.started("a"), says.ended("a", "stopped"), says.result()],
      /agent "a" was stopped before/,
      "background-cut",
    ],
    [[says.result({ num_turns: 0 })], /^Claude ended the turn without answering/, ""],
  ];
  for (const [records, message, resumable] of cases) {
    for (const deferIncomplete of [false, true]) {
      const { begin, clock } = puppetEngine();
      const { cli, sent, errors } = await begin({ ...CHAT, deferIncomplete });
      cli.print(says.init, ...records);
      await clock.turn(10_000);
      const result = await sent;
      assert.match(result.error ?? "", message);
      assert.equal("resumable" in result ? result.resumable : "", resumable);
      assert.deepEqual(errors(), deferIncomplete && resumable ? [] : [result.error]);
      assert.equal(cli.signals[0], "SIGTERM");
    }
  }
});

test("neither an empty result nor a report of earlier work stands in for the answer", async () => {
  for (const early of [says.result({ num_turns: 0 }), says.report()]) {
    const { begin, clock } = puppetEngine();
    const { cli, outcome } = await begin(CHAT);
    cli.print(early, says.init);
    await clock.turn(60_000);
    assert.equal(await outcome(), undefined);
    cli.print(says.text("Hi"), says.result());
    assert.equal((await outcome())?.ok, true);
  }
});

test("a conversation that is cleared or summed up at the user's wish is an answer, and not when Claude does it by itself", async () => {
  const boundary = (trigger: string) => ({
    type: "system",
    subtype: "compact_boundary",
    compact_metadata: { trigger },
  });
  for (const [record, isAnswer] of [
    [{ type: "conversation_reset", trigger: "clear" }, true],
    [boundary("manual"), true],
    [boundary("auto"), false],
  ] as const) {
    const { begin, clock } = puppetEngine();
    const { cli, sent, all } = await begin(CHAT);
    cli.print(says.init, record, says.result({ num_turns: 0 }));
    await clock.turn(10_000);
    assert.deepEqual([(await sent).ok, all("text").length], isAnswer ? [true, 1] : [false, 0]);
  }
});

async function releasedTurn(options = CHAT, task_type = "local_agent") {
  const world = puppetEngine();
  const agentWatch = simpleWatch();
  const turn = await world.begin({ ...options, agentWatch });
  turn.cli.print(says.init, says.started("a", { task_type }), says.listed(["a"], task_type), says.result());
  // At once: what the agent does next may stand in the same piece of output.
  assert.equal(agentWatch.releases, 1);
  assert.partialDeepStrictEqual(await turn.outcome(), { outcome: "answered", agentsLeft: true });
  return { ...world, ...turn, agentWatch, later: { ...options, sessionId: "s1", agentWatch } };
}

test("with a watch the turn ends while its agents work, and their report is a turn at the same level that sends nothing", async () => {
  const { begin, engine, cli, agentWatch, later } = await releasedTurn(ASKING, "local_bash");
  assert.equal((await (await begin(later, "", { adopt: true })).sent).outcome, "nothing");

  cli.print(says.listed([]), says.ended("a"), says.init, says.text("Found it"), says.asks("in the report"));
  assert.deepEqual([agentWatch.wanted, engine.hasAdoptable("claude", "s1", "")], [1, true]);
  const full = { ...later, fullPermissions: true };
  const { agent, all, sent } = await begin(full, "ignored", { adopt: true });
  assert.equal(all("text")[0]?.text, "Found it");
  agent.answerApproval(all("approval")[0]!.approval.requestId, "allow");
  assert.equal(lastReply(cli).behavior, "allow");
  cli.print(says.report());
  assert.equal((await sent).ok, true);
  assert.equal(sentKinds(cli).filter((kind) => kind === "user").length, 1);
});

test("a request that nobody can answer any more is refused with a reason", async () => {
  const { cli } = await releasedTurn(ASKING, "local_bash");
  cli.print(says.asks("while parked"));
  assert.match(JSON.stringify(cli.heard.at(-1)), /"deny".*cannot ask the user now.*"while parked"/);
});

test("where the user is asked, a turn lasts as long as an agent in the background may ask", async () => {
  const { agent, all, cli, outcome } = await puppetEngine().begin({ ...ASKING, agentWatch: simpleWatch() });
  cli.print(says.init, says.started("a"), says.listed(["a"]), says.asks("open"), says.result());
  for (const request of ["open", "later"]) {
    assert.equal(await outcome(), undefined);
    agent.answerApproval(all("approval").at(-1)!.approval.requestId, "allow");
    assert.equal(lastReply(cli).behavior, "allow", request);
    if (request === "open") cli.print(says.asks("later"));
  }
  cli.print(says.listed([]), says.ended("a"), says.init, says.text("Found it"), says.report());
  assert.equal((await outcome())?.ok, true);
});

test("a process with agents at work takes a message under its old settings, and says so", async () => {
  const { begin, puppets, later } = await releasedTurn();
  const { all } = await begin({ ...later, effort: "low" });
  assert.match(all("note")[0]?.text ?? "", /^Background agents are still running/);
  assert.equal(puppets.length, 1);
});

test("a message with another access waits for the agents, shows their report, and has a process of its own", async () => {
  const { begin, clock, cli, puppets, later } = await releasedTurn();
  const { all, events, outcome } = await begin({ ...later, mode: "planner" }, "Plan it");
  assert.match(all("note")[0]?.text ?? "", /with other permissions/);
  await clock.turn(3_600_000);
  assert.deepEqual([puppets.length, cli.heard.length], [1, 1]);

  cli.print(says.listed([]), says.ended("a"), says.init, says.text("Found it"));
  await clock.turn(500);
  cli.print(says.report());
  await clock.turn(500);
  assert.deepEqual([all("text")[0]?.text, cli.signals, puppets.length], ["Found it", ["SIGTERM"], 2]);
  assert.match(puppets[1]!.stdin.written.at(-1) ?? "", /Plan it/);
  puppets[1]!.print(...ANSWER);
  assert.equal((await outcome())?.ok, true);
  assert.equal(events.filter(({ kind }) => kind === "done").length, 1);
});

test("Stop ends a message that waits for agents, and leaves those at work", async () => {
  const { begin, cli, engine, puppets, later } = await releasedTurn();
  assert.deepEqual(await engine.createAgent({ ...later, choiceId: "claude:opus" }).prewarm(), {
    ok: false,
    skipped: "busy",
  });
  const { agent, sent } = await begin({ ...later, mode: "planner" });
  agent.stop();
  assert.deepEqual([(await sent).outcome, cli.signals, puppets.length], ["stopped", [], 1]);
});

test("a turn that Claude finished by itself while parked does not swallow the next message", async () => {
  const { begin, cli, later } = await releasedTurn();
  cli.print(says.listed([]), says.init, says.text("By myself"), says.result());
  const { outcome, all } = await begin(later, "Next");
  assert.deepEqual([await outcome(), all("text").length], [undefined, 1]);
  assert.match(cli.stdin.written.at(-1) ?? "", /"Next"/);
});

test("work that no watch would report on holds the turn", async () => {
  const { cli, outcome } = await puppetEngine().begin({ ...CHAT, agentWatch: simpleWatch() });
  cli.print(says.init, says.listed(["m"], "monitor"), says.result());
  assert.equal(await outcome(), undefined);
});

test("a request becomes a card, and only the user's answer reaches Claude", async () => {
  const maskSecrets = (request: unknown) => JSON.parse(JSON.stringify(request).replaceAll("hunter2", "***"));
  const { agent, cli, all } = await puppetEngine().begin({ ...ASKING, maskSecrets });
  const command = `${"x".repeat(3996)}hunter2`;
  cli.print(says.asks("r1", command), says.asks("r2"), says.asks("r3"));
  const [first, second] = all("approval").map(({ approval }) => approval);
  assert.ok(first && second);
  assert.match(first.requestId, /^ap-\w+-1$/);
  assert.ok(first.detail.endsWith("x***"), "A secret that lies across the card's limit is masked whole.");
  assert.deepEqual(sentKinds(cli), ["initialize", "user"]);

  assert.equal(agent.answerApproval(first.requestId, "cancel"), false);
  assert.equal(agent.answerApproval(first.requestId, "allow"), true);
  assert.deepEqual(lastReply(cli), { behavior: "allow", updatedInput: { command } });
  assert.equal(agent.answerApproval(first.requestId, "deny"), false);
  agent.answerApproval(second.requestId, "deny", " Not that ");
  assert.equal(lastReply(cli).message, "The user denied this action and said: Not that");
  cli.print({ type: "control_cancel_request", request_id: "r3" });
  assert.deepEqual(
    all("approval-closed").map(({ outcome, message }) => `${outcome}:${message}`),
    ["allow:", "deny:Not that", "ended:"],
  );
});

test("without a level, and in a read-only run, a request is denied at once", async () => {
  for (const options of [CHAT, { ...ASKING, approval: "" as const }, { ...ASKING, readOnly: true }]) {
    const { cli, all } = await puppetEngine().begin(options);
    cli.print(says.asks("r1"));
    assert.deepEqual(lastReply(cli), { behavior: "deny", message: "Tamsel is not set to ask the user." });
    assert.deepEqual(all("approval"), []);
  }
});

test("at full access a request is refused with Claude's reason, and is a card where a company forbids that level", async () => {
  for (const permissionMode of ["bypassPermissions", "default"]) {
    const { cli, all, agent } = await puppetEngine().begin(CHAT);
    const { request, ...asks } = says.asks("r1");
    cli.print(
      { ...says.init, permissionMode },
      { ...asks, request: { ...request, decision_reason: "Risky" } },
    );
    const [card] = all("approval");
    if (card) agent.answerApproval(card.approval.requestId, "allow");
    const refused = { behavior: "deny", message: "Risky\nTamsel is not set to ask the user." };
    const allowed = { behavior: "allow", updatedInput: request.input };
    assert.deepEqual(lastReply(cli), permissionMode === "default" ? allowed : refused);
  }
});

test("Stop cancels the cards, takes unread messages back, interrupts, and keeps the process only when that is safe", async () => {
  for (const cancelled of [true, false]) {
    const { agent, cli, all, errors, outcome } = await puppetEngine().begin(ASKING);
    cli.print(says.init, says.asks("r1"));
    await agent.join({ id: "j1", text: "Also" });
    agent.stop();
    assert.deepEqual(sentKinds(cli).slice(3), ["control_response", "cancel_async_message", "interrupt"]);
    assert.equal(all("approval-closed")[0]?.outcome, "stopped");
    assert.deepEqual(await agent.join({ id: "j2", text: "Late" }), { ok: false, reason: "no-turn" });

    await cli.answer("interrupt");
    cli.print(says.result({ is_error: true, result: "Interrupted" }));
    assert.equal(await outcome(), undefined);
    await cli.answer("cancel_async_message", { cancelled });
    assert.equal((await outcome())?.outcome, "stopped");
    assert.deepEqual(all("join-returned"), [{ kind: "join-returned", id: "j1", reason: "stopped" }]);
    assert.deepEqual([errors(), cli.signals], [[], cancelled ? [] : ["SIGTERM"]]);
  }
});

test("Stop kills a process that ignores the interrupt, and at once one with background work", async () => {
  const { begin, clock } = puppetEngine();
  const deaf = await begin(CHAT);
  deaf.agent.stop();
  await deaf.cli.answer("interrupt");
  await clock.turn(2999);
  assert.deepEqual(deaf.cli.signals, []);
  await clock.turn(2001);
  assert.deepEqual(deaf.cli.signals, ["SIGTERM", "SIGKILL"]);

  const { agent, cli } = await begin(CHAT);
  cli.print(says.started("a"));
  assert.equal(agent.stop({ preserveWorkers: true }), false);
  agent.stop();
  assert.deepEqual([cli.signals, sentKinds(cli)], [["SIGTERM"], ["user"]]);
});

test("a turn counts Claude's closing totals, also when it was stopped, or without them each request", async () => {
  const usage = { input_tokens: 7, cache_read_input_tokens: 900, output_tokens: 5 };
  const request = { type: "stream_event", event: { type: "message_delta", usage } };
  // Claude repeats a message's usage with each block of it.
  const inner = {
    type: "assistant",
    parent_tool_use_id: "helper",
    message: { id: "m1", content: [], usage },
  };
  const totals = { usage: { input_tokens: 2000 } };
  const ends: [isStopped: boolean, more: Fields[], total: number][] = [
    [true, [says.result({ ...totals, is_error: true })], 2000],
    [true, [], 2721],
    [false, [], 2721],
    [false, [says.text("Hi"), says.result(totals)], 2000],
  ];
  for (const [isStopped, more, total] of ends) {
    const { agent, cli, sent, all } = await puppetEngine().begin(CHAT);
    cli.print(says.init, request, inner, inner, request);
    if (isStopped) agent.stop();
    cli.print(...more);
    cli.close(null);
    await sent;
    const counted = all("usage").reduce((sum, { input }) => sum + input, 0);
    assert.equal(counted, total);
  }
});

test("a process that may still have the stopped message before it is not kept", async () => {
  for (const early of [says.result({ num_turns: 0 }), says.report()]) {
    const { agent, cli, sent } = await puppetEngine().begin(CHAT);
    agent.stop();
    cli.print(early);
    assert.deepEqual([(await sent).outcome, cli.signals], ["stopped", ["SIGTERM"]]);
  }
});

test("an interrupt that is answered too late does not kill the process under the next turn", async () => {
  const { begin, clock } = puppetEngine();
  const { agent, cli, sent } = await begin(CHAT);
  cli.print(says.init);
  agent.stop();
  cli.print(says.result());
  await sent;
  await begin(RESUMED);
  await clock.turn(10_000);
  assert.deepEqual([cli.signals, sentKinds(cli)], [[], ["user", "interrupt", "user"]]);
});

test("a message added late holds the turn until Claude has answered it", async () => {
  const { agent, cli, all, outcome } = await puppetEngine().begin(CHAT);
  assert.deepEqual(await agent.join({ id: "j1", text: " " }), { ok: false, reason: "empty" });
  assert.deepEqual(await agent.join({ id: "j1", text: "Also" }), { ok: true });
  cli.print(says.echo(cli.heard[0]), ...ANSWER);
  assert.deepEqual([await outcome(), all("joined")], [undefined, []]);
  cli.print(says.init, says.echo(cli.heard[1]));
  assert.deepEqual(all("joined"), [{ kind: "joined", id: "j1" }]);
  assert.deepEqual(await agent.unjoin("j1"), { ok: false, reason: "read" });
  cli.print(says.result());
  assert.equal((await outcome())?.ok, true);
});

test("a message that Claude never reads, or a hook refuses, goes back to the chat after the quiet spell", async () => {
  const { begin, clock } = puppetEngine();
  const { agent, cli, all, outcome } = await begin(CHAT);
  await agent.join({ id: "j1", text: "Also" });
  cli.print(...ANSWER, { type: "system", subtype: "informational", prevent_continuation: true });
  await clock.turn(10_000);
  await cli.answer("cancel_async_message", { cancelled: true });
  assert.equal((await outcome())?.ok, true);
  assert.deepEqual([all("join-returned")[0]?.reason, all("text").length, cli.signals], ["unread", 1, []]);
});

test("a message is taken back only when Claude confirms it", async () => {
  const { agent, cli, all, outcome } = await puppetEngine().begin(CHAT);
  await agent.join({ id: "j1", text: "Also" });
  cli.print(...ANSWER);
  for (const cancelled of [false, true]) {
    const asked = agent.unjoin("j1");
    await cli.answer("cancel_async_message", { cancelled });
    assert.equal((await asked).ok, cancelled);
    assert.equal((await outcome())?.ok, cancelled || undefined);
  }
  assert.deepEqual([all("joined"), all("join-returned")], [[], []]);
});

test("a process that closes in the middle of a turn is reported in the best words there are", async () => {
  const cases: [(cli: Puppet) => void, string][] = [
    [
      (cli) => cli.close(0),
      "The CLI exited without a completed turn. Send another message to recover the saved session.",
    ],
    [(cli) => cli.close(1, "one\ntwo\nthree\nfour\n"), "two three four"],
    [(cli) => cli.close(null), "The agent exited with code SIGKILL."],
    [
      (cli) => {
        cli.print(says.listed(["a"]), says.result());
        cli.close(0);
      },
      "The agent stopped unexpectedly.",
    ],
  ];
  for (const [end, message] of cases) {
    const { agent, cli, sent, errors, all } = await puppetEngine().begin(CHAT);
    await agent.join({ id: "j1", text: "Also" });
    end(cli);
    assert.deepEqual([(await sent).error, errors()], [message, [message]]);
    assert.equal(all("join-returned")[0]?.reason, "closed");
  }
});

test("an answer that comes after the time limit does not make the turn good", async () => {
  const { begin, clock } = puppetEngine();
  const { cli, sent } = await begin({ ...CHAT, timeoutMs: 5000 });
  await clock.turn(5000);
  cli.print(...ANSWER);
  cli.close(null);
  assert.deepEqual([(await sent).error, cli.signals], ["timeout", ["SIGKILL"]]);
});
