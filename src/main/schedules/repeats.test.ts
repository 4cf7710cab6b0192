import assert from "node:assert/strict";
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { ChatRecord, TurnOutcome } from "../../common/contract/records/chat.ts";
import { createAgentRepeats, type RepeatHooks } from "./repeats.ts";

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const MONDAY_9 = Date.UTC(2026, 0, 5, 9);
const CHAT = { repoPath: "/work/shop", chatId: "a" };
const RULE = { frequency: "daily", time: "09:00", timezone: "UTC", missed: "catch-up" };

function open(t: TestContext) {
  const clock = turnedClock(MONDAY_9 - HOUR);
  const file = join(scratchFolder(t), "agent-repeats.json");
  const texts: Record<string, string> = { one: "Summarise the day", two: "Check the logs", three: "Tidy up" };
  const accounts = [{ id: "mail", status: "connected" }];
  const sent: { text: string; at: number; check(): Promise<unknown>; end(outcome: TurnOutcome): void }[] = [];
  const world = { ownerId: "ada", busy: false, isWaiting: false, faults: [] as unknown[] };
  const paused: string[] = [];
  const message = ([id, text]: [string, string]) => ({ id, role: "user", kind: "text", text, at: 1 });
  const hooks: RepeatHooks = {
    clock,
    file,
    changed() {},
    count() {},
    report: (_, error) => world.faults.push(error),
    damaged: (sentence) => world.faults.push(sentence),
    ownerId: () => world.ownerId,
    readChat: () => ({ messages: Object.entries(texts).map(message) }) as unknown as ChatRecord,
    selectedAccounts: async () => accounts,
    isAway: () => false,
    isBusy: () => world.busy,
    isWaiting: () => world.isWaiting,
    paused: (_, why) => paused.push(why),
    send: (_, text, check) => new Promise((end) => sent.push({ text, at: clock.now(), check, end })),
  };
  const engine = createAgentRepeats(hooks);
  const save = (messageId: string, more = {}) => engine.save(CHAT, { ...RULE, messageId, ...more });
  return {
    clock,
    file,
    texts,
    accounts,
    sent,
    paused,
    world,
    engine,
    save,
    restart: () => createAgentRepeats(hooks),
  };
}

test("a clock that starts far behind neither puts a repeat off nor sends it again", async (t) => {
  const { clock, engine, save, sent, restart } = open(t);
  await save("one");
  await clock.turn(-900 * DAY);
  await engine.tick();
  await clock.turn(900 * DAY);
  const later = restart();
  await later.tick();
  await setImmediate();
  assert.deepEqual([sent.length, later.list(CHAT)[0]?.nextAt], [0, MONDAY_9]);
});

test("a missed time is caught up once, or passed over, as the repeat says", async (t) => {
  const { clock, engine, save, sent } = open(t);
  await save("one");
  await save("two", { missed: "skip" });
  await clock.turn(9 * HOUR);
  await engine.tick();
  await setImmediate();
  assert.deepEqual(
    sent.map(({ text }) => text),
    ["Summarise the day"],
  );
  sent[0]!.end({ ok: true });
  await setImmediate();
  const [caught, skipped] = engine.list(CHAT);
  assert.deepEqual([caught!.lastRun?.status, skipped!.lastRun?.status], ["completed", "skipped"]);
  assert.deepEqual([caught!.nextAt, skipped!.nextAt], [MONDAY_9 + DAY, MONDAY_9 + DAY]);

  await clock.turn(MONDAY_9 + DAY + 59_000 - clock.now());
  await engine.tick();
  await setImmediate();
  assert.equal(sent.length, 3);
});

test("a run waits for its chat, however long, and is not lost when another turn came first", async (t) => {
  const { clock, engine, save, sent, world } = open(t);
  await save("one", { missed: "skip" });
  world.busy = true;
  await clock.turn(HOUR);
  await engine.tick();
  await clock.turn(5 * HOUR);
  world.busy = false;
  await engine.tick();
  await setImmediate();
  sent[0]!.end({ ok: false, refused: true, busy: true, error: "" });
  await setImmediate();
  const [repeat] = engine.list(CHAT);
  assert.deepEqual([repeat!.lastRun?.status, repeat!.nextAt, repeat!.enabled], ["waiting", MONDAY_9, true]);
  await engine.tick();
  await setImmediate();
  assert.equal(sent.length, 2);
});

test("what came due while a run waited is caught up once", async (t) => {
  const { clock, engine, save, sent } = open(t);
  await save("one");
  await clock.turn(HOUR);
  await engine.tick();
  await clock.turn(3 * DAY + HOUR);
  for (const _ of [1, 2]) {
    sent.at(-1)!.end({ ok: true });
    await setImmediate();
    await engine.tick();
    await setImmediate();
  }
  assert.deepEqual([sent.length, engine.list(CHAT)[0]!.nextAt], [2, MONDAY_9 + 4 * DAY]);
});

