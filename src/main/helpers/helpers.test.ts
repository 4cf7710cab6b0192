/** Helpers of a Claude chat, played by the stand-in through the real rooms of an agent. */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import type { AgentScript } from "../../../stand-ins/agent-cli/script.ts";
import { openStage } from "../../../stand-ins/stage.ts";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { isRunning } from "../../../test/processes.ts";
import { until } from "../../../test/until.ts";
import type { HelperMessage } from "../../common/contract/records/chat-message.ts";
import type { Fields } from "../../common/rules/loose-json.ts";
import { MASK } from "../../common/rules/redactor.ts";
import { watchedDisk } from "../chats/chats.fixture.ts";
import { chatPath } from "../chats/disk/chat-paths.ts";
import type { KeptProcess } from "../engine/index.ts";
import {
  agentsFor,
  CODEX,
  given,
  onDisk,
  rowsOf,
  type Script,
  type Surroundings,
} from "../turns/agents.fixture.ts";
import type { Turn } from "../turns/index.ts";
import { helpersBeside } from "./helpers.fixture.ts";

const SCOUT = {
  helper: "Scout",
  background: true,
  steps: [{ run: "ls src" }, { say: "Halfway there." }, { until: "found" }],
  answer: "Three files.",
};

async function withClaude(t: TestContext, claude: AgentScript, surroundings?: Surroundings) {
  const stage = openStage();
  const app = agentsFor(t, { env: { ...process.env, ...stage.env }, ...surroundings });
  t.after(() => stage.close());
  stage.play({ claude });
  const helpers = helpersBeside(app);
  const chat = await app.newChat();
  return {
    app,
    stage,
    helpers,
    chat,
    send: (text: string) => app.zp.chatSend({ ...chat, text }),
    rows: () => rowsOf(onDisk(chat)),
    helperRow: () => onDisk(chat).messages.find((row): row is HelperMessage => row.kind === "agent")!,
    atRest: () => until(() => !app.turns.isWorking(chat.chatId)),
  };
}

test("a background subagent outlives its turn, is listed, and is reported once", async (t) => {
  const { app, stage, helpers, chat, send, rows, helperRow, atRest } = await withClaude(t, {
    replies: { Delegate: [SCOUT, { say: "It is under way." }] },
  });
  given(await send("Delegate"));
  assert.deepEqual(rows(), ["user: Delegate", "agent", "text: It is under way.", "meta"]);
  assert.deepEqual(
    app.turns.work.of(chat.chatId).map(({ kind }) => kind),
    ["agent"],
  );
  const [view] = helpers.list();
  assert.deepEqual([view?.name, view?.running, view?.messageId], ["Scout", true, helperRow().id]);
  const waits = app.events.findLast((event) => event.kind === "background-wait");
  assert.deepEqual(waits?.items, [{ name: "Scout", shell: false, startedAt: view?.startedAt }]);
  const stepsOf = () => app.zp.chatAgentSteps({ chatId: chat.chatId, messageId: helperRow().id });
  const log = await until(async () => {
    const { log } = given(await stepsOf());
    return log?.note ? log : null;
  });
  assert.deepEqual([log.steps.map(({ detail }) => detail), log.note], [["ls src"], "Halfway there."]);

  stage.release("found");
  await until(() => rows().length > 6);
  await atRest();
  assert.deepEqual(rows().slice(1), [
    "agent: Three files.",
    "text: It is under way.",
    "meta",
    'user: Background agent "Scout" finished',
    "text: Scout reports: Three files.",
    "meta",
  ]);
  assert.deepEqual([helperRow().done, helperRow().failed, helperRow().steps?.length], [true, "", 1]);
  assert.deepEqual(given(await stepsOf()).log, null);
  assert.equal(
    stage.calls("claude").filter(({ input }) => input.some((line) => line.includes("Delegate"))).length,
    1,
  );
});

