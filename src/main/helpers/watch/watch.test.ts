/** What each CLI prints of its helpers, and what is made of it. */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { pathToFileURL } from "node:url";
import { type TurnedClock, turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import type { AgentCli } from "../../../common/contract/records/clis.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import type { KeptProcess } from "../../engine/index.ts";
import { WorkRecord } from "../../turns/running/work-record.ts";
import { codexActivity } from "./clis/codex-helpers.ts";
import { FOLLOWERS } from "./followers.ts";
import { ProcessWatch, type WatchParts } from "./process-watch.ts";
import { reportNote } from "./report-queue.ts";

function watching(cli: AgentCli, clock: TurnedClock = turnedClock(), parts: Partial<WatchParts> = {}) {
  const marks: string[] = [];
  const asked: Fields[] = [];
  const process = {
    process: { usable: true },
    pendingLines: [],
    sessionId: "main",
    answer: { ok: true, result: {} } as object,
    request(body: Fields) {
      asked.push(body);
      return Promise.resolve(this.answer);
    },
  };
  const entry = process as unknown as KeptProcess;
  const work = new WorkRecord(clock, () => {});
  const watch = new ProcessWatch(cli, FOLLOWERS[cli]!, entry, {
    chatId: "chat",
    clock,
    work,
    userStops: {
      markUserStop: (id) => void marks.push(id),
      clearUserStop: () => void marks.pop(),
      wasUserStop: () => false,
    },
    reportError: (_, error) => assert.fail(String(error)),
    onRecord() {},
    onReleased() {},
    onChange() {},
    onOwnTurn() {},
    onCut() {},
    ...parts,
  });
  const { table } = watch;
  return {
    watch,
    work,
    clock,
    marks,
    asked,
    process,
    entry,
    table,
    print: (...records: Fields[]) => {
      for (const record of records) entry.tap!(record);
    },
    seen: () =>
      [...table.helpers.values()].map(({ name, status, answer }) => [name, status, answer].join("|")),
    reports: () => table.reports.all.map(({ name, status, reporter }) => `${name} ${status} ${reporter}`),
  };
}

const system = (subtype: string, more: Fields) => ({ type: "system", subtype, ...more });
const started = (task_id: string, more: Fields = {}) =>
  system("task_started", { task_id, task_type: "local_agent", description: task_id, ...more });
const ended = (task_id: string, status: string, summary = "") =>
  system("task_notification", { task_id, status, summary });
const listed = (...tasks: Fields[]) => system("background_tasks_changed", { tasks });
const shell = (task_id: string, description = "") => ({ task_id, task_type: "local_bash", description });

test("Claude: what is followed, what is reported, and what ends unseen", () => {
  const { print, seen, reports, watch } = watching("claude");
  print(
    started("Scout", { is_backgrounded: true }),
    started("Waited"),
    started("Inner", { owned_by_subagent: true }),
    started("Nested", { parent_task_id: "Scout" }),
    system("task_started", shell("front", "npm test")),
    listed(shell("build"), { task_id: "Scout", task_type: "local_agent" }),
    listed(shell("build", "npm run build"), shell("dev", "npm run dev")),
    ended("Waited", "completed", "Yes."),
    ended("Scout", "odd word", "Three."),
    ended("build", "completed"),
    listed(),
  );
  assert.deepEqual(seen(), [
    "Scout|completed|Three.",
    "Waited|completed|Yes.",
    "npm run build|completed|",
    "npm run dev|stopped|",
  ]);
  assert.deepEqual(reports(), ["Scout completed cli", "npm run build completed cli"]);
  assert.equal(watch.busy(), false);
  // Its own commands may rouse a helper that has answered, and then it answers again.
  print(started("Scout", { is_backgrounded: true }), ended("Scout", "completed", "Four."));
  assert.equal(reports().length, 3);
});

test("Claude: a helper that waits for its own command has reported and still runs, until nothing can rouse it", () => {
  const { print, table, reports, watch, work } = watching("claude");
  const scout = { task_id: "Scout", task_type: "local_agent" };
  const own = { ...shell("build"), parent_task_id: "Scout" };
  const waiting = (...tasks: Fields[]) => ({ ...listed(...tasks), waiting_task_ids: ["Scout"] });
  const goesOn = () => [table.isRunning("Scout"), watch.busy(), work.all.some(({ ending }) => !ending)];
  const begin = [started("Scout", { is_backgrounded: true }), listed(scout, own)];
  print(...begin, ended("Scout", "completed", "It builds."), waiting(own));
  assert.deepEqual(
    [table.reports.take("cli").note, goesOn()],
    ['Background agent "Scout" reported back', [true, true, true]],
  );
  print(waiting(), listed(scout), started("Scout"), ended("Scout", "completed", "Built."), listed());
  assert.deepEqual(
    [table.reports.take("cli").note, goesOn()],
    ['Background agent "Scout" finished', [false, false, false]],
  );

  print(...begin, ended("Scout", "completed", "It builds."), waiting(own), listed());
  assert.deepEqual([reports().length, goesOn()], [3, [false, false, false]]);
  print(...begin, ended("Scout", "stopped"), listed(own));
  assert.equal(table.isRunning("Scout"), false);
});

test("a turn that lets its process go hears nothing of what fails here", () => {
  const faults: unknown[] = [];
  const onReleased = () => {
    throw new Error("No room on the disk.");
  };
  const { watch } = watching("claude", turnedClock(), {
    onReleased,
    reportError: (source, error) => faults.push(`${source}: ${error}`),
  });
  watch.released();
  assert.deepEqual(faults, ["helper-watch: Error: No room on the disk."]);
});

test("a process that was told to end has lost its helpers before it closes", () => {
  const { print, table, process, watch, work } = watching("claude");
  print(started("Scout", { is_backgrounded: true }), listed({ task_id: "Scout" }));
  watch.loseIfEnding();
  assert.equal(table.isRunning("Scout"), true);
  process.process.usable = false;
  watch.loseIfEnding();
  assert.deepEqual([table.helpers.get("Scout")?.lost, watch.busy(), work.all], [true, false, []]);
});

test("Codex: by its notes or by the calls of its main agent, and never twice what that has heard", () => {
  const { print, seen, reports, watch, table } = watching("codex");
  const on = (threadId: string, method: string, more: Fields = {}) => ({
    method,
    params: { threadId, ...more },
  });
  const note = (kind: string, agentThreadId = "t1") =>
    on("main", "item/completed", {
      item: { type: "subAgentActivity", id: "c1", kind, agentThreadId, agentPath: "/root/mango" },
    });
  const call = (tool: string, status: string) =>
    on("main", "item/completed", {
      item: {
        type: "collabAgentToolCall",
        id: "c2",
        tool,
        prompt: "Count  the files",
        receiverThreadIds: ["t2"],
        agentsStates: { t2: { status } },
      },
    });
  const says = (threadId: string, text: string) =>
    on(threadId, "item/completed", { item: { type: "agentMessage", text } });
  const done = (threadId: string, status = "completed") =>
    on(threadId, "turn/completed", { turn: { status } });
  print(note("started"), says("t1", "Half."), note("interacted"), done("t1"));
  assert.deepEqual(seen(), ["mango|running|Half."]);
  const total = { totalTokens: 5000, cachedInputTokens: 4000 };
  for (const count of [{ totalTokens: 9000 }, total, { totalTokens: 9500 }])
    print(on("t1", "thread/tokenUsage/updated", { tokenUsage: { total: count } }));
  assert.deepEqual([table.helpers.get("t1")?.tokens, table.helpers.get("t1")?.tokenBasis], [1000, "new"]);
  print(note("completed"), call("spawnAgent", "pendingInit"), says("t2", "Three."), done("t2"));
  assert.deepEqual(reports(), ["mango completed app", "Count the files completed app"]);
  print(call("wait", "completed"));
  assert.deepEqual(reports(), ["mango completed app"]);
  assert.deepEqual(
    ["t2", "main"].map((threadId) => watch.claims(on(threadId, "turn/started"))),
    [true, false],
  );
});

test("Codex: an answer that the main agent has awaited is no news, though the helper's turn ends later", () => {
  const { print, reports } = watching("codex");
  const call = (tool: string, status: string) => ({
    method: "item/completed",
    params: {
      threadId: "main",
      item: {
        type: "collabAgentToolCall",
        tool,
        prompt: "Count",
        receiverThreadIds: ["t1"],
        agentsStates: { t1: { status } },
      },
    },
  });
  const turn = (step: string) => ({
    method: `turn/${step}`,
    params: { threadId: "t1", turn: { id: step, status: "completed" } },
  });
  print(call("spawnAgent", "pendingInit"), turn("started"), call("wait", "completed"), turn("completed"));
  assert.deepEqual(reports(), []);
  print(turn("started"), turn("completed"));
  assert.deepEqual(reports(), ["Count completed app"]);
});

test("Codex: an answer is news unless its parent has spoken since it was given it", () => {
  const on = (threadId: string, method: string, more: Fields = {}) => ({
    method,
    params: { threadId, ...more },
  });
  const note = (kind: string) =>
    on("main", "item/completed", {
      item: { type: "subAgentActivity", kind, agentThreadId: "t1", agentPath: "/root/mango" },
    });
  const ended = note("completed");
  const replied = on("main", "thread/tokenUsage/updated");
  const speaks = on("main", "item/started", { item: { type: "agentMessage" } });
  const over = on("main", "turn/completed", { turn: { status: "completed" } });
  const unread = ["mango completed app"];
  for (const [records, left] of [
    [[ended, replied, speaks, replied, over], []],
    [[note("interrupted"), replied, speaks], []],
    [[speaks, ended, replied, over], unread],
    // The next turn's first request may have been made without it.
    [[speaks, ended, replied, over, speaks], unread],
    [[replied, ended, speaks], unread],
    // Another helper's words are not its parent's.
    [[ended, replied, { ...speaks, params: { ...speaks.params, threadId: "t2" } }], unread],
  ] as const) {
    const { print, reports } = watching("codex");
    print(note("started"), ...records);
    assert.deepEqual(reports(), left);
  }
});

test("Codex: one that the user stopped is no news, and one that was cut short is", async () => {
  for (const byUser of [true, false]) {
    const { print, reports, watch, asked } = watching("codex");
    const item = { type: "subAgentActivity", kind: "started", agentThreadId: "t1", agentPath: "a" };
    print({ method: "item/completed", params: { threadId: "main", item } });
    await assert.rejects(watch.stop("t1"), /has not started yet/);
    print({ method: "turn/started", params: { threadId: "t1", turn: { id: "turn" } } });
    if (byUser) await watch.stop("t1");
    print({ method: "turn/completed", params: { threadId: "t1", turn: { status: "interrupted" } } });
    assert.deepEqual([asked.length, reports()], byUser ? [1, []] : [0, ["a stopped app"]]);
  }
});

test("Codex: a command that outlives its turn holds the process, and its end is news unless somebody has brought it about", async () => {
  const on = (method: string, more: Fields) => ({ method, params: { threadId: "main", ...more } });
  const command = (step: string, exitCode?: number) =>
    on(`item/${step}`, {
      item: {
        type: "commandExecution",
        id: "c1",
        processId: "7",
        command: "/bin/bash -lc 'npm run dev'",
        exitCode,
        aggregatedOutput: "Port 3000 is taken.",
      },
    });
  const turn = (step: string, status = "completed") => on(`turn/${step}`, { turn: { status } });
  for (const [records, left] of [
    [[command("completed", 0)], ["npm run dev completed app"]],
    [[command("completed", 1)], ["npm run dev failed app"]],
    [[command("completed", 143)], []],
    // Codex has ended it, as after Stop.
    [[command("completed", -1)], []],
    // The agent has awaited it.
    [[turn("started"), command("completed", 0), turn("completed")], []],
  ] as const) {
    const { print, reports, watch, work, table } = watching("codex");
    print(turn("started"), command("started"));
    assert.equal(watch.busy(), false);
    print(turn("completed"));
    assert.equal(watch.busy(), true);
    print(...records);
    assert.deepEqual([watch.busy(), reports(), work.all.length], [false, left, left.length]);
    assert.ok(table.reports.all.every(({ answer }) => answer === "Port 3000 is taken."));
  }

  const { print, reports, watch, asked } = watching("codex");
  print(turn("started"), command("started"), turn("completed"));
  await watch.stop("c1");
  print(command("completed", 1));
  assert.deepEqual(
    [asked, reports()],
    [[{ method: "thread/backgroundTerminals/terminate", params: { threadId: "main", processId: "7" } }], []],
  );
});

test("what an earlier turn has left running is named once when it is cut off, also if the CLI says first that it has ended", () => {
  const on = (method: string, more: Fields) => ({ method, params: { threadId: "main", ...more } });
  const command = (id: string, step: string) =>
    on(`item/${step}`, { item: { type: "commandExecution", id, command: id, exitCode: -1 } });
  const turn = (step: string, status = "") => on(`turn/${step}`, { turn: { status } });
  for (const [cli, earlier, stopped] of [
    [
      "codex",
      [turn("started"), command("server", "started"), turn("completed", "completed")],
      [command("build", "started"), turn("completed", "interrupted"), command("server", "completed")],
    ],
    ["claude", [listed(shell("1", "server"))], [listed()]],
  ] as const) {
    const cut: string[] = [];
    const { print, watch, process, entry } = watching(cli, undefined, {
      onCut: (helpers) => void cut.push(...helpers.map(({ name }) => name)),
    });
    print(...earlier);
    watch.turnBegins([]);
    // Codex's process goes on after Stop.
    process.process.usable = cli === "codex";
    print(...stopped);
    entry.tap!();
    assert.deepEqual(cut, ["server"], cli);
  }
});

test("Grok: its own report is awaited only where it says that it will wake", () => {
  const { print, reports, watch } = watching("grok");
  const tell = (sessionUpdate: string, subagent_id: string, more: Fields = {}) => ({
    method: "_vendor/session_notification",
    params: { update: { sessionUpdate, subagent_id, ...more } },
  });
  for (const id of ["woken", "asked", "cancelled"])
    print(tell("subagent_spawned", id, { description: id, child_session_id: `s-${id}` }));
  print(
    tell("subagent_finished", "woken", { status: "completed", will_wake: true }),
    tell("subagent_finished", "asked", { status: "completed", output: "Three." }),
    tell("subagent_finished", "cancelled", { status: "cancelled" }),
    tell("subagent_finished", "asked", { status: "failed" }),
  );
  assert.deepEqual(reports(), ["woken completed cli", "asked completed app"]);
  assert.equal(watch.claims({ method: "session/update", params: { sessionId: "s-asked" } }), true);
});

test("Cursor and Muse report by themselves, and can't stop a single helper", async () => {
  const cursor = watching("cursor");
  const update = (sessionId: string, more: Fields) => ({
    method: "session/update",
    params: { sessionId, update: more },
  });
  const words = { sessionUpdate: "agent_message_chunk", content: { text: "x".repeat(4000) } };
  cursor.print(
    update("main", { sessionUpdate: "subagent_spawned", subagentSessionId: "s1", task: "Scout" }),
    update("s1", words),
    update("s1", words),
  );
  await assert.rejects(cursor.watch.stop("s1"), /Stop the Cursor chat/);
  cursor.print(
    update("main", {
      sessionUpdate: "subagent_state_update",
      subagentSessionId: "s1",
      state: "disconnected",
    }),
  );
  assert.deepEqual(cursor.seen(), [`Scout|failed|${"x".repeat(6000)}`]);

  const muse = watching("muse");
  const item = (more: Fields) => ({
    method: "item/updated",
    params: { item: { kind: "subagent", ...more } },
  });
  muse.print(
    item({ subagentId: "m1", objective: "y".repeat(80) }),
    item({ subagentId: "m1", controlStatus: "resultReady", status: "failed", result: { text: "Done." } }),
  );
  assert.deepEqual(muse.seen(), [`${"y".repeat(57)}...|completed|Done.`]);
  assert.deepEqual([...cursor.reports(), ...muse.reports()], []);
});

test("agy: steps and the end are read from the helper's own transcript", async (t) => {
  const { print, table, clock, watch } = watching("agy");
  const file = join(scratchFolder(t), "helper.jsonl");
  const step = (name: string, args: Fields) =>
    `${JSON.stringify({ input_tokens: 10, output_tokens: 5, tool_calls: [{ name, args }] })}\n`;
  writeFileSync(
    file,
    step("read", { toolAction: '"Reading the cart"' }) + step("send_message", { Recipient: '"other"' }),
  );
  const subagents = [{ conversation_id: "h1", role: "Scout", log_uri: pathToFileURL(file).href }];
  print(
    { event: "init", conversation_id: "main" },
    {
      event: "step_update",
      step_update: { step_type: "subagent", state: "DONE", subagent_info: { subagents } },
    },
  );
  await clock.turn(3000);
  const { activity, tools, tokens } = table.helpers.get("h1")!;
  assert.deepEqual([activity, tools, tokens, watch.busy()], ["Reading the cart", 2, 30, true]);
  writeFileSync(file, step("send_message", { Recipient: '"main"' }));
  watch.turnEnds();
  assert.deepEqual([table.helpers.get("h1")?.status, table.helpers.get("h1")?.tools], ["completed", 2]);
  assert.equal(clock.waiting(), 0);
});

test("a failed stop leaves no mark that the user has stopped the helper", async () => {
  const { print, watch, marks, process } = watching("claude");
  print(started("Scout", { is_backgrounded: true }));
  process.answer = { ok: false, error: "No." };
  await assert.rejects(watch.stop("Scout"), /^Error: No\.$/);
  assert.deepEqual(marks, []);
});

test("the words of a report's note, and of what Codex does", () => {
  const item = (
    name: string,
    kind: "agent" | "shell" = "agent",
    status: "completed" | "failed" = "completed",
  ) => ({
    taskId: name,
    name,
    kind,
    status,
    rests: false,
  });
  const notes = [
    [item("a"), item("a")],
    [item("a"), item("b", "shell")],
    [item("a", "agent", "failed"), item("b", "agent", "failed"), item("c", "agent", "failed")],
    [item("x".repeat(200), "shell")],
    [],
  ].map(reportNote);
  assert.deepEqual(notes, [
    'Background agent "a" finished',
    "2 background tasks finished",
    "3 background agents stopped",
    "A background command finished",
    "A background agent reported back",
  ]);
  for (const shell of ["/bin/zsh -lc", "/usr/bin/bash -c"]) {
    const command = `${shell} 'cd "my shop" && npm test'`;
    assert.equal(codexActivity({ type: "commandExecution", command }), "Running npm test");
  }
});
