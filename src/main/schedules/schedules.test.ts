import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { ScheduleInput } from "../../common/contract/schedules.ts";
import { nextRun } from "../../common/rules/schedules/rule-times.ts";
import { computer, DAILY, statuses } from "./schedules.fixture.ts";

const MAX_BYTES = 2 * 1024 * 1024;
const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/** A Monday. */
const MONDAY_9 = Date.UTC(2026, 0, 5, 9);

function open(t: TestContext, start = MONDAY_9 - HOUR) {
  const clock = turnedClock(start);
  const pc = computer(scratchFolder(t), clock);
  const engine = pc.start();
  const once = (inMs: number, more: Partial<ScheduleInput> = {}) =>
    engine.create({
      ...DAILY,
      when: { frequency: "once", at: clock.now() + inMs, timezone: "UTC" },
      ...more,
    });
  return { clock, pc, engine, once };
}

/** Random numbers from 0 to 1, the same ones for a seed, so that a failure can be repeated. */
function numbers(seed: number) {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return state / 2 ** 31;
  };
}

test("a clock that starts far behind costs no later run, and adds none", async (t) => {
  for (const daysBehind of [2500, 75, 4]) {
    const { clock, pc, engine } = open(t);
    const when = { frequency: "weekly", time: "09:00", timezone: "UTC", weekday: 6 } as const;
    const ids = [DAILY, { ...DAILY, when }].map((input) => engine.create(input).id);
    const tick = async (one: typeof engine) => {
      one.tick();
      await setImmediate();
      for (const { end } of pc.sent) end({ status: "done" });
      await setImmediate();
    };
    await clock.turn(-daysBehind * DAY);
    await tick(engine);
    await clock.turn(daysBehind * DAY);
    pc.sent.length = 0;

    const next = pc.start();
    await tick(next);
    await clock.turn(HOUR);
    for (let day = 0; day < 14; day += 1) {
      await tick(next);
      await clock.turn(DAY);
    }
    const onTime = ids.map((id) => pc.sent.filter(({ row, run, at }) => row.id === id && run.dueAt === at));
    assert.deepEqual(
      [pc.sent.length, ...onTime.map(({ length }) => length)],
      [16, 14, 2],
      `${daysBehind} days`,
    );
  }
});

test("through a year of sleeps, restarts and kills, no run is sent twice and none is caught up twice", async (t) => {
  const clock = turnedClock(MONDAY_9 - HOUR);
  const pc = computer(scratchFolder(t), clock);
  let engine = pc.start();
  const rules = [
    { frequency: "daily", time: "09:00", timezone: "UTC", weekday: 0 },
    { frequency: "weekdays", time: "02:30", timezone: "Europe/Berlin", weekday: 0 },
    { frequency: "weekly", time: "23:50", timezone: "America/Santiago", weekday: 6 },
  ] as const;
  const ids = rules.map((when) => engine.create({ ...DAILY, when }).id);
  const random = numbers(7);
  /** Some processes are killed between the claim and the send: they never get the chat that they asked for. */
  const createChat = () => (random() > 0.1 ? Promise.resolve("own") : new Promise<never>(() => {}));
  pc.chats.add("own");

  while (clock.now() < MONDAY_9 + 365 * DAY) {
    const luck = random();
    if (luck < 0.05) await clock.turn(random() * 9 * DAY);
    else await clock.turn(random() * 3 * HOUR);
    if (luck > 0.9) {
      // A quit tells the engine, and a kill doesn't. Neither process hears of an answer any more.
      if (luck > 0.95) engine.stop();
      for (const one of pc.sent) one.end = () => {};
      engine = pc.start({ createChat });
    }
    engine.tick();
    await setImmediate();
    for (const one of pc.sent) if (random() < 0.7) one.end({ status: "done" });
    await setImmediate();
  }

  for (const [index, id] of ids.entries()) {
    const runs = pc.sent.filter(({ row }) => row.id === id);
    assert.ok(runs.length > 30, `${runs.length} runs`);
    for (const [at, { run }] of runs.entries()) {
      const before = runs[at - 1];
      // Whatever came due before the last run began was covered by it.
      if (before) assert.ok(run.dueAt > before.run.at, new Date(run.dueAt).toISOString());
      assert.equal(nextRun(rules[index]!, run.dueAt - 1), run.dueAt);
    }
  }
  assert.deepEqual(pc.faults, []);
});