test("what the app's end cut off in the background is told of, to the user and once to the agent", async (t) => {
  const build = { task_id: "build", task_type: "local_bash", description: "Build" };
  const listed = { type: "system", subtype: "background_tasks_changed", tasks: [build] };
  const cases = [
    [SCOUT, "The subagent “Scout” was stopped when Tamsel closed."],
    [{ print: listed }, "The background command “Build” was stopped when Tamsel closed."],
  ] as const;
  for (const [work, cut] of cases) {
    const { app, stage, helpers, chat, send, rows, atRest } = await withClaude(t, {
      replies: { Delegate: [work, { say: "It is under way." }], Look: [{ say: "I look myself." }] },
    });
    given(await send("Delegate"));
    helpers.quitSteps?.stopWork?.["background agents"]?.();
    await app.chats.saveAll();
    assert.equal(rows().at(-1), `error: ${cut}`);
    app.turns.endChatProcesses(chat);
    for (const text of ["Look", "Look again"]) {
      given(await send(text));
      await atRest();
    }
    const told = stage.calls("claude").flatMap(({ input }) => input.filter((line) => line.includes(cut)));
    assert.equal(told.length, 1);
  }
});

test("background work that ended with its agent is told of, unless the answer that began it was stopped or taken out", async (t) => {
  const command = { task_id: "dev", task_type: "local_bash", description: "npm run dev" };
  const system = (subtype: string, more: object) => ({ print: { type: "system", subtype, ...more } });
  const listed = system("background_tasks_changed", { tasks: [command] });
  const scout = { task_id: "scout", task_type: "local_agent", description: "Scout", is_backgrounded: true };
  const open = () =>
    withClaude(t, {
      replies: {
        Hello: [{ say: "Hello." }],
        Wait: [listed, { say: "I wait." }, { hang: true }],
        Serve: [listed, { say: "It runs." }],
        // The subagent has answered, and rests beside the command that it leaves.
        Delegate: [
          system("task_started", scout),
          system("background_tasks_changed", { tasks: [scout, { ...command, parent_task_id: "scout" }] }),
          system("task_notification", { task_id: "scout", status: "completed" }),
          { say: "It runs." },
        ],
      },
    });
  type Opened = Awaited<ReturnType<typeof open>>;

  const kill = async ({ stage, send }: Opened) => {
    given(await send("Serve"));
    for (const pid of stage.pids("claude")) process.kill(pid, "SIGKILL");
  };
  const stop = async ({ app, chat, send }: Opened) => {
    const turn = send("Wait");
    await until(() => app.events.some((event) => event.kind === "delta" && event.text.includes("wait")));
    given(await app.zp.chatStop(chat));
    await turn;
  };
  const stopLater = async (opened: Opened) => {
    given(await opened.send("Serve"));
    await stop(opened);
  };
  const leaveFolder = async ({ app, chat, send }: Opened) => {
    given(await send("Delegate"));
    app.turns.endChatProcesses(chat);
  };
  const edit = async ({ app, chat, send }: Opened, index: number) => {
    for (const text of ["Serve", "Hello"]) given(await send(text));
    const { id } = onDisk(chat).messages.filter(({ role }) => role === "user")[index]!;
    given(await app.zp.chatRewind({ ...chat, messageId: id }));
    given(await send("Hello again"));
  };

  const cut = "error: The background command “npm run dev” was stopped along with its agent.";
  const cutScout = "error: The subagent “Scout” was stopped along with its agent.";
  const served = ["user: Serve", "text: It runs.", "meta"];
  for (const [act, left] of [
    [kill, [...served, cut]],
    [leaveFolder, ["user: Delegate", ...served.slice(1), cutScout]],
    [stopLater, [...served, "user: Wait", "text: I wait.", cut, "meta"]],
    [stop, ["user: Wait", "text: I wait.", "meta"]],
    [(opened: Opened) => edit(opened, 1), [...served, cut, "user: Hello again", "text: Hello.", "meta"]],
    [(opened: Opened) => edit(opened, 0), ["user: Hello again", "text: Hello.", "meta"]],
  ] as const) {
    const opened = await open();
    await act(opened);
    await until(() => opened.helpers.list().every(({ running }) => !running));
    await opened.atRest();
    await opened.app.chats.saveAll();
    assert.deepEqual(opened.rows(), left);
  }
});

