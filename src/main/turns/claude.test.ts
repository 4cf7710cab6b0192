/** What the real Claude Code was seen to do, played by its stand-in through the whole domain. */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Action, AgentScript } from "../../../stand-ins/agent-cli/script.ts";
import { openStage } from "../../../stand-ins/stage.ts";
import { until } from "../../../test/until.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { turnsOf } from "../../common/rules/chats/turns.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { agentsFor, given, HAIKU, type OpenAgents, onDisk, openAgents, rowsOf } from "./agents.fixture.ts";

const HOOKED = { hooks: { SessionStart: [{ hooks: [{ command: "echo ran >> hook.txt" }] }] } };

function withClaude(t: TestContext, claude: AgentScript, settings: { user?: object; project?: object } = {}) {
  const stage = openStage();
  const env = { ...process.env, ...stage.env };
  const opened: OpenAgents[] = [];
  t.after(() => Promise.all(opened.map((app) => app.close())));
  const app = agentsFor(t, { env });
  t.after(() => stage.close());
  const login = join(stage.env.HOME!, ".claude");
  stage.play({ claude });
  app.switches.agentApprovalPicker = true;
  writeWhole(join(login, "settings.json"), JSON.stringify(settings.user ?? {}));
  writeWhole(join(app.repoPath, ".claude", "settings.json"), JSON.stringify(settings.project ?? {}));

  return {
    app,
    stage,
    login,
    file(name: string): string | null {
      const path = join(app.repoPath, name);
      return existsSync(path) ? readFileSync(path, "utf8") : null;
    },
    async restart(): Promise<OpenAgents> {
      await (opened.at(-1) ?? app).close();
      opened.push(openAgents(app.folder, { env }));
      return opened.at(-1)!;
    },
  };
}

const closingRows = (chat: ChatAddress) => onDisk(chat).messages.filter((row) => row.kind === "meta");
const lastError = (chat: ChatAddress) => onDisk(chat).messages.findLast((row) => row.kind === "error");

test("the Planner can read, and can use no tool that runs or changes anything", async (t) => {
  const tools = ["Bash", "PowerShell", "Monitor", "CronCreate", "EnterWorktree", "Write", "Grep"];
  const tries = tools.map((tool) => [
    tool,
    [{ tool, input: {}, ifDenied: [{ say: "Refused." }] }, { say: `${tool} ran.` }],
  ]);
  const { app } = withClaude(
    t,
    { replies: Object.fromEntries(tries) },
    { user: { permissions: { allow: tools } } },
  );
  const chat = await app.newChat({ mode: "planner" });
  for (const text of tools) await app.zp.chatSend({ ...chat, text });
  assert.deepEqual(
    rowsOf(onDisk(chat)).filter((row) => row.endsWith(" ran.")),
    ["text: Grep ran."],
  );
});

test("the Planner writes nothing either when Claude has to leave out the app's hook", async (t) => {
  const turns = [[{ write: "written", content: "x" }]];
  const allowing = { user: { permissions: { allow: ["Write"] } } };
  const { app, file } = withClaude(t, { hooksAreOff: true, turns }, allowing);
  await app.zp.chatSend({ ...(await app.newChat({ mode: "planner" })), text: "Plan it" });
  assert.equal(file("written"), null);
});