test("a run that came due while the app was closed is caught up once, and the next is on time", async (t) => {
  const { clock, pc, engine } = open(t);
  engine.create(DAILY);
  engine.stop();
  await clock.turn(3 * DAY + 2 * HOUR);

  const next = pc.start();
  next.tick();
  await setImmediate();
  pc.sent[0]!.end({ status: "needs-you", summary: "Which log?" });
  await setImmediate();

  assert.deepEqual(
    pc.sent.map(({ run }) => run.dueAt),
    [MONDAY_9],
  );
  assert.equal(next.list()[0]!.nextAt, MONDAY_9 + 4 * DAY);
  assert.deepEqual([pc.told, next.attentionCount()], [["Check the logs: needs-you"], 1]);
});

test("a run that asked something needs the user until they write in its chat", async (t) => {
  const { clock, pc, engine } = open(t);
  const { id, repoPath } = engine.create(DAILY);
  await clock.turn(HOUR);
  engine.tick();
  await setImmediate();
  pc.sent[0]!.end({ status: "needs-you", summary: "Which log?" });
  await setImmediate();

  engine.action(id, "seen");
  const { chatId } = engine.list()[0]!.runs[0]!;
  engine.userWroteIn({ repoPath, chatId: "another" });
  assert.deepEqual(statuses(engine.list()[0]!), ["needs-you"]);
  engine.userWroteIn({ repoPath, chatId });
  assert.deepEqual(statuses(engine.list()[0]!), ["done"]);
});

test("what came due while a run waited is caught up once, however the run ended", async (t) => {
  for (const status of ["done", "stopped", "failed"] as const) {
    const { clock, pc, engine } = open(t);
    engine.create(DAILY);
    await clock.turn(HOUR);
    engine.tick();
    await clock.turn(3 * DAY + HOUR);
    for (const _ of [1, 2]) {
      pc.sent.at(-1)!.end({ status });
      await clock.turn(0);
      await clock.turn(0);
    }
    assert.deepEqual([pc.sent.length, engine.list()[0]!.nextAt], [2, MONDAY_9 + 4 * DAY], status);
  }
});

test("a run that was under way at the quit is marked by the next start, and not sent again", async (t) => {
  const { clock, pc, engine, once } = open(t);
  once(HOUR);
  await clock.turn(HOUR);
  engine.tick();
  await setImmediate();
  engine.stop();
  pc.sent[0]!.end({ status: "stopped", error: "" });
  await setImmediate();

  const next = pc.start();
  next.tick();
  await setImmediate();

  const [row] = next.list();
  assert.deepEqual([pc.sent.length, statuses(row!), row!.enabled], [1, ["interrupted"], false]);
  assert.match(row!.runs[0]!.error!, /^Tamsel closed during this run\./);
  assert.equal(next.attentionCount(), 1);
});

test("what an agent proposed runs only after the user has turned it on, whatever else is tried", async (t) => {
  const { clock, pc, engine } = open(t);
  const { id } = engine.create(DAILY, "agent:a");
  const { id: other } = engine.create(DAILY);
  const attempts: [RegExp | null, () => unknown][] = [
    [/The user has not turned/, () => engine.action(id, "resume", { agent: "a" })],
    [/not made in this chat/, () => engine.action(id, "resume", { agent: "b" })],
    [/not made in this chat/, () => engine.action(other, "pause", { agent: "a" })],
    [/Unknown schedule action/, () => engine.action(id, "run", { agent: "a" })],
    [/Unknown schedule action/, () => engine.action(id, "options", { agent: "a", notify: false })],
    [null, () => engine.action(id, "pause", { agent: "a" })],
    [/The user has not turned/, () => engine.action(id, "resume", { agent: "a" })],
    [null, () => engine.update(id, { ...DAILY, name: "Edited" })],
    [null, () => engine.action(id, "seen")],
  ];
  for (const [refusal, attempt] of attempts)
    if (refusal) assert.throws(attempt, refusal);
    else attempt();
  engine.action(other, "remove");
  // A proposal is not turned on by the file's word either.
  engine.stop();
  writeFileSync(pc.file, readFileSync(pc.file, "utf8").replace('"enabled":false', '"enabled":true'));
  const next = pc.start();
  await clock.turn(2 * DAY);
  next.tick();
  await setImmediate();
  assert.deepEqual([pc.sent.length, next.attentionCount()], [0, 1]);

  next.action(id, "resume");
  await clock.turn(DAY);
  next.tick();
  await setImmediate();
  assert.equal(pc.sent.length, 1);
});