test("a subagent that ended within its turn can still be opened from the lists", async (t) => {
  const scout = { helper: "Scout", steps: [{ run: "ls src" }], answer: "Three files." };
  const { helpers, send, helperRow, atRest } = await withClaude(t, {
    replies: { Ask: [scout, { say: "Three, it says." }], "": [{ say: "You are welcome." }] },
  });
  for (const text of ["Ask", "Thanks"]) {
    given(await send(text));
    await atRest();
    const [view] = helpers.list();
    assert.deepEqual([view?.running, view?.messageId], [false, helperRow().id]);
  }
});

test("a subagent whose chat has gone on to another agent is reported by that one", async (t) => {
  const claude = { replies: { Delegate: [SCOUT, { say: "It is under way." }] } };
  for (const isLate of [false, true]) {
    const { app, stage, helpers, chat, send, rows, atRest } = await withClaude(t, claude);
    stage.play({ claude, codex: { replies: { "Three files": [{ say: "The scout found three." }] } } });
    await send("Delegate");
    const { sessionId } = onDisk(chat);
    given(await app.zp.chatSetModels({ ...chat, coderChoiceId: CODEX }));
    given(await send("Take over"));
    const hasBegunToReport = () => app.rooms.engine.hasAdoptable("claude", sessionId, chat.chatId);
    const late = {
      name: "late",
      begin: () => ({ intercept: () => until(hasBegunToReport).then(() => undefined) }),
    };
    if (isLate)
      app.turns.setParticipants([...Object.values(app.turns.participants), helpers.participant, late]);
    stage.release("found");
    await until(() => rows().length > 9);
    await atRest();
    assert.deepEqual(rows().slice(7), [
      'user: Background agent "Scout" finished',
      "text: The scout found three.",
      "meta",
    ]);
    // The old process had begun a report that nobody reads, and so it is ended.
    await until(() => !stage.pids("claude").some(isRunning));
  }
});

test("another agent that was only chosen hears of a subagent with the user's next message", async (t) => {
  const claude = { replies: { Delegate: [SCOUT, { say: "It is under way." }] } };
  const { app, stage, chat, send, rows, helperRow, atRest } = await withClaude(t, claude);
  await send("Delegate");
  given(await app.zp.chatSetModels({ ...chat, coderChoiceId: CODEX }));
  stage.release("found");
  await until(() => helperRow().done);
  await atRest();
  assert.deepEqual([rows().length, stage.calls("codex")], [4, []]);

  given(await send("Take over"));
  assert.match(
    stage
      .calls("codex")
      .flatMap(({ input }) => input)
      .join(),
    /Three files\..*Take over/s,
  );
});

test("a full disk is asked to take a report only now and then", async (t) => {
  const [disk, clock] = [watchedDisk(), turnedClock()];
  const claude = { replies: { Delegate: [SCOUT, { say: "It is under way." }] } };
  const { app, stage, helpers, chat, send, rows } = await withClaude(t, claude, {
    writer: disk.writer,
    clock,
  });
  stage.play({ claude, codex: { replies: { "Three files": [{ say: "The scout found three." }] } } });
  await send("Delegate");
  given(await app.zp.chatSetModels({ ...chat, coderChoiceId: CODEX }));
  given(await send("Take over"));
  let tries = 0;
  const counts = {
    name: "counts",
    begin: ({ address }: Turn) => void (address.chatId === chat.chatId && tries++),
  };
  app.turns.setParticipants([...Object.values(app.turns.participants), helpers.participant, counts]);

  disk.refuses = (file) => (file.startsWith(app.repoPath) ? "ENOSPC" : "");
  stage.release("found");
  await until(() => tries > 0);
  const repoPath = scratchFolder(t);
  given(await app.zp.chatSend({ ...(await app.newChat({ repoPath })), text: "Here" }));
  assert.equal(tries, 1);

  disk.refuses = () => "";
  await clock.turn(60_000);
  await until(() => rows().includes("text: The scout found three."));
});

