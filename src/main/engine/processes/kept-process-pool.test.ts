import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { CLAUDE_DIALECT, claudeStartsTurn } from "../claude/claude-protocol.ts";
import { Puppet, says, simpleWatch } from "../engine.fixture.ts";
import { CliProcess } from "./cli-process.ts";
import { KeptProcess } from "./kept-process.ts";
import { HELD_MS, IDLE_MS, KeptProcessPool } from "./kept-process-pool.ts";

const SESSION = { sessionId: "s1", chatId: "chat" };
const NEW_CHAT = { sessionId: "", chatId: "chat" };

function openPool({ adopts = true } = {}) {
  const clock = turnedClock();
  const pool = new KeptProcessPool(clock, { startsTurn: claudeStartsTurn, adopts });
  function park(fields: Partial<KeptProcess> = {}) {
    const cli = new Puppet();
    const process = new CliProcess(cli.asChild, { clock, cwd: "/", signal: () => {} });
    const entry = Object.assign(
      new KeptProcess(process, CLAUDE_DIALECT, clock),
      { signature: "a", sessionId: "s1", cli },
      fields,
    );
    pool.give(entry);
    return entry;
  }
  const held = (fields: Partial<KeptProcess> = {}) =>
    park({ watch: { ...simpleWatch(), busy: () => true }, ...fields });
  return { clock, pool, park, held };
}

const living = (...entries: KeptProcess[]) => entries.map(({ process }) => process.usable);

test("a chat gets its own process under the same signature, and its others end", () => {
  const { pool, park } = openPool();
  const entries = [park({ signature: "old" }), park(), park(), park({ sessionId: "s2", keptFor: "chat" })];
  assert.equal(pool.take("a", { sessionId: "", chatId: "" }), undefined);
  assert.equal(pool.take("a", NEW_CHAT), undefined);
  assert.equal(pool.take("a", SESSION), entries[1]);
  assert.deepEqual([living(...entries), pool.size], [[false, true, false, true], 1]);
});

test("a process with agents at work is taken whatever its signature", () => {
  const { pool, park, held } = openPool();
  park();
  const working = held({ signature: "old" });
  assert.equal(pool.has("new", SESSION), false);
  assert.equal(pool.take("a", SESSION), working);
});

test("a process started ahead is found by its chat until the chat knows its session", () => {
  const { pool, park } = openPool();
  const entry = park({ keptFor: "chat", unclaimed: true });
  assert.equal(pool.has("a", NEW_CHAT), true);
  entry.unclaimed = false;
  assert.deepEqual([pool.has("a", NEW_CHAT), pool.stopSessions(["chat", ""])], [false, 0]);
  entry.sessionId = "";
  assert.equal(pool.stopSessions(["chat", "chat"]), 1);
});

test("a process that has exited is never handed out, though its pipes are still open", () => {
  const { pool, park } = openPool();
  const { cli } = park();
  cli.exit(1);
  assert.equal(pool.take("a", SESSION), undefined);
  cli.close(1);
  assert.equal(pool.size, 0);
});

test("what nobody could take, and what comes after closing, is ended", () => {
  const { pool, park, held } = openPool();
  assert.deepEqual(living(park({ sessionId: "" })), [false]);
  const working = held();
  pool.closeAll();
  assert.deepEqual(living(working, park()), [false, false]);
});

test("stopping an idle chat spares its agents; deleting it does not", () => {
  const { pool, park, held } = openPool();
  const entries = [park(), held()];
  assert.deepEqual([pool.stopSessions(["s1"], { keepHeld: true }), living(...entries)], [1, [false, true]]);
  assert.deepEqual([pool.stopSessions(["s1"]), living(...entries)], [1, [false, false]]);
});

test("the oldest go when there are too many, and sooner under memory pressure", () => {
  const { pool, park, held } = openPool();
  const entries = [held(), park(), park(), park(), park(), park()];
  assert.deepEqual(living(...entries), [true, false, true, true, true, true]);
  pool.setMemoryPressure("warning");
  assert.deepEqual(living(...entries), [true, false, false, false, true, true]);
  pool.setMemoryPressure("critical");
  assert.deepEqual(living(...entries, park()), [true, false, false, false, false, false, false]);
});

test("after a sleep only those go on in which something works", () => {
  const { pool, park, held } = openPool();
  const entries = [held(), park()];
  pool.endIdle();
  assert.deepEqual(living(...entries), [true, false]);
});

test("a process in which agents work is kept for a day", async () => {
  const { clock, pool, held } = openPool();
  pool.setMemoryPressure("critical");
  const entry = held();
  await clock.turn(HELD_MS - 1);
  assert.deepEqual(living(entry), [true]);
  await clock.turn(IDLE_MS);
  assert.deepEqual(living(entry), [false]);
});

test("a process waits five minutes, or one under pressure", async () => {
  const cases = [
    { pressure: ["normal", "normal"], waits: 300_000 },
    { pressure: ["normal", "warning"], waits: 60_000 },
    { pressure: ["warning", "normal"], waits: 300_000 },
  ] as const;
  for (const { pressure, waits } of cases) {
    const { clock, pool, park } = openPool();
    pool.setMemoryPressure(pressure[0]);
    const entry = park();
    await clock.turn(50_000);
    pool.setMemoryPressure(pressure[1]);
    await clock.turn(waits - 50_001);
    assert.deepEqual(living(entry), [true]);
    await clock.turn(1);
    assert.deepEqual(living(entry), [false]);
  }
});

test("a turn that a parked process begins ends it, unless a chat can adopt the turn or it is an agent's own", () => {
  const cases = [
    { adopts: true, watch: undefined, lives: false, kept: 0 },
    { adopts: false, watch: simpleWatch(), lives: false, kept: 0 },
    { adopts: true, watch: simpleWatch(), lives: true, kept: 2 },
    { adopts: false, watch: { ...simpleWatch(), claims: () => true }, lives: true, kept: 0 },
  ];
  for (const { adopts, watch, lives, kept } of cases) {
    const entry = openPool({ adopts }).park({ watch });
    entry.cli.print(says.ended("a"), says.init, says.text("Report"));
    assert.deepEqual([entry.process.usable, entry.pendingLines.length], [lives, kept]);
  }
});