test("what no longer holds turns the repeat off, and says why", async (t) => {
  const { clock, texts, accounts, engine, save, sent, paused } = open(t);
  const problems: [string, () => void, RegExp][] = [
    ["one", () => (texts.one = "Something else"), /The original message changed/],
    ["two", () => delete texts.two, /no longer in this chat/],
    ["three", () => (accounts[0]!.status = "expired"), /no longer selected or connected/],
  ];
  for (const [id] of problems) await save(id);
  for (const [, spoil] of problems) spoil();
  await clock.turn(HOUR);
  await engine.tick();
  const repeats = engine.list(CHAT);
  assert.equal(sent.length, 0);
  for (const [index, [, , sentence]] of problems.entries()) {
    assert.equal(repeats[index]!.enabled, false);
    assert.match(paused[index]!, sentence);
    assert.match(repeats[index]!.lastRun!.error!, sentence);
  }
  await assert.rejects(engine.action(CHAT, repeats[0]!.id, "resume"), /The original message changed/);
});

test("runs that wait hold up no other", async (t) => {
  const { clock, engine, save, sent, world } = open(t);
  for (const id of ["two", "three"]) await save(id);
  await save("one", { time: "10:00" });
  await clock.turn(HOUR);
  await engine.tick();
  await clock.turn(HOUR);
  await engine.tick();
  await setImmediate();
  assert.equal(sent.length, 2);
  world.isWaiting = true;
  await engine.tick();
  await setImmediate();
  assert.equal(sent.length, 3);
});

test("a run that doesn't complete turns its repeat off until the user resumes it, and says so", async (t) => {
  const why = "This run did not complete. Check the chat, then resume when ready.";
  const moved = "Send a message there first.";
  const wayOn = `${moved} Then press Resume under Manage.`;
  for (const [outcome, told, kept] of [
    [{ ok: false, error: "API Error: Overloaded" }, "API Error: Overloaded", why],
    [{ ok: false, stopped: true }, why, why],
    [{ ok: false, refused: true, moved: true, error: moved }, wayOn, wayOn],
  ] as [TurnOutcome, string, string][]) {
    const { clock, engine, save, sent, paused } = open(t);
    const [{ id } = { id: "" }] = await save("one");
    await clock.turn(HOUR);
    await engine.tick();
    await setImmediate();
    sent[0]!.end(outcome);
    await setImmediate();
    const [off] = engine.list(CHAT);
    assert.deepEqual([off!.enabled, off!.lastRun?.error, paused], [false, kept, [told]]);
    await clock.turn(2 * DAY);
    await engine.tick();
    await setImmediate();
    assert.equal(sent.length, 1);
    const [on] = await engine.action(CHAT, id, "resume");
    assert.deepEqual([on!.enabled, on!.nextAt], [true, MONDAY_9 + 3 * DAY]);
  }
});

test("Run now keeps the next time, and a run that the app didn't outlive is not sent again", async (t) => {
  const { clock, engine, save, sent, paused, restart } = open(t);
  const [first] = await save("one");
  await engine.action(CHAT, first!.id, "run");
  await assert.rejects(save("one"), /Wait for this repeat to finish/);
  await setImmediate();
  sent[0]!.end({ ok: true });
  await setImmediate();
  assert.equal(engine.list(CHAT)[0]!.nextAt, MONDAY_9);

  await clock.turn(HOUR);
  await engine.tick();
  await setImmediate();
  await sent[1]!.check();
  engine.stop();
  await assert.rejects(sent[1]!.check(), /This repeat was removed/);
  sent[1]!.end({ ok: false, stopped: true });
  await setImmediate();

  const next = restart();
  await clock.turn(2 * DAY);
  await next.tick();
  await setImmediate();
  const [marked] = next.list(CHAT);
  assert.deepEqual([sent.length, marked!.enabled, marked!.lastRun?.status], [2, false, "interrupted"]);
  await next.tick();
  assert.deepEqual(paused, ["Tamsel closed during this run. Check the chat before resuming."]);
});

test("an outcome that the disk refuses is kept, and the others go on", async (t) => {
  const { clock, file, engine, save, sent, world } = open(t);
  await save("one");
  await save("two", { time: "09:30" });
  await clock.turn(HOUR);
  await engine.tick();
  await setImmediate();
  // No file can take the place of a folder.
  renameSync(file, `${file}.kept`);
  mkdirSync(join(file, "in the way"), { recursive: true });
  sent[0]!.end({ ok: true });
  await setImmediate();
  assert.match(String(world.faults[0]), /EISDIR|ENOTEMPTY|EEXIST|EPERM/);
  rmSync(file, { recursive: true });
  renameSync(`${file}.kept`, file);
  await clock.turn(15_000);
  assert.equal(engine.list(CHAT)[0]!.lastRun?.status, "completed");
  await clock.turn(HOUR / 2);
  await engine.tick();
  await setImmediate();
  assert.equal(sent.length, 2);
});

test("a save that the file could not be read with is refused alone", async (t) => {
  const { accounts, file, engine, save, restart } = open(t);
  await save("one");
  accounts.push(...Array.from({ length: 128 }, (_, index) => ({ id: `${index}`, status: "connected" })));
  await assert.rejects(save("two"), /Choose at most 128/);
  accounts.splice(1);
  accounts[0]!.id = "x".repeat(400_000);
  await assert.rejects(save("two"), /Remove an old repeat/);
  assert.equal(engine.list(CHAT).length, 1);

  const stored = JSON.parse(readFileSync(file, "utf8"));
  stored.rows.push({ ...stored.rows[0], id: "bad", messageHash: "" });
  writeFileSync(file, JSON.stringify(stored));
  assert.deepEqual(
    restart()
      .list(CHAT)
      .map(({ messageId }) => messageId),
    ["one"],
  );
});