test("a subagent can be stopped, and its row says so", async (t) => {
  const { app, helpers, send, helperRow, atRest, rows } = await withClaude(t, {
    replies: { Delegate: [SCOUT, { say: "It is under way." }] },
  });
  await send("Delegate");
  const { id } = helpers.list()[0]!;
  given(await app.zp.stopBackgroundAgent(id));
  await until(() => helperRow().done);
  assert.deepEqual([helperRow().failed, helpers.list()[0]?.status], ["stopped", "stopped"]);
  assert.deepEqual(await app.zp.stopBackgroundAgent(id), { ok: false, error: "That agent is not running." });
  assert.deepEqual(await app.zp.stopBackgroundAgent("x"), { ok: false, error: "That agent is gone." });
  await atRest();
  assert.deepEqual(rows().slice(4), [
    'user: Background agent "Scout" stopped',
    "text: Scout reports: Stopped.",
    "meta",
  ]);
});

test("a closed tab waits for its helpers, a quit asks about them, and a deleted chat ends them", async (t) => {
  const { app, stage, helpers, chat, send } = await withClaude(t, {
    replies: { Delegate: [SCOUT, { say: "It is under way." }] },
  });
  await send("Delegate");
  assert.equal(given(await app.zp.chatStop({ ...chat, closeTab: true })).deferred, true);
  assert.deepEqual(helpers.running?.(), { agents: 1, tasks: 0 });
  given(await app.zp.chatDelete(chat));
  await until(() => !stage.pids("claude").some(isRunning));
  assert.deepEqual([helpers.list(), helpers.running?.()], [[], { agents: 0, tasks: 0 }]);
});

test("helpers end when their message is taken back, and when their chat leaves its folder", async (t) => {
  for (const isTakenBack of [true, false]) {
    const { app, stage, helpers, chat, send, rows, atRest } = await withClaude(t, {
      replies: { Delegate: [SCOUT, { say: "It is under way." }], Instead: [{ say: "Done." }] },
    });
    await send("Delegate");
    if (isTakenBack) given(await app.zp.chatRewind({ ...chat, messageId: onDisk(chat).messages[0]!.id }));
    else app.turns.endChatProcesses(chat);
    given(await send("Instead"));
    await atRest();
    assert.deepEqual(rows().slice(-3), ["user: Instead", "text: Done.", "meta"]);
    assert.equal(helpers.list()[0]?.status, "lost");
    await until(() => stage.pids("claude").filter(isRunning).length === 1);
  }
});

test("the row of a helper that the app did not outlive is closed when its chat is seen again", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  const row = app.chats.appendMessage(chat, {
    role: "assistant",
    kind: "agent",
    name: "Scout",
    text: "",
  });
  helpersBeside(app);
  given(await app.zp.chatProcesses(chat));
  const event = app.events.findLast((event) => event.kind === "message-update");
  assert.deepEqual(
    [event?.message.id, event?.message.kind === "agent" && event.message.stranded],
    [row?.id, true],
  );
});

test("a background helper that a killed app has left is told of as one that a quit stopped", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  given(await app.zp.chatSend({ ...chat, text: "Delegate" }));
  const scout = { role: "assistant", kind: "agent", name: "Scout", text: "" } as const;
  app.chats.appendMessage(chat, scout);
  app.chats.appendMessage(chat, { role: "assistant", kind: "meta", text: "" });
  helpersBeside(app);
  given(await app.zp.chatProcesses(chat));
  await app.chats.saveAll();
  assert.match(rowsOf(onDisk(chat)).at(-1)!, /^error: The subagent “Scout” was stopped/);
});