test("a change of mode reaches the model, and an older Claude without the newer flags still answers", async (t) => {
  const told = ["# Mode: Planner", "# Mode: Build"].map((words) => [words, [{ say: words }]]);
  for (const lacksFlags of [[], ["--forward-subagent-text"]]) {
    const turns = [[{ sayStandingPrompt: true as const }]];
    const { app } = withClaude(t, { lacksFlags, turns, replies: Object.fromEntries(told) });
    const chat = await app.newChat();
    for (const mode of ["planner", "planner", "build", "build", "planner"])
      given(await app.zp.chatSend({ ...chat, text: "Go", settings: { mode } }));
    const answers = rowsOf(onDisk(chat)).filter((row) => row.startsWith("text: "));
    const modes = answers.map((row) => /(?<=# Mode: )\w+/.exec(row)?.[0]);
    assert.deepEqual(modes, ["Planner", undefined, "Build", undefined, "Planner"]);
  }
});

test("Ask asks whatever mode the settings name, and never with a question that can't be answered", async (t) => {
  const permissions = { defaultMode: "acceptEdits" };
  const turns = [
    [
      { tool: "AskUserQuestion", input: { questions: [] } },
      { write: "a.txt", content: "x" },
    ],
  ];
  const { app, file } = withClaude(t, { turns }, { project: { permissions } });
  const chat = await app.newChat({ approvalLevel: "ask" });
  void app.zp.chatSend({ ...chat, text: "Go" });
  const card = async () => (await app.open(chat)).messages.find((row) => row.kind === "approval");
  await until(async () => file("a.txt") || (await card()));
  assert.deepEqual([file("a.txt"), (await card())?.approval.kind], [null, "create"]);
});

test("after a sleep the next message begins in a new process", async (t) => {
  const { app, stage } = withClaude(t, {});
  const wakes: (() => void)[] = [];
  const power = { on: (event: string, listener: () => void) => event === "resume" && wakes.push(listener) };
  Object.assign(app.host.desktop, { power });
  app.rooms.engine.startSteps!.afterWindow!.wakes!();
  const chat = await app.newChat();
  const started: number[] = [];
  async function say(text: string): Promise<void> {
    given(await app.zp.chatSend({ ...chat, text }));
    started.push(stage.calls("claude").filter((call) => call.arguments.includes("--input-format")).length);
  }
  await say("One");
  await say("Two");
  for (const wake of wakes) wake();
  await say("Three");
  assert.deepEqual(started, [1, 1, 2]);
});

test("a lost session is replaced by one that is handed the conversation and the notes, and answers", async (t) => {
  const { app, stage, login, restart } = withClaude(t, {});
  const chat = await app.newChat();
  given(await app.zp.chatSetNotes({ ...chat, notes: "Be brief." }));
  await app.zp.chatSend({ ...chat, text: "The word is plum" });
  const lost = onDisk(chat).sessionId;
  const again = await restart();
  rmSync(join(login, "projects"), { recursive: true });

  for (const text of ["Which word?", "Sure?"]) given(await again.zp.chatSend({ ...chat, text }));

  assert.deepEqual(rowsOf(onDisk(chat)).slice(3, 6), [
    "user: Which word?",
    "text: You said: Which word?",
    "meta",
  ]);
  const [first = "", second = ""] = stage.calls("claude").at(-1)!.input;
  assert.deepEqual(first.match(/You said|Be brief|Which word/g), ["You said", "Be brief", "Which word"]);
  assert.doesNotMatch(second, /plum/);
  assert.ok(!JSON.stringify(onDisk(chat)).includes(lost));
});

test("typing starts nothing in a project that was sent no message, and no hook after only a plan", async (t) => {
  const { app, file, restart } = withClaude(t, {}, { project: HOOKED });
  const chat = await app.newChat({ agentName: "Untitled" });
  const typeIn = async ({ zp }: OpenAgents, mode: string) =>
    (await zp.chatPrewarm({ ...chat, settings: { mode } })).ok;
  assert.deepEqual([await typeIn(app, "build"), await typeIn(app, "planner")], [false, false]);

  await app.zp.chatSend({ ...chat, text: "Explain this code", settings: { mode: "planner" } });
  await until(() => app.events.some(({ kind }) => kind === "renamed"));
  given(await app.zp.chatExport({ ...chat, mode: "summary" }));
  assert.deepEqual([await typeIn(app, "build"), await typeIn(app, "planner")], [true, true]);
  assert.equal(file("hook.txt"), null);

  const build = { ...chat, text: "Build it", settings: { mode: "build" } };
  const { brings } = await app.zp.chatSend(build);
  given(await app.zp.useSettings({ folder: brings!.folder, areUsed: true }));
  await app.zp.chatSend(build);
  await app.zp.chatSend({ ...chat, text: "And now?", settings: { mode: "planner" } });
  assert.equal(await typeIn(await restart(), "build"), true);
  await until(() => file("hook.txt") === "ran\nran\n");
});

test("a project's own settings wait for the user's yes, also for a run by the clock, and a no outlasts a restart", async (t) => {
  const { app, file, restart } = withClaude(t, {}, { project: HOOKED });
  const hello = { ...(await app.newChat()), text: "Hello" };
  given(await app.turns.send(hello, "schedule"));
  const files = [".claude/settings.json"];
  const { repoPath } = app;
  assert.deepEqual((await app.zp.chatSend(hello)).brings, { folder: repoPath, files, areUsed: false });
  given(await app.zp.useSettings({ folder: repoPath, areUsed: false }));
  given(await app.zp.chatSend(hello));
  const { zp } = await restart();
  given(await zp.chatSend(hello));
  assert.equal(file("hook.txt"), null);

  assert.deepEqual(given(await zp.settingsBrought({ repoPath, cwd: repoPath })).files, files);
  given(await zp.useSettings({ folder: repoPath, areUsed: true }));
  given(await zp.chatSend(hello));
  assert.equal(file("hook.txt"), "ran\n");
});

test("an answer counts in the project's worktrees too, whatever their branch brings, and a clone inside has its own", async (t) => {
  const { app, login } = withClaude(t, {});
  const { repoPath } = app;
  const askedIn = async (cwd: string) =>
    (await app.zp.chatSend({ ...(await app.newChat({ cwd })), text: "Hello" })).brings?.folder;
  assert.equal(await askedIn(repoPath), undefined);

  const [clone, worktree] = [join(repoPath, "clone"), join(repoPath, ".worktrees", "fix")];
  for (const folder of [clone, worktree])
    writeWhole(join(folder, ".claude", "settings.json"), JSON.stringify(HOOKED));
  mkdirSync(join(clone, ".git"));
  writeWhole(join(worktree, ".git"), `gitdir: ${join(repoPath, ".git", "worktrees", "fix")}\n`);
  // Codex notes this by itself, without having asked anybody.
  const trusted = `[projects.${JSON.stringify(clone)}]\ntrust_level = "trusted"\n`;
  writeWhole(join(login, "..", ".codex", "config.toml"), trusted);
  assert.deepEqual([await askedIn(worktree), await askedIn(clone)], [repoPath, clone]);
  given(await app.zp.useSettings({ folder: repoPath, areUsed: false }));
  assert.deepEqual([await askedIn(worktree), existsSync(join(worktree, "hook.txt"))], [undefined, false]);

  // The user has said yes there in a terminal.
  const projects = { [clone]: { hasTrustDialogAccepted: true } };
  writeWhole(join(login, "..", ".claude.json"), JSON.stringify({ projects }));
  assert.equal(await askedIn(clone), undefined);
});

test("an agent that can't leave a folder's settings out doesn't start without a yes", async (t) => {
  const app = agentsFor(t);
  writeWhole(join(app.repoPath, ".cursor", "mcp.json"), "{}{");
  const chat = await app.newChat({ coderChoiceId: "cursor:auto" });
  given(await app.zp.useSettings({ folder: app.repoPath, areUsed: false }));
  assert.match(
    (await app.zp.chatSend({ ...chat, text: "Hello" })).error ?? "",
    /^Cursor can't leave out .* project's menu\.$/,
  );
  assert.equal(app.engine.agents.length, 0);
  given(await app.zp.useSettings({ folder: app.repoPath, areUsed: true }));
  given(await app.zp.chatSend({ ...chat, text: "Hello" }));
});

test("naming and a summary use no tool, though the user's settings allow it", async (t) => {
  const lean = [{ run: "ls", ifDenied: [{ say: "no-tool" }] }, { say: "ran-it" }];
  const { app } = withClaude(
    t,
    { lean, replies: { Summarise: lean } },
    { user: { permissions: { allow: ["Bash"] } } },
  );
  const chat = await app.newChat({ agentName: "Untitled" });
  await app.zp.chatSend({ ...chat, text: "Go" });
  assert.equal(
    (await until(() => app.events.find((event) => event.kind === "renamed"))).agentName,
    "no-tool",
  );
  assert.match(given(await app.zp.chatExport({ ...chat, mode: "summary" })).text, /no-tool/);
});

test("a turn's cost and window are its own, though Claude counts the whole session", async (t) => {
  const { app, restart } = withClaude(t, {});
  const chat = await app.newChat();
  await app.zp.chatSend({ ...chat, text: "One" });
  assert.equal(onDisk(chat).contextWindow, 1_000_000);
  await (await restart()).zp.chatSend({ ...chat, text: "Two", settings: { coderChoiceId: HAIKU } });
  assert.deepEqual(
    [onDisk(chat).contextWindow, ...closingRows(chat).map((row) => row.usage?.costUsd)],
    [200_000, 0.01, 0.01],
  );
});

test("a busy service spends no login and moves no chat, and only a backup model that answered is named", async (t) => {
  const { app } = withClaude(t, {
    turns: [
      [{ refuse: "overloaded" }],
      [{ refuse: "too-many-requests" }],
      [{ fallBack: true }, { say: "Here." }],
    ],
  });
  given(await app.zp.profileAdd({ cli: "claude", label: "Work" }));
  const chat = await app.newChat();
  for (const text of ["One", "Two"]) {
    await app.zp.chatSend({ ...chat, text });
    assert.deepEqual(
      lastError(chat)?.limit,
      { cli: "claude", resetText: "", transient: true, spent: [] },
      text,
    );
  }
  given(await app.zp.chatSend({ ...chat, text: "Three" }));
  assert.deepEqual(app.moves, []);
  assert.deepEqual(
    closingRows(chat).map((row) => row.model?.fallback),
    [undefined, undefined, "Sonnet 5 (1M)"],
  );
});

test("a refused key and a missing login are signed out, and a usage limit is spent", async (t) => {
  const { app, stage } = withClaude(t, {});
  const failureOf = async (claude: AgentScript) => {
    const chat = await app.newChat();
    stage.play({ claude });
    await app.zp.chatSend({ ...chat, text: "Go" });
    return lastError(chat);
  };
  assert.equal((await failureOf({ turns: [[{ refuse: "bad-key" }]] }))?.signedOut, "claude");
  assert.equal((await failureOf({ signedOut: true }))?.signedOut, "claude");
  assert.deepEqual((await failureOf({ turns: [[{ refuse: "usage-limit" }]] }))?.limit?.spent, ["claude"]);
});

test("a long command, which Claude reports as a task, can be stopped, and leaves a turn that ends well", async (t) => {
  const { app, stage } = withClaude(t, {
    turns: [
      [{ run: "sleep 600", runsUntil: "never" }],
      [{ run: "npm test", runsUntil: "green" }, { say: "Green." }],
    ],
  });
  const chat = await app.newChat();
  const stopped = app.zp.chatSend({ ...chat, text: "Wait" });
  await until(async () => rowsOf(await app.open(chat)).includes("tool: sleep 600"));
  await app.zp.chatStop(chat);
  assert.deepEqual(await stopped, { ok: false, stopped: true, error: "" });
  stage.release("green");
  given(await app.zp.chatSend({ ...chat, text: "Test" }));
  assert.deepEqual(rowsOf(onDisk(chat)).slice(-3), ["tool: npm test", "text: Green.", "meta"]);
});

test("as root, the refusal of full access is one plain sentence, and the Planner answers", async (t) => {
  const { app } = withClaude(t, { asRoot: true });
  const chat = await app.newChat();
  await app.zp.chatSend({ ...chat, text: "Go" });
  assert.deepEqual(
    rowsOf(onDisk(chat)).filter((row) => row.startsWith("error")),
    [
      "error: Claude Code refuses full access when it runs as root. Start Tamsel as an ordinary user, or choose Planner.",
    ],
  );
  given(await app.zp.chatSend({ ...chat, text: "Go", settings: { mode: "planner" } }));
});

test("whatever ends a turn badly leaves one row in sight", async (t) => {
  const cases: [Action[], RegExp][] = [
    [[{ refuse: "too-many-requests" }], /^Claude Code is busy right now/],
    [[{ refuse: "overloaded" }], /^Claude Code is busy right now/],
    [[{ refuse: "bad-key" }], /^Claude Code is signed out/],
    [[{ retry: true }, { fail: "The request was too large." }], /^The request was too large\.$/],
    // Claude names the backup model.
    [
      [{ fail: "There's an issue with the selected model (claude-sonnet-5). It may not exist." }],
      /^Opus .* is not there, or not for this login\. Choose another model/,
    ],
    [
      [{ retry: true }, { exit: 1, stderr: "at main (cli.js:1)" }],
      /^Claude Code stopped unexpectedly\..*cli\.js:1/s,
    ],
    [[{ refuse: "usage-limit" }], /^Claude Code resets /],
  ];
  const replies = Object.fromEntries(cases.map(([actions], at) => [`Case ${at}`, actions]));
  const { app } = withClaude(t, { replies });
  const shown: string[][] = [];
  for (const text of Object.keys(replies)) {
    const chat = await app.newChat();
    await app.zp.chatSend({ ...chat, text });
    shown.push(turnsOf(onDisk(chat).messages).flatMap(({ items }) => items.map((row) => row.text)));
  }
  assert.deepEqual(
    shown.filter((rows, at) => rows.length !== 1 || !cases[at]![1].test(rows[0]!)),
    [],
  );
});

test("a call that was refused is marked, whether the user or the mode refused it", async (t) => {
  const { app } = withClaude(t, { replies: { Go: [{ tool: "Grep", input: {} }, { run: "rm -r build" }] } });
  const [planner, asking] = [
    await app.newChat({ mode: "planner" }),
    await app.newChat({ approvalLevel: "ask" }),
  ];
  await app.zp.chatSend({ ...planner, text: "Go" });
  const sending = app.zp.chatSend({ ...asking, text: "Go" });
  const card = await until(async () =>
    (await app.open(asking)).messages.find((row) => row.kind === "approval"),
  );
  await app.zp.chatApproval({ ...asking, requestId: card.approval.requestId, decision: "deny" });
  await sending;

  for (const chat of [planner, asking])
    assert.deepEqual(
      onDisk(chat).messages.flatMap((row) => (row.kind === "tool" ? [row.refused] : [])),
      [undefined, true],
    );
});
