import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { mkdirSync, readFileSync, renameSync, rmdirSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { promisify } from "node:util";
import { until } from "../../../test/until.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { agentsFor, given, OPUS, onDisk, rowsOf, type ScriptedAgent } from "../turns/agents.fixture.ts";
import type { Work } from "../turns/index.ts";
import type { ConnectorAccounts } from "./accounts.ts";
import { SCHEDULE_SCRIPT, schedulesBeside } from "./beside.fixture.ts";
import { DAILY } from "./schedules.fixture.ts";

/** The rule of a message that is repeated. */
const EACH_MORNING = {
  frequency: "daily",
  time: "09:00",
  timezone: "UTC",
  missed: "catch-up",
  weekday: 0,
} as const;

const POSIX = { skip: process.platform === "win32" };

async function open(t: TestContext, connectors?: ConnectorAccounts) {
  const app = agentsFor(t);
  const beside = await schedulesBeside(app, connectors);
  t.after(beside.close);
  return { ...app, ...beside };
}

/** The command as the agent of that turn types it. */
async function typed({ options }: ScriptedAgent, ...words: string[]): Promise<string> {
  const env = { ...options.env, PATH: process.env.PATH };
  return promisify(execFile)(process.execPath, [SCHEDULE_SCRIPT, ...words], { env }).then(
    ({ stdout }) => stdout.trim(),
    ({ stderr }) => String(stderr).trim(),
  );
}

const lastRows = (chat: ChatAddress, count: number) => rowsOf(onDisk(chat)).slice(-count);

test("an agent proposes, the user turns it on, and its run can't schedule anything", POSIX, async (t) => {
  const pc = await open(t);
  const chat = await pc.newChat({ approvalLevel: "ask" });
  const said: string[] = [];
  pc.engine.next.push(async (agent) => {
    said.push(await typed(agent, "add", "--prompt", "check the logs", "--in", "2h"));
    const [id = ""] = (await typed(agent, "list")).split("  ");
    said.push(await typed(agent, "resume", id.slice(0, 8)), await typed(agent, "pause", id.slice(0, 5)));
    agent.tell({ kind: "text", text: "Turn it on, please." });
    return undefined;
  });
  given(await pc.zp.chatSend({ ...chat, text: "Check the logs later" }));
  assert.match(
    said[0]!,
    /^Scheduled "Check the logs": once, .*once the user turns it on\. Results go to one chat/,
  );
  assert.match(said[1]!, /^The user has not turned this schedule on yet\./);
  assert.match(said[2]!, /^No schedule with that id/);
  assert.deepEqual(lastRows(chat, 3), [
    "text: Turn it on, please.",
    "schedule: Scheduled with Tamsel.",
    "meta",
  ]);

  const { schedules, attention } = given(await pc.call({ op: "list" }));
  const { id, template } = schedules[0]!;
  assert.deepEqual([schedules[0]!.enabled, attention, template.approvalLevel], [false, 1, "ask"]);
  given(await pc.call({ op: "resume", id }));

  pc.engine.next.push(async (agent) => {
    said.push(await typed(agent, "add", "--prompt", "more", "--in", "1m"));
    agent.tell({ kind: "text", text: "All is well. Shall I go on?" });
    return undefined;
  });
  await pc.clock.turn(2 * 3_600_000 + 15_000);
  const run = await until(async () =>
    given(await pc.call({ op: "list" })).schedules[0]!.runs.find((one) => one.finishedAt),
  );
  assert.match(said[3]!, /^A scheduled run or a job report cannot change schedules/);
  assert.deepEqual([run.status, run.summary], ["needs-you", "All is well. Shall I go on?"]);
  const own = { ...chat, chatId: run.chatId };
  const { title, approvalLevel, messages } = onDisk(own);
  assert.deepEqual([title, approvalLevel, messages[0]!.text], ["Check the logs", "ask", "check the logs"]);
  assert.partialDeepStrictEqual(messages[0], {
    origin: "schedule",
    scheduleId: id,
    scheduleName: "Check the logs",
  });
  assert.partialDeepStrictEqual(pc.notices, [
    { title: "Check the logs needs you", target_id: `tamsel:chat:${run.chatId}`, reason: "question" },
  ]);
  assert.equal(pc.chatNotices.length, 1, "the schedule's run is told once, by its name");
  assert.match(pc.counted.join(), /scheduler createdByAgent 1.*scheduler runsNeedYou 1/);

  const waiting = async () => given(await pc.call({ op: "list" })).attention;
  assert.equal(await waiting(), 1);
  given(await pc.zp.chatSend({ ...own, text: "Yes, go on" }));
  assert.equal(await waiting(), 0, "an answer in the chat is also one for the Scheduler");

  const { prompt, repoPath, when, target } = schedules[0]!;
  const looser = { ...template, approvalLevel: "full" } as const;
  given(await pc.call({ op: "update", id, input: { prompt, repoPath, when, target, template: looser } }));
  given(await pc.zp.chatSetModels({ ...own, mode: "planner" }));
  given(await pc.call({ op: "run", id }));
  await until(
    () => pc.engine.last.options.fullPermissions === true,
    "a run at the level that the user chose",
  );
  assert.equal(
    pc.engine.last.options.mode,
    "build",
    "what was asked in its chat doesn't change the schedule",
  );
});

test("a schedule that is removed while its run still waits for its agent doesn't run", async (t) => {
  const pc = await open(t);
  const chat = await pc.newChat();
  const input = { ...DAILY, repoPath: pc.repoPath, target: { chatId: chat.chatId } };
  const [made] = given(await pc.call({ op: "create", input })).schedules;
  const { id } = made!;
  const beforeSend = async () => void given(await pc.call({ op: "remove", id }));
  pc.turns.setParticipants([...pc.participants, { name: "wait", begin: () => ({ beforeSend }) } as never]);
  given(await pc.call({ op: "run", id }));
  await until(() => rowsOf(onDisk(chat)).at(-1) === "meta");
  assert.deepEqual(lastRows(chat, 2), ["error: This schedule was removed or changed.", "meta"]);
});

test("a run ends with the agents that it began, and tells their result, whatever else works in its chat", async (t) => {
  const pc = await open(t);
  const chat = await pc.newChat();
  const { work } = pc.turns;
  const turnBegins = t.mock.method(work, "turnBegins").mock;
  const says = (text: string) => (agent: ScriptedAgent) => agent.tell({ kind: "text", text });
  const leaves = (agent: ScriptedAgent) => {
    const [errands] = turnBegins.calls.at(-1)!.arguments;
    left.push(work.begin({ chatId: chat.chatId, kind: "agent", errands }));
    return says("It is under way.")(agent);
  };
  const left: Work[] = [];
  const tellOf = async ({ errands }: Work, text: string) => {
    pc.engine.next.push(says(text));
    given(await pc.turns.report({ ...chat, text: "Report", origin: "agents" }, errands));
  };
  const input = { ...DAILY, repoPath: pc.repoPath, target: { chatId: chat.chatId } };
  const [made] = given(await pc.call({ op: "create", input })).schedules;
  const run = async () => given(await pc.call({ op: "list" })).schedules[0]!.runs[0]!;
  const ended = () => until(async () => [await run()].find(({ finishedAt }) => finishedAt));

  pc.engine.next.push(leaves);
  given(await pc.zp.chatSend({ ...chat, text: "Refactor it" }));
  const told = pc.chatNotices.length;
  for (const [endsAs, status, summary] of [
    ["told", "done", "Three files are stale."],
    // The agent has heard of the result in a turn of the user's.
    ["completed", "done", "Two files are stale."],
    ["failed", "failed", undefined],
  ] as const) {
    pc.engine.next.push(leaves);
    given(await pc.call({ op: "run", id: made!.id }));
    await until(() => left.length > 1 && !pc.turns.isAnyRunning());
    const scout = left.pop()!;
    assert.equal((await run()).status, "running");
    if (endsAs === "told") {
      await tellOf(left[0]!, "The refactoring is done.");
      assert.equal((await run()).status, "running");
      assert.equal(pc.chatNotices.length, told + 1, "the refactoring is told by its chat's name");
      await tellOf(scout, summary);
    } else work.ended(scout, endsAs, summary ?? "");
    work.close(scout, { isTold: endsAs === "told" });
    const end = await ended();
    assert.deepEqual([end.status, end.summary], [status, summary]);
  }
  assert.deepEqual(
    pc.notices.map(({ title }) => title),
    ["Check the logs finished", "Check the logs finished", "Check the logs failed"],
  );
  assert.equal(pc.chatNotices.length, told + 1, "the runs are told by their schedule's name alone");
});

test("what an agent schedules in a worktree runs there", POSIX, async (t) => {
  const pc = await open(t);
  const cwd = join(pc.repoPath, ".worktrees", "feature-x");
  mkdirSync(cwd, { recursive: true });
  const chat = await pc.newChat({ worktreeId: "feature-x", cwd });
  pc.engine.next.push(async (agent) => {
    const said = await typed(agent, "add", "--prompt", "test the branch", "--in", "2h");
    return agent.tell({ kind: "text", text: said });
  });
  given(await pc.zp.chatSend({ ...chat, text: "Test it later" }));
  const list = async () => given(await pc.call({ op: "list" })).schedules[0]!;
  const { id } = await list();
  async function run() {
    given(await pc.call({ op: "run", id }));
    return until(async () => (await list()).runs.slice(0, 1).find(({ finishedAt }) => finishedAt), "the run");
  }
  const { chatId } = await run();
  assert.notEqual(chatId, chat.chatId, "in a chat of its own");
  assert.deepEqual([pc.engine.agents.length, pc.engine.last.options.cwd], [2, cwd]);

  // Deleted with its chats, as after a merge. The project's folder is no place for such a run.
  for (const one of [chat, { ...chat, chatId }]) given(await pc.zp.chatDelete(one));
  rmdirSync(cwd);
  assert.ok((await run()).error?.startsWith(`The folder this chat works in is gone: ${cwd}.`));
  assert.equal(pc.engine.agents.length, 2);

  // Moved with its project.
  const destination = `${pc.repoPath}-2`;
  renameSync(pc.repoPath, destination);
  pc.schedules.folderUser.moved?.({ source: pc.repoPath, destination });
  const moved = await list();
  assert.equal(moved.place?.cwd, join(destination, ".worktrees", "feature-x"));

  // Given to another project, which has no such row.
  mkdirSync(pc.repoPath);
  given(await pc.call({ op: "update", id, input: { ...moved, repoPath: pc.repoPath } }));
  assert.equal((await run()).error, undefined);
  assert.equal(pc.engine.last.options.cwd, pc.repoPath);
});

test("what is due before the project's disk has come is sent when it comes", async (t) => {
  const pc = await open(t);
  const chat = await pc.newChat();
  given(await pc.zp.chatSend({ ...chat, text: "Good morning" }));
  const time = new Date(pc.clock.now() + 60_000).toISOString().slice(11, 16);
  const repeat = { ...chat, ...EACH_MORNING, time, messageId: onDisk(chat).messages[0]!.id };
  given(await pc.zp.chatRepeat({ ...repeat, action: "save", expectedConnectorConnectionIds: [] }));
  const when = { ...EACH_MORNING, time };
  given(await pc.call({ op: "create", input: { ...DAILY, repoPath: pc.repoPath, when } }));

  renameSync(pc.repoPath, `${pc.repoPath}-away`);
  await pc.clock.turn(75_000);
  renameSync(`${pc.repoPath}-away`, pc.repoPath);
  await pc.clock.turn(15_000);
  await until(() => pc.engine.agents.length === 3, "both runs");
  const [{ enabled } = {}] = given(await pc.zp.chatRepeat({ ...chat, action: "list" })).repeats;
  assert.equal(enabled, true);
});

test("five schedules wait at their cards, and a sixth runs on time", async (t) => {
  const pc = await open(t);
  const ask = { kind: "command", title: "Run", detail: "rm a", canSession: false, denyEnds: false } as const;
  const answer = Promise.withResolvers<void>();
  pc.engine.usual = async (agent) => {
    if (agent.prompt.endsWith("back up")) return agent.tell({ kind: "text", text: "Done." });
    const approval = { ...ask, cli: "claude", requestId: "r", reasonReaches: true } as const;
    agent.tell({ kind: "approval", approval });
    await answer.promise;
    agent.tell({ kind: "approval-closed", requestId: "r", outcome: "allow", message: "" });
    return agent.tell({ kind: "text", text: "Cleaned up." });
  };
  const inAnHour = { frequency: "once", at: pc.clock.now() + 3_600_000, timezone: "UTC" } as const;
  for (const prompt of ["1", "2", "3", "4", "5", "back up"])
    given(
      await pc.call({ op: "create", input: { ...DAILY, prompt, repoPath: pc.repoPath, when: inAnHour } }),
    );
  const statuses = async () => {
    const { schedules, attention } = given(await pc.call({ op: "list" }));
    return [...schedules.map(({ runs }) => runs[0]?.status), attention].join();
  };
  await pc.clock.turn(3_600_000);
  const atCards = `${"needs-you,".repeat(5)}done,5`;
  await until(async () => (await statuses()) === atCards, "the sixth run's end");
  answer.resolve();
  await until(async () => (await statuses()) === `${"done,".repeat(6)}0`, "the others' end");
});

test("the command without its chat, or with words it doesn't know, says what to do", POSIX, async (t) => {
  const pc = await open(t);
  const chat = await pc.newChat();
  const answers: string[] = [];
  const asked: [string[], RegExp][] = [
    [[], /^tamsel-schedule add --prompt[\s\S]*How to schedule well:/],
    [["list"], /^No schedules in this project\.$/],
    [["list", "x"], /^list takes no arguments\.$/],
    [["add", "--at", "2027-01-01 10:00"], /^Give --prompt/],
    [["add", "--prompt"], /^Unknown or incomplete option --prompt\.\ntamsel/],
    [["add", "--prompt", "x"], /^Give --at, --in, or --every/],
    [["add", "--prompt", "x", "--every", "weekly", "--time", "09:00", "--weekday", "mo"], /^Choose a day/],
    [
      ["add", "--prompt", "x", "--every", "weekly", "--time", "09:00", "--weekday", "Monday"],
      /Mondays at 09:00/,
    ],
    [["add", "--prompt", "x", "--at", "2026-03-08 02:30", "--timezone", "America/New_York"], /^Give --at as/],
    [["add", "--prompt", "é".repeat(20_000), "--in", "1h"], /^The instruction is too long/],
    [["add", "--prompt", "y", "--in", "1h", "--this-chat", "--missed", "skip"], /Results go to this chat/],
  ];
  pc.engine.next.push(async (agent) => {
    for (const [words] of asked) answers.push(await typed(agent, ...words));
    return undefined;
  });
  given(await pc.zp.chatSend({ ...chat, text: "Go" }));
  for (const [index, [words, expected]] of asked.entries())
    assert.match(answers[index]!, expected, words.join(" "));

  const { env } = pc.engine.last.options;
  assert.match(await typed({ options: { env } } as ScriptedAgent, "list"), /only while answering the user/);
  assert.match(
    await typed({ options: { env: {} } } as ScriptedAgent, "list"),
    /only works inside a Tamsel chat/,
  );
});

test("the page's calls are answered with the list, and others' are refused", async (t) => {
  const pc = await open(t);
  const input = { ...DAILY, repoPath: pc.repoPath, template: { coderChoiceId: OPUS } };
  const { schedules } = given(await pc.call({ op: "create", input }));
  assert.deepEqual(await pc.call({ op: "update", id: "x", input }), {
    ok: false,
    error: "This schedule is no longer available.",
  });
  assert.deepEqual(await pc.call({ op: "list" }, "onboarding"), {
    ok: false,
    error: "Manage schedules from the Tamsel window.",
  });

  // The folder moves, and later goes to the Trash.
  pc.schedules.folderUser.moved?.({ source: pc.repoPath, destination: "/elsewhere" });
  assert.equal(given(await pc.call({ op: "list" })).schedules[0]!.repoPath, "/elsewhere");
  for (const [repoPaths, isOn] of [
    // Another project was deleted, which had this one's folder as a row.
    [["/other"], true],
    [["/elsewhere"], false],
  ] as const) {
    const deletion = { repoPaths: [...repoPaths], projectIds: [], worktreeId: "", covers: () => true };
    pc.schedules.folderUser.deleted?.(deletion);
    assert.equal(given(await pc.call({ op: "list" })).schedules[0]!.enabled, isOn);
  }
  assert.equal(given(await pc.call({ op: "remove", id: schedules[0]!.id })).schedules.length, 0);
});

test("a removed schedule can be had back for eight seconds, and a quit doesn't keep it", async (t) => {
  const pc = await open(t);
  const input = { ...DAILY, repoPath: pc.repoPath, template: { coderChoiceId: OPUS } };
  const [made] = given(await pc.call({ op: "create", input })).schedules;
  const { id } = made!;
  const isOn = async () => given(await pc.call({ op: "list" })).schedules.map(({ enabled }) => enabled);
  given(await pc.call({ op: "discard", id }));
  await pc.clock.turn(7000);
  assert.deepEqual(await isOn(), [false]);
  given(await pc.call({ op: "keep", id }));
  await pc.clock.turn(8000);
  assert.deepEqual(await isOn(), [true]);
  given(await pc.call({ op: "discard", id }));
  given(await pc.call({ op: "resume", id }));
  await pc.clock.turn(8000);
  assert.deepEqual(await isOn(), [true], "turned on again elsewhere");
  given(await pc.call({ op: "discard", id }));
  await pc.clock.turn(8000);
  assert.deepEqual(await isOn(), []);

  const [other] = given(await pc.call({ op: "create", input })).schedules;
  given(await pc.call({ op: "discard", id: other!.id }));
  pc.close();
  assert.deepEqual(await isOn(), []);
});

test("a run fails with the name of the app that it can't use", async (t) => {
  const account = {
    id: "mail",
    providerId: "gmail",
    name: "Gmail",
    label: "Ada",
    status: "expired",
    identity: { displayName: "" },
    wantsRights: false,
    isServer: false,
  };
  const chosen: string[][] = [];
  const pc = await open(t, {
    accountsFor: async (ids) => ids.map((id) => ({ id, name: "Gmail (Ada)", status: account.status })),
    selectedForChat: async () => [account],
    selectForChat: async (_, ids) => void chosen.push([...ids]),
  });
  const input = {
    ...DAILY,
    repoPath: pc.repoPath,
    template: { coderChoiceId: OPUS },
    connectorConnectionIds: ["mail"],
  };
  const [made] = given(await pc.call({ op: "create", input })).schedules;
  const runs = async () => {
    given(await pc.call({ op: "run", id: made!.id }));
    return until(async () =>
      given(await pc.call({ op: "list" })).schedules[0]!.runs.find(
        (run) => run.finishedAt && run.status !== "running",
      ),
    );
  };
  const { error } = await runs();
  assert.equal(error, "Gmail (Ada) needs to sign in again. Open Connectors to reconnect it.");
  assert.equal(pc.engine.agents.length, 0);

  account.status = "connected";
  given(await pc.call({ op: "run", id: made!.id }));
  await until(async () => given(await pc.call({ op: "list" })).schedules[0]!.runs[0]!.status === "done");
  assert.deepEqual(chosen.at(-1), ["mail"]);
});

test("a message repeats as a turn that can't schedule anything, and goes with its chat", POSIX, async (t) => {
  const pc = await open(t);
  const chat = await pc.newChat();
  given(await pc.zp.chatSend({ ...chat, text: "Summarise the day" }));
  const messageId = onDisk(chat).messages[0]!.id;
  const save = { ...chat, ...EACH_MORNING, action: "save", messageId } as const;
  assert.match(
    JSON.stringify(await pc.zp.chatRepeat({ ...save, expectedConnectorConnectionIds: ["mail"] })),
    /Connector selection changed/,
  );
  const { repeats } = given(await pc.zp.chatRepeat({ ...save, expectedConnectorConnectionIds: [] }));
  const said: string[] = [];
  pc.engine.next.push(async (agent) => {
    said.push(await typed(agent, "list"));
    return undefined;
  });
  given(await pc.zp.chatRepeat({ ...chat, action: "run", id: repeats[0]!.id }));
  const repeat = await until(async () => {
    const { repeats: now } = given(await pc.zp.chatRepeat({ ...chat, action: "list" }));
    return now.find(({ lastRun }) => lastRun?.status === "completed");
  });
  assert.match(said[0]!, /^A scheduled run or a job report cannot change schedules/);
  assert.equal(rowsOf(onDisk(chat)).filter((row) => row === "user: Summarise the day").length, 2);
  assert.equal(repeat.enabled, true);
  assert.deepEqual(
    pc.chatNotices.map(({ reason }) => reason),
    ["finished", "finished"],
  );

  given(await pc.zp.chatDelete(chat));
  const stored = readFileSync(join(pc.host.dataDir, "agent-repeats.json"), "utf8");
  assert.deepEqual(JSON.parse(stored).rows, []);
});

test("a run that asks for something while its job goes on needs the user, and has not failed", async (t) => {
  const pc = await open(t);
  const asks = "The build runs. Reply once the phone is unlocked.";
  pc.engine.usual = (agent) =>
    agent.tell({ kind: "text", text: asks }) ?? { ok: true, outcome: "needs-user" };
  const chat = await pc.newChat();
  await pc.zp.chatSend({ ...chat, text: "Build it" });

  const { schedules } = given(await pc.call({ op: "create", input: { ...DAILY, repoPath: chat.repoPath } }));
  given(await pc.call({ op: "run", id: schedules[0]!.id }));
  const run = await until(async () =>
    given(await pc.call({ op: "list" })).schedules[0]!.runs.find((one) => one.finishedAt),
  );
  assert.deepEqual([run.status, run.summary], ["needs-you", asks]);

  const messageId = onDisk(chat).messages[0]!.id;
  const save = { ...chat, ...EACH_MORNING, messageId, expectedConnectorConnectionIds: [] };
  const { repeats } = given(await pc.zp.chatRepeat({ ...save, action: "save" }));
  given(await pc.zp.chatRepeat({ ...chat, action: "run", id: repeats[0]!.id }));
  const repeat = await until(async () =>
    given(await pc.zp.chatRepeat({ ...chat, action: "list" })).repeats.find(
      ({ lastRun }) => lastRun?.finishedAt,
    ),
  );
  assert.deepEqual([repeat.lastRun?.status, repeat.enabled], ["completed", true]);
  assert.deepEqual(
    pc.chatNotices.map(({ reason }) => reason),
    ["question", "question"],
  );
});

test(
  "a schedule made on a login that runs out goes on with the next one, day after day",
  POSIX,
  async (t) => {
    const pc = await open(t);
    const work = given(await pc.zp.profileAdd({ cli: "claude", label: "Work" })).profile;
    const chat = await pc.newChat({ accountId: work.id });
    pc.engine.next.push(async (agent) => {
      const rule = ["--every", "daily", "--time", "09:00", "--timezone", "UTC"];
      return agent.tell({
        kind: "text",
        text: await typed(agent, "add", "--prompt", "check the logs", ...rule),
      });
    });
    given(await pc.zp.chatSend({ ...chat, text: "Check the logs each day" }));
    const list = async () => given(await pc.call({ op: "list" })).schedules[0]!;
    given(await pc.call({ op: "resume", id: (await list()).id }));

    pc.engine.usual = (agent) =>
      agent.options.env?.CLAUDE_CONFIG_DIR === work.dir
        ? { ok: false, error: "You've hit your limit · resets Monday" }
        : agent.tell({ kind: "text", text: "No errors." });
    for (const day of [1, 2, 3]) {
      await pc.clock.turn(24 * 3_600_000);
      await until(async () => (await list()).runs.filter(({ finishedAt }) => finishedAt).length === day);
    }
    const { runs } = await list();
    assert.deepEqual(
      runs.map(({ status }) => status),
      ["done", "done", "failed"],
    );

    // The first login has its usage back, and the user chooses it again in the schedule's chat.
    pc.engine.usual = (agent) => agent.tell({ kind: "text", text: "No errors." });
    const { chatId } = runs[0]!;
    given(await pc.zp.chatSetModels({ ...chat, chatId, accountId: work.id }));
    await pc.clock.turn(24 * 3_600_000);
    await until(async () => (await list()).runs.filter(({ finishedAt }) => finishedAt).length === 4);
    assert.equal(pc.engine.last.options.env?.CLAUDE_CONFIG_DIR, work.dir);
  },
);

test("the clock hands no login what another was told, and goes on after the user's next message", async (t) => {
  const pc = await open(t);
  const work = given(await pc.zp.profileAdd({ cli: "claude", label: "Work" })).profile;
  const [repeating, continued] = [await pc.newChat(), await pc.newChat()];
  for (const chat of [repeating, continued]) given(await pc.zp.chatSend({ ...chat, text: "Said at home" }));
  const messageId = onDisk(repeating).messages[0]!.id;
  const save = { ...repeating, ...EACH_MORNING, messageId, expectedConnectorConnectionIds: [] };
  const [{ id } = { id: "" }] = given(await pc.zp.chatRepeat({ ...save, action: "save" })).repeats;
  const input = { ...DAILY, repoPath: pc.repoPath };
  for (const [name, target] of [
    ["Own", "new-chat"],
    ["Continued", { chatId: continued.chatId }],
  ] as const)
    given(await pc.call({ op: "create", input: { ...input, name, target } }));

  /** How the next day's runs end: the repeat's, and the schedules' by their names. */
  async function nextDay() {
    const from = pc.clock.now();
    await pc.clock.turn(24 * 3_600_000);
    return until(async () => {
      const [repeat] = given(await pc.zp.chatRepeat({ ...repeating, action: "list" })).repeats;
      const { schedules } = given(await pc.call({ op: "list" }));
      const runs = Object.fromEntries(schedules.map(({ name, runs: [run] }) => [name, run!]));
      const ends = [repeat!.lastRun, ...Object.values(runs)].map((run) => run?.finishedAt ?? 0);
      if (!ends.every((at) => at > from)) return undefined;
      return { repeat: repeat!, own: runs.Own!, continued: runs.Continued! };
    });
  }
  const before = await nextDay();
  pc.engine.next.push(() => ({ ok: false, error: "You've hit your limit · resets 8pm" }));
  await pc.zp.chatSend({ ...repeating, text: "Said at home" });
  assert.equal(pc.moves.length, 1);

  const [agents, notices] = [pc.engine.agents.length, pc.notices.length];
  const held = await nextDay();
  const why = "Not sent: the chat moved to another agent or login. Send a message there first.";
  assert.deepEqual([held.repeat.enabled, held.repeat.lastRun?.status], [false, "failed"]);
  assert.equal(held.repeat.lastRun!.error, `${why} Then press Resume under Manage.`);
  const told = `Daily message paused. ${why} Then press Resume under Manage.`;
  await until(() => onDisk(repeating).messages.at(-1)?.text === told);
  assert.equal(held.continued.status, "needs-you");
  assert.equal(held.continued.summary, why);
  const asking = pc.notices.slice(notices).filter(({ outcome }) => outcome !== "done");
  assert.deepEqual(asking.map(({ title, target_id }) => [title, target_id]).sort(), [
    ["Continued needs you", `tamsel:chat:${continued.chatId}`],
    ["Daily message paused", `tamsel:chat:${repeating.chatId}`],
  ]);
  // The schedule's own talk stays where it was, and its run goes on in a new chat.
  assert.equal(held.own.status, "done");
  assert.notEqual(held.own.chatId, before.own.chatId);
  const [fresh, ...others] = pc.engine.agents.slice(agents);
  assert.deepEqual([fresh!.options.env?.CLAUDE_CONFIG_DIR, others.length], [work.dir, 0]);
  assert.ok(fresh!.prompt.endsWith(DAILY.prompt) && !fresh!.prompt.includes("## You"), fresh!.prompt);

  for (const chat of [repeating, continued]) given(await pc.zp.chatSend({ ...chat, text: "Go on" }));
  given(await pc.zp.chatRepeat({ ...repeating, action: "resume", id }));
  const after = await nextDay();
  assert.deepEqual([after.repeat.lastRun?.status, after.continued.status], ["completed", "done"]);
  assert.equal(after.own.chatId, held.own.chatId);
});