test("a cloned chat with an open helper says nothing of Tamsel's end", async (t) => {
  const app = agentsFor(t);
  const chat = { repoPath: app.repoPath, chatId: "theirs" };
  const row = (kind: string, more = {}) => ({ id: kind, at: 1, role: "assistant", kind, text: "", ...more });
  const messages = [row("text", { role: "user", text: "Go" }), row("agent", { name: "Scout" }), row("meta")];
  mkdirSync(dirname(chatPath(chat)), { recursive: true });
  writeFileSync(chatPath(chat), JSON.stringify({ id: chat.chatId, messages }));
  helpersBeside(app);
  given(await app.zp.chatProcesses(chat));
  assert.deepEqual(rowsOf(await app.open(chat)), ["user: Go", "agent", "meta"]);
});

test("in a turn, a row is finished by its first answer or closed with the turn, and shows no secret", async (t) => {
  const app = agentsFor(t);
  helpersBeside(app);
  const chat = await app.newChat();
  const secret = "sk-live-4242424242";
  given(await app.zp.envSet({ ...chat, name: "API_TOKEN", value: secret }));
  const usage = { tokens: 70, tools: 0, durationMs: 9 };
  const result = (status: string, text: string) =>
    ({ kind: "agent-result", agentId: "task-1", toolUseId: "", status, text, usage }) as const;
  app.engine.next.push((agent) =>
    agent.tell(
      { kind: "agent-start", agentId: "call-1", name: `Scout ${secret}`, askedTo: secret },
      { kind: "agent-start", agentId: "call-2", name: "Lost", askedTo: "" },
      { kind: "agent-task", agentId: "task-1", toolUseId: "call-1", name: "Scout", background: true },
      { kind: "tool-result", toolUseId: "call-1", text: "", usage: null, launched: true },
      { kind: "agent-delta", agentId: "call-1", tool: "Read", detail: secret },
      result("failed", `First ${secret}`),
      result("completed", "Again"),
    ),
  );
  await app.zp.chatSend({ ...chat, text: "Go" });
  const rows = onDisk(chat).messages.filter((row) => row.kind === "agent");
  assert.deepEqual(
    rows.map(({ name, text, failed, stranded, tools }) => [name, text, failed, stranded, tools]),
    [
      [`Scout ${MASK}`, `First ${MASK}`, "failed", undefined, 1],
      ["Lost", "", undefined, true, 0],
    ],
  );
  assert.doesNotMatch(JSON.stringify([onDisk(chat), app.events]), /sk-live/);
});

interface PuppetPlan {
  prepare?(dataDir: string): void;
  /** What the process prints after the engine has ended the first turn, and before the chat has. */
  atOnce?: object[];
}

/** A chat whose agent is scripted, on a process that prints what the test says. */
async function withPuppet(t: TestContext, { prepare = () => {}, atOnce = [] }: PuppetPlan = {}) {
  const clock = turnedClock();
  const app = agentsFor(t, { clock });
  prepare(app.host.dataDir);
  const helpers = helpersBeside(app);
  const chat = await app.newChat();
  const process = { process: { usable: true, kill() {} }, pendingLines: [], sessionId: "thread-1" };
  const entry = process as unknown as KeptProcess;
  const print = (...records: object[]) => {
    for (const record of records) entry.tap?.(record as Fields);
  };
  const scout = { type: "system", task_id: "t1", task_type: "local_agent", description: "Scout" };
  const starts: Script = (agent) => {
    agent.options.agentWatch?.attach(entry);
    print({ ...scout, subtype: "task_started", tool_use_id: "call-1", is_backgrounded: true });
    agent.tell(
      { kind: "session", sessionId: "thread-1" },
      { kind: "agent-start", agentId: "call-1", name: "Scout", askedTo: "" },
      { kind: "agent-task", agentId: "t1", toolUseId: "call-1", name: "Scout", background: true },
    );
    entry.watch!.released();
    print(...atOnce);
    return undefined;
  };
  app.engine.next.push(starts);
  given(await app.zp.chatSend({ ...chat, text: "Go" }));
  const address = { ...chat, messageId: helpers.list()[0]!.messageId };
  return { app, clock, chat, address, entry, print, scout };
}