test("a run waits for its chat, and a pause meanwhile stays", async (t) => {
  const { clock, pc, engine, once } = open(t);
  pc.chats.add("talk");
  pc.busy.add("talk");
  const { id } = once(HOUR, { target: { chatId: "talk" } });
  assert.throws(() => engine.action(id, "run"), /That chat is still answering/);
  await clock.turn(HOUR);
  engine.tick();
  assert.equal(engine.list()[0]!.waitingSince, clock.now());

  // The chat is free at the claim, and answers somebody else at the send.
  pc.busy.clear();
  engine.tick();
  await setImmediate();
  pc.sent[0]!.end({ status: "busy" });
  await setImmediate();
  // The end of one run starts what is due, so the same due time is tried again at once.
  await setImmediate();
  assert.deepEqual(
    pc.sent.map(({ run }) => run.dueAt),
    [MONDAY_9, MONDAY_9],
  );

  engine.action(id, "pause");
  pc.sent[1]!.end({ status: "busy" });
  await setImmediate();
  engine.tick();
  await setImmediate();
  const [row] = engine.list();
  assert.deepEqual([pc.sent.length, row!.enabled, row!.nextAt, row!.runs], [2, false, MONDAY_9, []]);
});

test("three runs go at once, and the next begins when one ends", async (t) => {
  const { clock, pc, engine, once } = open(t);
  for (const name of ["A", "B", "C", "D"]) once(HOUR, { name });
  await clock.turn(HOUR);
  engine.tick();
  await setImmediate();
  assert.deepEqual(
    pc.sent.map(({ row }) => row.name),
    ["A", "B", "C"],
  );
  pc.sent[1]!.end({ status: "done" });
  await setImmediate();
  await setImmediate();
  assert.equal(pc.sent.at(-1)!.row.name, "D");
});

test("a run is dropped when its schedule, its account or its folder is gone", async (t) => {
  const { clock, pc, engine } = open(t);
  const { id } = engine.create(DAILY);
  engine.action(id, "run");
  await setImmediate();
  const [first] = pc.sent;
  first!.check();
  pc.world.ownerId = "grace";
  assert.throws(first!.check, /removed or changed/);
  pc.world.ownerId = "ada";
  engine.action(id, "remove");
  assert.throws(first!.check, /removed or changed/);
  first!.end({ status: "done" });
  await setImmediate();
  assert.deepEqual([engine.list(), pc.told], [[], []]);

  engine.create(DAILY);
  pc.world.hasFolder = false;
  await clock.turn(HOUR);
  engine.tick();
  await setImmediate();
  const [run] = engine.list()[0]!.runs;
  assert.deepEqual(
    [run!.status, run!.error],
    ["failed", "The project folder is no longer on this computer."],
  );
});

test("a schedule keeps its own chat, and makes another when that is deleted", async (t) => {
  const { clock, pc, engine } = open(t);
  const { id } = engine.create(DAILY);
  for (const step of ["first", "again", "deleted"]) {
    if (step === "deleted") pc.chats.delete("chat-1");
    engine.action(id, "run");
    await setImmediate();
    pc.sent.at(-1)!.end({ status: "done" });
    await setImmediate();
  }
  assert.deepEqual(
    pc.sent.map(({ chatId }) => chatId),
    ["chat-1", "chat-1", "chat-2"],
  );
  // A Run now before the due time doesn't use that run up, not even when it ends after it.
  assert.equal(engine.list()[0]!.nextAt, MONDAY_9);
  engine.action(id, "run");
  await clock.turn(2 * HOUR);
  pc.sent.at(-1)!.end({ status: "done" });
  await clock.turn(0);
  await clock.turn(0);
  assert.equal(pc.sent.length, 5);
});

