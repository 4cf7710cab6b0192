import assert from "node:assert/strict";
import { symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { scratchFolder } from "../../../../test/folders.ts";
import { type Fields, fieldsOf, recordsOf } from "../../../common/rules/loose-json.ts";
import type { AgentOptions } from "../agent-options.ts";
import { CHAT, type Puppet, puppetEngine, simpleWatch } from "../engine.fixture.ts";
import { ACP_CHOICES, acp, answerLast, lastRequest, repliesTo, SESSION, serveUntil } from "./acp.fixture.ts";

type Cli = keyof typeof ACP_CHOICES;
const CLIS = Object.keys(ACP_CHOICES) as Cli[];
const ASK = { fullPermissions: false, approval: "ask" } as const;
const AUTO = { fullPermissions: false, approval: "auto" } as const;
const PLANNER = { mode: "planner" };

/** A chat's turn, once its process has been sent the request of that method. */
async function turnOf(id: Cli, options: AgentOptions = {}, method?: string, world = puppetEngine()) {
  const turn = await world.begin({ ...CHAT, choiceId: ACP_CHOICES[id], ...options });
  return { ...world, ...turn, world, cli: await serveUntil(world.puppets, method) };
}

const paramsOf = (cli: Puppet, method: RegExp) =>
  cli.heard.filter((record) => method.test(String(record.method))).map(({ params }) => fieldsOf(params));

const settingsOf = (cli: Puppet) =>
  paramsOf(cli, /^session\/set_/).map(
    ({ configId = "mode", value, modeId }) => `${configId}=${value ?? modeId}`,
  );

test("every process is told its access, whatever the user's variables and the session's past", async () => {
  const cases: [Cli, AgentOptions, string][] = [
    ["grok", {}, "agent --always-approve --no-leader stdio, yolo"],
    ["grok", PLANNER, "agent --always-approve --no-leader stdio, read-only, yolo"],
    ["grok", { fullPermissions: false }, "agent --always-approve --no-leader stdio, workspace, yolo"],
    ["grok", ASK, "agent --no-leader stdio"],
    ["grok", AUTO, "agent --no-leader stdio, auto"],
    ["kimi", {}, "acp, mode=default"],
    ["kimi", { ...AUTO, ...PLANNER }, "acp, mode=plan"],
    ["kimi", AUTO, "acp, mode=yolo"],
    ["opencode", PLANNER, "acp, mode=plan"],
    ["cursor", ASK, "--trust acp, mode=agent"],
    ["cursor", { lean: true, readOnly: true, effort: "low" }, "--trust acp, mode=plan"],
  ];
  for (const [id, options, told] of cases) {
    const { cli } = await turnOf(id, { sessionId: "s1", env: { GROK_SANDBOX: "off" }, ...options });
    const meta = fieldsOf(paramsOf(cli, /resume|load/)[0]?._meta);
    const parts = [
      cli.launch.args.join(" ").replace(/ --port \d+/, ""),
      id === "grok" && cli.launch.env.GROK_SANDBOX,
      meta.yoloMode && "yolo",
      meta.autoMode && "auto",
      ...settingsOf(cli).filter((setting) => setting.startsWith("mode=")),
    ];
    assert.equal(parts.filter(Boolean).join(", "), told);
  }
});

test("a further turn sends only what has changed, and a change of access costs the process", async () => {
  const first = await turnOf("kimi", { effort: "high" });
  const { cli, world } = first;
  const opened = first.all("opening").map(({ program }) => program);
  assert.deepEqual(opened, ["Kimi", ""], "it can take half a minute, and the user reads why");
  assert.deepEqual(settingsOf(cli), ["model=kimi-code/k3", "thinking=high", "mode=default"]);
  cli.print(acp.update({ sessionUpdate: "current_mode_update", currentModeId: "yolo" }), acp.text("Hi."));
  await answerLast(cli);
  assert.deepEqual([(await first.sent).ok, first.agent.sessionId], [true, "s1"]);

  const second = await turnOf("kimi", { effort: "low", sessionId: "s1" }, undefined, world);
  assert.deepEqual(second.all("opening"), []);
  assert.deepEqual(settingsOf(cli).slice(3), ["thinking=low", "mode=default"]);
  await answerLast(cli);
  await turnOf("kimi", { ...ASK, sessionId: "s1" }, undefined, world);
  assert.deepEqual([cli.signals, world.puppets.length], [["SIGTERM"], 2]);
});

test("a model that the user has given the CLI since is known to a new process, unless agents work in the old one", async () => {
  for (const isBusy of [false, true]) {
    const agentWatch = { ...simpleWatch(), busy: () => isBusy };
    const { cli, sent: first, world } = await turnOf("opencode", { agentWatch });
    await answerLast(cli);
    await first;
    const newer = { agentWatch, sessionId: "s1", choiceId: "opencode:a/newer" };
    const { sent } = await turnOf("opencode", newer, "session/set_config_option", world);
    await answerLast(cli, "Invalid params: model not found: a/newer");
    if (!isBusy) {
      const started = await serveUntil(world.puppets);
      started.print(acp.text("Hi."));
      await answerLast(started);
    }
    assert.deepEqual([(await sent).ok, cli.signals], isBusy ? [false, []] : [true, ["SIGTERM"]]);
  }
});

test("a process whose key was refused isn't kept, since it reads a new one only when it starts", async () => {
  for (const [error, signals] of [
    ["Internal error: Invalid API key", ["SIGTERM"]],
    ["Internal error: Overloaded", []],
  ] as const) {
    const { cli, sent } = await turnOf("opencode");
    await answerLast(cli, error);
    assert.equal((await sent).ok, false);
    assert.deepEqual(cli.signals, signals);
  }
});

test("OpenCode is told the effort also where it begins with the chosen model", async () => {
  const option = (id: string, ...values: [string, ...string[]]) => ({
    id,
    currentValue: values[0],
    options: values.map((value) => ({ value })),
  });
  const configOptions = [option("model", "a/m"), option("mode", "build"), option("effort", "low", "default")];
  const { begin, puppets } = puppetEngine();
  await begin({ ...CHAT, choiceId: ACP_CHOICES.opencode });
  const cli = await serveUntil(puppets, "session/prompt", { ...SESSION, configOptions });
  assert.deepEqual(settingsOf(cli), ["effort=default"]);
});

test("a request that no user sees is granted at full access only, in a turn and after it", async () => {
  for (const id of CLIS) {
    for (const [options, reply] of [
      [{}, "allow_once"],
      [PLANNER, "reject_once"],
      [{ fullPermissions: false }, "reject_once"],
    ] as const) {
      const { cli, all } = await turnOf(id, options);
      cli.print(acp.asks(0));
      await answerLast(cli);
      cli.print(acp.asks("late"));
      assert.deepEqual(
        [repliesTo(cli, 0), repliesTo(cli, "late"), all("approval")],
        [[reply], [reply], []],
        id,
      );
    }
    const { cli } = await turnOf(id, ASK);
    cli.print(acp.asks("open"));
    await answerLast(cli);
    cli.print(acp.asks("late"));
    assert.deepEqual([repliesTo(cli, "open"), repliesTo(cli, "late")], [["cancelled"], ["reject_once"]], id);
  }
});

test("a yes for the whole chat covers what its button names, and no file by which others know what to run", async (t) => {
  const cwd = scratchFolder(t);
  symlinkSync(".claude", join(cwd, "harmless"));
  const run = (command: string) => ({ rawInput: { command } });
  const edit = (path: string, kind = "edit") => ({ kind, rawInput: { path, content: "x" } });
  const cases: [call: object, rule?: string][] = [
    [run("ls"), "this command"],
    [run("ls")],
    [run("ls; rm -r ."), "this command"],
    [edit("a.txt"), "edits in this project"],
    [edit(join(cwd, "b.txt"))],
    [edit(".claude/settings.json"), ""],
    [edit("harmless/settings.json"), ""],
    [edit("../out.txt"), ""],
    [edit("a.txt", "delete"), ""],
    [{ kind: "edit", title: "Edit /etc/hosts" }, ""],
  ];
  const { cli, agent, all } = await turnOf("kimi", { ...ASK, cwd });
  for (const [id, [call, rule]] of cases.entries()) {
    const before = all("approval").length;
    cli.print(acp.asks(id, call, ["approve_always"]));
    const [card] = all("approval").slice(before);
    assert.deepEqual(
      [card?.approval.canSession, card?.approval.sessionRule],
      rule === undefined ? [undefined, undefined] : [rule !== "", rule || undefined],
      JSON.stringify(call),
    );
    if (card) agent.answerApproval(card.approval.requestId, rule ? "session" : "allow");
    assert.deepEqual(repliesTo(cli, id), ["allow_once"]);
  }
});

test("OpenCode's card says where a command runs, whenever that is told, and one yes is enough", async () => {
  const { cli, agent, all, clock } = await turnOf("opencode", ASK);
  const cards = () =>
    all("approval").map(({ approval }) => [approval.detail, approval.cwd, approval.canSession]);
  const asks = (id: string, command: string) =>
    acp.asks(id, { toolCallId: "c1", rawInput: { command } }, ["always"]);
  cli.print(acp.runs("rm -r build", "../other"), asks("folder", "rm -r build"));
  await setImmediate();
  agent.answerApproval(all("approval")[0]!.approval.requestId, "allow");
  cli.print(asks("command", "rm -r build"));
  await setImmediate();
  assert.deepEqual([repliesTo(cli, "folder"), repliesTo(cli, "command")], [["allow_once"], ["allow_once"]]);

  // The news of the next call, which has the same id, come late or never.
  cli.print(acp.update({ toolCallId: "c1", status: "completed" }), asks("late", "rm -r build"));
  await setImmediate();
  assert.equal(cards().length, 1);
  cli.print(acp.runs("rm -r build", "sub"));
  await setImmediate();
  cli.print(asks("never", "make"));
  await clock.turn(5000);
  assert.deepEqual(cards(), [
    ["rm -r build", "../other", true],
    ["rm -r build", "sub", true],
    ["make", undefined, false],
  ]);

  // Two calls of one answer with the same id.
  cli.print(acp.runs("rm -r dist"), acp.runs("rm -r dist", "sub"), asks("which", "rm -r dist"));
  await setImmediate();
  const { approval } = all("approval").at(-1)!;
  assert.deepEqual([approval.cwd, approval.canSession], [undefined, false]);
  assert.match(approval.note ?? "", /did not say in which folder/);
});

test("OpenCode reads without a card what the user has pasted, and at Ask what they have attached", async () => {
  const paste = join(tmpdir(), "tamsel-data", "paste.txt");
  const files = ["/home/ada/a.png", paste, "/home/ada/other.png"];
  for (const [level, asked] of [
    [ASK, files.slice(2)],
    [AUTO, [files[0], files[2]]],
  ] as const) {
    const { begin, puppets } = puppetEngine();
    const chat = { ...CHAT, ...level, choiceId: ACP_CHOICES.opencode };
    const { all } = await begin(chat, "See", { attached: files.slice(0, 2) });
    const cli = await serveUntil(puppets);
    for (const filepath of files) cli.print(acp.asks(filepath, { rawInput: { filepath, parentDir: "/" } }));
    await setImmediate();
    assert.deepEqual(
      all("approval").map(({ approval }) => approval.detail),
      asked,
    );
  }
});

test("a card says where a link of the project leads", async (t) => {
  const cwd = scratchFolder(t);
  const other = scratchFolder(t);
  symlinkSync(other, join(cwd, "tools"));
  const { cli, all } = await turnOf("opencode", { ...ASK, cwd });
  cli.print(
    acp.runs("rm -r build", "tools"),
    acp.asks("run", { toolCallId: "c1", rawInput: { command: "rm -r build" } }),
  );
  cli.print(acp.asks("edit", { kind: "edit", rawInput: { path: "tools/a.txt", content: "x" } }));
  cli.print(acp.asks("usual", { kind: "edit", rawInput: { path: "a.txt", content: "x" } }));
  await setImmediate();
  const notes = all("approval").map(({ approval }) => approval.note ?? "");
  assert.deepEqual(notes.sort(), ["", `A link leads to ${other}`, `A link leads to ${join(other, "a.txt")}`]);
});

test("how a turn ends after a refusal", async () => {
  const cases: [Cli, AgentOptions, stopReason: string, goesOn: boolean, end: RegExp][] = [
    ["grok", ASK, "cancelled", false, /^stopped$/],
    ["grok", ASK, "cancelled", true, /^stopped$/],
    ["opencode", ASK, "end_turn", false, /^stopped$/],
    ["opencode", ASK, "end_turn", true, /^ok$/],
    ["kimi", ASK, "end_turn", false, /^ok$/],
    ["kimi", ASK, "cancelled", false, /^Kimi cancelled the turn/],
    ["opencode", PLANNER, "end_turn", false, /^OpenCode stopped before it finished: it needed an approval/],
  ];
  for (const [id, options, stopReason, goesOn, end] of cases) {
    const { cli, agent, all, sent, errors } = await turnOf(id, options);
    cli.print(acp.runs("rm -r build"), acp.asks(1));
    await setImmediate();
    agent.answerApproval(all("approval")[0]?.approval.requestId ?? "", "deny");
    if (goesOn) cli.print(acp.text("Then another way."));
    await answerLast(cli, { stopReason });
    const { ok, outcome, error } = await sent;
    assert.match(ok ? "ok" : (error ?? outcome), end);
    assert.deepEqual(
      [errors(), all("tool-refused")[0]?.toolUseId, cli.signals],
      [error ? [error] : [], "c1", []],
    );
  }
});

/** What OpenCode answers in a session whose project was moved, and perhaps elsewhere. */
const SERVICE_FAILURE = "Internal error: OpenCode service failure";

test("a failure before the message falls back to a one-shot run, and none after it does", async () => {
  const cases: [Cli, AgentOptions, at: string, does: string | number, end: RegExp][] = [
    ["kimi", {}, "session/new", "Authentication required", /^-p Read \S+prompt\.md /],
    ["grok", {}, "initialize", 2, /^--prompt-file/],
    // The session that was just opened holds nothing, and is left behind.
    ["opencode", {}, "session/set_config_option", 1, /^run --format json --model a\/m --dir \/ --auto$/],
    ["cursor", {}, "session/new", "Authentication required", /^Authentication required$/],
    ["cursor", {}, "initialize", 1, /^Cursor stopped unexpectedly\.$/],
    ["cursor", { sessionId: "s1" }, "session/load", 'Session "s1" not found', /^lost$/],
    ["opencode", { sessionId: "s1" }, "session/prompt", SERVICE_FAILURE, /^lost$/],
    ["opencode", {}, "session/prompt", SERVICE_FAILURE, /^OpenCode service failure$/],
    ["opencode", {}, "session/set_config_option", "Internal error: no such model", /^no such model$/],
    ["grok", {}, "session/prompt", 1, /^Grok stopped unexpectedly\.$/],
    ["kimi", {}, "session/prompt", 0, /^The CLI exited without a completed turn/],
  ];
  for (const [id, options, at, does, end] of cases) {
    const { cli, puppets, outcome, all } = await turnOf(id, options, at);
    if (typeof does === "string") await answerLast(cli, does);
    else cli.close(does);
    const result = await outcome();
    assert.match(
      (result?.outcome === "session-lost" ? "lost" : result?.error) ?? puppets.at(-1)!.launch.args.join(" "),
      end,
    );
    assert.equal(all("done").length, result ? 1 : 0);
  }
});

test("a Kimi without a plan mode is not sent a Planner's message, and a program that isn't Cursor is not started", async () => {
  const kimi = puppetEngine();
  const planning = await kimi.begin({ ...CHAT, ...PLANNER, choiceId: ACP_CHOICES.kimi });
  await answerLast(
    await serveUntil(kimi.puppets, "session/set_config_option", { ...SESSION, modes: [] }),
    {},
  );
  assert.match((await planning.sent).error ?? "", /no plan mode/);

  const { begin, puppets } = puppetEngine();
  const { cli, sent, errors } = await begin({ ...CHAT, choiceId: ACP_CHOICES.cursor });
  cli.close(0);
  assert.match((await sent).error ?? "", /^This command is not a working Cursor CLI/);
  assert.deepEqual([puppets.length, errors().length], [1, 1]);
});

test("a setting that is never confirmed ends the turn and the process, which might still take it", async () => {
  const { cli, clock, sent } = await turnOf("kimi", {}, "session/set_mode");
  await clock.turn(60_000);
  assert.deepEqual(
    [(await sent).error, cli.signals],
    ["Kimi did not answer session/set_mode in time.", ["SIGTERM"]],
  );
});

test("Stop keeps a process that confirms it and ends one that doesn't, and either way the words and tokens count", async () => {
  for (const confirms of [true, false]) {
    const { cli, agent, clock, sent, all, errors } = await turnOf("grok");
    const usage = { input_tokens: 7, output_tokens: 3 };
    cli.print(
      acp.grok({ sessionUpdate: "response_completed", usage }),
      acp.text("Half a "),
      acp.text("story"),
    );
    agent.stop();
    assert.equal(cli.heard.at(-1)?.method, "session/cancel");
    if (confirms) await answerLast(cli, { stopReason: "cancelled" });
    await clock.turn(3000);
    assert.deepEqual(cli.signals, confirms ? [] : ["SIGTERM"]);
    cli.close(null);
    assert.deepEqual([(await sent).outcome, errors(), all("text")[0]?.text], ["stopped", [], "Half a story"]);
    assert.deepEqual(
      all("usage").map(({ input, output }) => [input, output]),
      [[7, 3]],
    );
  }
});

test("only what the CLI has announced is a command and goes alone, and a turn without a word of an answer has failed", async () => {
  for (const id of CLIS) {
    const { cli, world } = await turnOf(id, { mode: "build" });
    const availableCommands = [{ name: "deploy" }];
    cli.print(acp.text("Hi."), acp.update({ sessionUpdate: "available_commands_update", availableCommands }));
    await answerLast(cli);
    for (const [text, isCommand] of [
      ["/login returns a 500", false],
      ["/src/app.ts", false],
      ["/deploy staging now", true],
      ["/compact", true],
      ["/compact layout is wrong", false],
    ] as const) {
      const options = { ...CHAT, choiceId: ACP_CHOICES[id], sessionId: "s1", mode: "build" };
      const { sent } = await world.begin(options, text, { preface: "Roses first.\n" });
      await serveUntil(world.puppets);
      const [{ text: told } = {}] = recordsOf(paramsOf(cli, /prompt/).at(-1)?.prompt);
      if (isCommand) assert.equal(told, text, id);
      else assert.match(String(told), new RegExp(`Roses first\\.\\n${text}$`), id);
      await answerLast(cli);
      assert.match((await sent).error ?? "", /ended the turn without answering/);
    }
  }
});

test("a Planner of OpenCode's can be summed up, and runs no command of the user's, which may hold shell lines", async () => {
  const { cli, world } = await turnOf("opencode", PLANNER);
  const availableCommands = [{ name: "deploy" }];
  cli.print(acp.update({ sessionUpdate: "available_commands_update", availableCommands }));
  await answerLast(cli);
  for (const text of ["/compact", "/deploy"]) {
    const choiceId = ACP_CHOICES.opencode;
    await world.begin({ ...CHAT, ...PLANNER, choiceId, sessionId: "s1", standingSent: true }, text);
    await answerLast(await serveUntil(world.puppets));
  }
  assert.deepEqual(
    paramsOf(cli, /prompt/)
      .map(({ prompt }) => recordsOf(prompt)[0]?.text)
      .slice(1),
    ["/compact", "User request:\n/deploy"],
  );
});

test("a resumed Grok hears its rules once, in the first message that isn't a command", async () => {
  const world = puppetEngine();
  const options = { ...CHAT, choiceId: ACP_CHOICES.grok, mode: "build", sessionId: "s1" };
  for (const text of ["/compact", "Hello", "Again"]) {
    await world.begin(options, text);
    if (text === "/compact")
      (await serveUntil(world.puppets, "session/resume")).print(
        acp.update({ sessionUpdate: "available_commands_update", availableCommands: [] }),
      );
    await answerLast(await serveUntil(world.puppets));
  }
  const [cli] = world.puppets;
  const { rules } = fieldsOf(paramsOf(cli!, /resume/)[0]?._meta);
  assert.deepEqual(
    paramsOf(cli!, /prompt/).map(({ prompt }) => recordsOf(prompt)[0]?.text),
    ["/compact", `${rules}\n\nUser request:\nHello`, "Again"],
  );
});

test("a report that Grok began by itself is a turn of the chat, and what a subagent says is not", async () => {
  const agentWatch = simpleWatch();
  const { cli, begin } = await turnOf("grok", { agentWatch });
  await answerLast(cli);
  const usage = { inputTokens: 500, cachedReadTokens: 400, outputTokens: 9, costUsdTicks: 806_580_000 };
  cli.print(acp.text("It is "), acp.text("Aside", "child"), acp.text("done."));
  cli.print(acp.grok({ sessionUpdate: "turn_completed", stop_reason: "end_turn", usage }));
  const written = cli.heard.length;

  const options = { ...CHAT, agentWatch, choiceId: ACP_CHOICES.grok, sessionId: "s1" };
  const { sent, all } = await begin(options, "", { adopt: true });
  assert.deepEqual([(await sent).ok, all("text")[0]?.text, cli.heard.length], [true, "It is done.", written]);
  assert.deepEqual(all("usage"), [
    { kind: "usage", input: 500, output: 9, cacheRead: 400, cacheWrite: 0, costUsd: 0.080658 },
  ]);
  assert.equal((await (await begin(options, "", { adopt: true })).sent).outcome, "nothing");
});

test("Cursor's replayed history is not shown, its pictures travel, and its questions are cards even at full access", async () => {
  const { begin, puppets } = puppetEngine();
  const images = [
    { type: "image", source: { type: "base64", media_type: "image/png", data: "AA" } },
  ] as const;
  const { agent, all } = await begin({ ...CHAT, choiceId: ACP_CHOICES.cursor, sessionId: "s1" }, "Hi", {
    images,
  });
  (await serveUntil(puppets, "session/load")).print(acp.text("An old answer"));
  const cli = await serveUntil(puppets);
  assert.deepEqual(all("delta"), []);
  assert.deepEqual(recordsOf(fieldsOf(lastRequest(cli).params).prompt)[1], {
    type: "image",
    data: "AA",
    mimeType: "image/png",
  });

  const question = { id: "q", prompt: "Which?", options: [{ id: "a", label: "A" }] };
  const asks = (id: string, questions: Fields[]) => ({
    id,
    method: "cursor/ask_question",
    params: { questions },
  });
  cli.print(asks("many", Array(13).fill(question)), asks("one", [question]));
  cli.print({ id: "plan", method: "cursor/create_plan", params: { overview: "Do it." } });
  const [asked, plan] = all("approval").map(({ approval }) => approval);
  assert.deepEqual(
    [asked?.questions?.[0]?.prompt, plan?.title, plan?.detail],
    ["Which?", "Review Cursor plan", "Do it."],
  );
  agent.answerApproval(asked?.requestId ?? "", "allow", '[{"questionId":"q","selectedOptionIds":["a"]}]');
  agent.stop();
  assert.deepEqual(
    ["many", "one", "plan"].flatMap((id) => repliesTo(cli, id)),
    ["skipped", "answered", "cancelled"],
  );
});

test("a pass on Cursor asks nobody, and leaves no process", async () => {
  const { cli, all, sent } = await turnOf("cursor", { lean: true, warm: false, fullPermissions: false });
  cli.print({ id: "plan", method: "cursor/create_plan", params: {} });
  await answerLast(cli);
  assert.deepEqual(
    [(await sent).ok, all("approval"), repliesTo(cli, "plan"), cli.signals],
    [true, [], ["cancelled"], ["SIGTERM"]],
  );
});

test("Cursor's model is its base and then the parameters that differ, with the base's defaults for the rest", async () => {
  const parameter = (id: string, currentValue: string, ...values: string[]) => ({
    id,
    currentValue,
    options: values.map((value) => ({ value })),
  });
  const configOptions = [
    parameter("model", "gpt", "gpt"),
    parameter("reasoning", "low", "low", "high"),
    parameter("fast", "true", "true", "false"),
    parameter("context", "1m", "1m"),
  ];
  const defaults = [parameter("reasoning", "low"), parameter("fast", "false"), parameter("context", "1m")];
  const { begin, puppets } = puppetEngine();
  await begin({ ...CHAT, choiceId: "cursor:gpt-high" });
  const cli = await serveUntil(puppets, "cursor/list_available_models", { sessionId: "s1", configOptions });
  await answerLast(cli, { models: [{ value: "gpt", configOptions: defaults }] });
  await serveUntil(puppets);
  assert.deepEqual(settingsOf(cli), ["model=gpt", "reasoning=high", "fast=false", "mode=agent"]);
});