test("a report that its CLI begins before the running turn has ended follows that turn, and names the helper", async (t) => {
  const { app, chat, entry, print, scout } = await withPuppet(t);
  const { engine } = app;
  let stillToCome: unknown;
  engine.next.push(
    () => {
      print({ ...scout, subtype: "task_notification", status: "completed", summary: "Three." });
      engine.adoptable.add(chat.chatId);
      entry.watch!.wantsTurn();
      return undefined;
    },
    (agent) => {
      engine.adoptable.delete(chat.chatId);
      stillToCome = app.chats.stateOf(chat.chatId, "background-wait")?.items ?? [];
      return agent.tell({ kind: "text", text: "The scout found three." });
    },
  );
  given(await app.zp.chatSend({ ...chat, text: "And?" }));
  await until(() => rowsOf(onDisk(chat)).includes("text: The scout found three."));
  assert.deepEqual(
    rowsOf(onDisk(chat)).filter((row) => row.startsWith("user")),
    ["user: Go", "user: And?", 'user: Background agent "Scout" finished'],
  );
  assert.deepEqual(stillToCome, [], "no further report would end the turn's wait for a job");
});

test("a thread beside a helper's is told that the helper still works", async (t) => {
  const { app, chat } = await withPuppet(t);
  app.engine.heldOtherwise.add(chat.chatId);
  for (const briefing of [
    'Still running in the background of this conversation, whatever a notice says: "Scout".',
    "",
  ]) {
    given(await app.zp.chatSend({ ...chat, text: "And?" }));
    assert.equal(app.engine.last.prompt.split(" You can't")[0], briefing || "And?");
  }
});

test("Codex: a helper that a Planner left working and one that was started beside it both finish, and are reported in turns like those", async (t) => {
  const app = agentsFor(t);
  const { engine } = app;
  const helpers = helpersBeside(app);
  const chat = await app.newChat({ coderChoiceId: CODEX });
  const process = (sessionId: string, mode: string) =>
    ({
      process: { usable: true },
      pendingLines: [],
      sessionId,
      firstAccess: { mode },
    }) as unknown as KeptProcess;
  const processes = [process("planner", "planner"), process("builder", "build")] as const;
  const item = (threadId: string, agentThreadId: string, kind: string) => ({
    method: "item/completed",
    params: { threadId, item: { type: "subAgentActivity", kind, agentThreadId, agentPath: agentThreadId } },
  });
  for (const entry of processes) {
    const { sessionId } = entry;
    engine.next.push((agent) => {
      agent.tell({ kind: "session", sessionId });
      agent.options.agentWatch?.attach(entry);
      entry.tap?.(item(sessionId, `${sessionId}'s`, "started"));
      entry.watch!.released();
      return undefined;
    });
    given(await app.zp.chatSend({ ...chat, text: "Delegate" }));
    engine.heldOtherwise.add(chat.chatId);
  }
  assert.deepEqual(
    processes.map((entry) => entry.watch?.busy()),
    [true, true],
    "neither process is ended for the other's sake",
  );

  const reported = () => rowsOf(onDisk(chat)).filter((row) => row.startsWith("user: Background"));
  for (const [index, { sessionId, tap, firstAccess }] of processes.entries()) {
    await app.zp.chatSetModels({ ...chat, mode: index === 0 ? "build" : "planner" });
    tap?.(item(sessionId, `${sessionId}'s`, "completed"));
    // A process that waits for its next turn ends after a while, and may do so before the chat is free.
    tap?.();
    await until(() => reported().length > index && !app.turns.isAnswering(chat.chatId));
    assert.equal(engine.last.options.mode, firstAccess?.mode);
  }
  assert.deepEqual(reported(), [
    `user: Background agent "planner's" finished`,
    `user: Background agent "builder's" finished`,
  ]);
  assert.deepEqual(
    helpers.list().map(({ status }) => status),
    ["completed", "completed"],
  );
  await until(() => app.turns.work.all.length === 0);
});