test("a hundred schedules with full histories fit and are read again, and a damaged one stops no other", async (t) => {
  const { pc, engine, clock } = open(t);
  for (let index = 0; index < 100; index += 1) engine.create({ ...DAILY, repoPath: `/work/${index % 10}` });
  assert.throws(() => engine.create(DAILY), /The limit is 100/);
  engine.stop();

  const stored = JSON.parse(readFileSync(pc.file, "utf8"));
  const run = { dueAt: 1, at: 1, status: "done", chatId: "c", manual: false, seen: true };
  for (const [index, row] of stored.rows.entries())
    row.runs = Array.from({ length: 50 }, (_, at) => ({
      ...run,
      runId: `${index}-${at}`,
      summary: "é".repeat(100),
    }));
  stored.rows[3].when = { frequency: "daily", time: "25:00", timezone: "Mars/Base" };
  // With one more run the file would be too long to be read again.
  const room = MAX_BYTES - Buffer.byteLength(JSON.stringify(stored));
  stored.rows[50].prompt = "x".repeat(room - 100);
  writeFileSync(pc.file, JSON.stringify(stored));

  const next = pc.start();
  next.action(next.list()[0]!.id, "run");
  await setImmediate();
  pc.sent[0]!.end({ status: "done", summary: "字".repeat(300) });
  await setImmediate();

  const last = pc.start().list();
  assert.equal(last.length, 99);
  assert.equal(last[0]!.runs[0]!.at, clock.now());
  assert.ok(
    last.every(({ runs }) => runs.length >= 48),
    "only the oldest runs went",
  );
  assert.equal(JSON.parse(readFileSync(pc.file, "utf8")).rows.length, 100);
  assert.match(String(pc.faults[0]), /1 of the saved schedules/);
});

test("a damaged file is set aside, its whole rows go on, and the user hears which file it was", async (t) => {
  const { clock, pc, engine } = open(t);
  for (const name of ["First", "Second"]) engine.create({ ...DAILY, name });
  const whole = readFileSync(pc.file, "utf8");
  for (const [content, kept] of [
    [whole.slice(0, -40), ["First"]],
    [whole.replace('"name":"First"', '"name":First"'), ["Second"]],
    [whole.replace('"version":1', '"version":2'), ["First", "Second"]],
    ["{", []],
    [" ".repeat(MAX_BYTES + 1), []],
  ] as const) {
    writeFileSync(pc.file, content);
    const next = pc.start();
    const names = next.list().map(({ name }) => name);
    assert.deepEqual(names.sort(), kept, content.slice(0, 20));
    assert.equal(next.create(DAILY).name, "Check the logs");
    const [, aside = ""] =
      /^agent-schedules\.json was damaged\..* now (.*)\.$/.exec(pc.told.pop() ?? "") ?? [];
    assert.equal(readFileSync(join(dirname(pc.file), aside), "utf8"), content);
    await clock.turn(1000);
  }
  pc.start().forgetOwner("ada");
  const left = readdirSync(dirname(pc.file)).map((name) =>
    readFileSync(join(dirname(pc.file), name), "utf8"),
  );
  assert.ok(left.every((text) => !text.includes("ada")));
});

test("a file that the disk refuses runs nothing until it can be read", (t) => {
  const { pc, engine } = open(t);
  engine.create(DAILY);
  const next = pc.start();
  renameSync(pc.file, `${pc.file}.away`);
  mkdirSync(pc.file);
  assert.throws(() => next.list(), { message: "Saved schedules could not be read. No schedules will run." });
  rmdirSync(pc.file);
  renameSync(`${pc.file}.away`, pc.file);
  assert.equal(next.list().length, 1);
});

test("each account sees and runs its own schedules, and a deleted one leaves none", async (t) => {
  const { clock, pc, engine } = open(t);
  engine.create(DAILY);
  pc.world.ownerId = "grace";
  engine.create({ ...DAILY, name: "Grace's" });
  assert.deepEqual(
    engine.list().map(({ name }) => name),
    ["Grace's"],
  );
  engine.forgetOwner("ada");
  assert.doesNotMatch(readFileSync(pc.file, "utf8"), /\bada\b/);
  pc.world.ownerId = "";
  assert.throws(() => engine.list(), /^Error: Sign in to Tamsel to use schedules\.$/);
  assert.equal(engine.attentionCount(), 0);
  await clock.turn(DAY);
  for (const ownerId of ["", "ada", "grace"]) {
    pc.world.ownerId = ownerId;
    engine.tick();
    await setImmediate();
    assert.equal(pc.sent.length, ownerId === "grace" ? 1 : 0);
  }
});

test("a schedule that fails to start is reported, and those behind it run", async (t) => {
  const { clock, pc, once } = open(t);
  pc.chats.add("odd");
  once(HOUR, { name: "Odd", target: { chatId: "odd" } });
  once(HOUR, { name: "Next" });
  await clock.turn(HOUR);
  const isBusy = (chatId: string) => {
    if (chatId === "odd") throw new Error("odd");
    return false;
  };
  pc.start({ isBusy }).tick();
  await setImmediate();
  assert.deepEqual([pc.sent.map(({ row }) => row.name), pc.faults.length], [["Next"], 1]);
});