test("only a chat's twenty newest ended helpers stay in the lists", async (t) => {
  const clock = turnedClock();
  const app = agentsFor(t, { clock });
  const helpers = helpersBeside(app);
  const chat = await app.newChat();
  const entry = {
    process: { usable: true },
    pendingLines: [],
    sessionId: "thread-1",
  } as unknown as KeptProcess;
  app.engine.next.push(async (agent) => {
    agent.options.agentWatch?.attach(entry);
    for (let index = 0; index < 25; index++) {
      const task = {
        type: "system",
        task_id: `h${index}`,
        task_type: "local_agent",
        description: `h${index}`,
      };
      entry.tap?.({ ...task, subtype: "task_started" });
      if (index > 0) entry.tap?.({ ...task, subtype: "task_notification", status: "completed" });
      await clock.turn(1);
    }
    assert.deepEqual(
      helpers
        .list()
        .slice(0, 2)
        .map(({ name }) => name),
      ["h0", "h5"],
    );
    return undefined;
  });
  given(await app.zp.chatSend({ ...chat, text: "Go" }));
});

test("a helper's steps and its answer are kept that come while its turn is being closed", async (t) => {
  const by = (block: object) => ({
    type: "assistant",
    parent_tool_use_id: "call-1",
    message: { content: [block] },
  });
  const atOnce = [
    by({ type: "tool_use", id: "call-2", name: "Bash", input: { command: "ls src" } }),
    { type: "system", subtype: "task_notification", task_id: "t1", status: "completed", summary: "Three." },
  ];
  const { app, address } = await withPuppet(t, { atOnce: atOnce.slice(0, 1) });
  const { log } = given(await app.zp.chatAgentSteps(address));
  assert.deepEqual(
    log?.steps.map(({ detail }) => detail),
    ["ls src"],
  );

  const { chat } = await withPuppet(t, { atOnce });
  assert.ok(rowsOf(onDisk(chat)).includes("agent: Three."));
});

test("a helper of an earlier thread is reported by the agent of the present one", async (t) => {
  const { app, chat, entry, print, scout } = await withPuppet(t);
  const { engine } = app;
  // As after a change of login.
  app.chats.updateChat(chat, { sessionId: "thread-2" });
  const next = { process: { usable: true }, pendingLines: [], sessionId: "thread-2" };
  engine.next.push((agent) => {
    agent.options.agentWatch?.attach(next as unknown as KeptProcess);
    return undefined;
  });
  given(await app.zp.chatSend({ ...chat, text: "And?" }));
  print({ ...scout, subtype: "task_notification", status: "completed", summary: "Three." });
  engine.adoptable.add(chat.chatId);
  entry.watch!.wantsTurn();
  await until(() => /Background agent "Scout" finished\. Its final message:\nThree/.test(engine.last.prompt));
  assert.deepEqual([engine.last.sendOptions.adopt ?? false, engine.adoptable.size], [false, 0]);
});

test("when a process dies with more than twenty helpers, no row goes on working", async (t) => {
  const app = agentsFor(t);
  helpersBeside(app);
  const chat = await app.newChat();
  const process = { process: { usable: true }, pendingLines: [], sessionId: "thread-1" };
  const entry = process as unknown as KeptProcess;
  app.engine.next.push((agent) => {
    agent.options.agentWatch?.attach(entry);
    for (let at = 0; at < 25; at++) {
      const [task_id, tool_use_id] = [`t${at}`, `call-${at}`];
      const start = {
        type: "system",
        subtype: "task_started",
        task_type: "local_agent",
        description: "Scout",
      };
      entry.tap?.({ ...start, task_id, tool_use_id, is_backgrounded: true });
      agent.tell(
        { kind: "agent-start", agentId: tool_use_id, name: "Scout", askedTo: "" },
        { kind: "agent-task", agentId: task_id, toolUseId: tool_use_id, name: "Scout", background: true },
      );
    }
    entry.watch!.released();
    return undefined;
  });
  given(await app.zp.chatSend({ ...chat, text: "Go" }));
  entry.tap?.();
  const rows = (await app.open(chat)).messages.filter((row) => row.kind === "agent");
  assert.deepEqual([rows.length, rows.filter(({ done }) => !done).length], [25, 0]);
});

test("a result that its agent has heard within a turn is waited for only ten seconds more", async (t) => {
  const { app, clock, chat, print, scout } = await withPuppet(t);
  app.engine.next.push((agent) => {
    print({ ...scout, subtype: "task_notification", status: "completed", summary: "Three." });
    return agent.tell({ kind: "text", text: "The scout found three." });
  });
  given(await app.zp.chatSend({ ...chat, text: "And?" }));
  await clock.turn(9000);
  assert.equal(app.turns.work.of(chat.chatId).length, 1);
  given(await app.zp.chatStop({ ...chat, closeTab: true }));
  await clock.turn(1000);
  assert.deepEqual(app.turns.work.of(chat.chatId), []);
  assert.ok(app.log.some((line) => line.endsWith("released after its work")));
  const waits = app.events.flatMap((event) => (event.kind === "background-wait" ? [event.items.length] : []));
  assert.deepEqual(waits, [1, 1, 1, 0]);
});

test("a mailbox that can't be opened keeps no helper from being followed", async (t) => {
  const { app, address, print, scout } = await withPuppet(t, {
    // A folder stands where the file should.
    prepare: (dataDir) => mkdirSync(join(dataDir, "agent-mailbox", "messages.db"), { recursive: true }),
  });
  print({ ...scout, subtype: "task_notification", status: "completed", summary: "Three." });
  const waits = app.events.flatMap((event) => (event.kind === "background-wait" ? event.items : []));
  assert.deepEqual(
    waits.map(({ inTurn, report }) => (inTurn && "in the turn") || (report && "to be reported")),
    ["in the turn", undefined, "to be reported"],
  );
  assert.equal((await app.zp.helperSend({ ...address, id: "note-0001", text: "Hi" })).ok, false);
});

test("a note goes to the helper through its main agent, and only the tool's good answer confirms it", async (t) => {
  const { app, clock, address, print } = await withPuppet(t);
  const statusOf = async (id: string) =>
    given(await app.zp.helperList(address)).messages.find((note) => note.id === id)?.status;
  for (const [id, change, failed, status] of [
    ["note-good", "", false, "delivered"],
    ["note-failed", "", true, "uncertain"],
    ["note-altered", " (please)", false, "uncertain"],
  ] as const) {
    app.engine.next.push((agent) => {
      const quoted = /Message: (".*")$/m.exec(agent.prompt)![1]!;
      const input = { to: "t1", message: JSON.parse(quoted) + change };
      const call = { type: "tool_use", id, name: "SendMessage", input };
      const result = { type: "tool_result", tool_use_id: id, is_error: failed, content: "ok" };
      print(
        { type: "assistant", message: { content: [call] } },
        { type: "user", message: { content: [result] } },
      );
      return undefined;
    });
    given(await app.zp.helperSend({ ...address, id, text: "Also Europe" }));
    await until(async () => {
      await clock.turn(1000);
      return !["waiting", "sending"].includes((await statusOf(id)) ?? "");
    });
    assert.equal(await statusOf(id), status);
    const dismiss = () => app.zp.helperAction({ ...address, id, action: "dismiss" });
    if (status === "uncertain") await until(async () => (await dismiss()).ok);
  }
  app.engine.heldOtherwise.add(address.chatId);
  given(await app.zp.helperSend({ ...address, id: "note-apart", text: "Also Asia" }));
  await until(async () => {
    await clock.turn(1000);
    return (await statusOf("note-apart")) === "failed";
  });
  assert.deepEqual(rowsOf(onDisk(address)).filter((row) => row.startsWith("user: Message")).length, 3);

  const folder = join(app.host.dataDir, "agent-mailbox");
  const written = () => readdirSync(folder).map((name) => readFileSync(join(folder, name), "latin1"));
  assert.match(written().join(), /Also Europe/);
  await app.zp.chatDelete(address);
  assert.doesNotMatch(written().join(), /Also (?:Europe|Asia)/);
});
