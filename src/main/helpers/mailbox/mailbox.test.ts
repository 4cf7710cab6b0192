import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { type TurnedClock, turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { createMailboxStore, type MailboxTarget, type Outcome, UNCONFIRMED } from "./mailbox-store.ts";
import { createMailboxWorker } from "./mailbox-worker.ts";

const target = (key: string, more: Partial<MailboxTarget> = {}): MailboxTarget => ({
  key,
  repoPath: "/shop",
  chatId: "c1",
  messageId: `row-${key}`,
  taskId: `task-${key}`,
  cli: "claude",
  name: "Scout",
  parentSession: "",
  accountId: "",
  ...more,
});

function openStore(t: TestContext, clock: TurnedClock = turnedClock()) {
  const file = join(scratchFolder(t), "box", "messages.db");
  const changed: string[] = [];
  const open = () =>
    createMailboxStore(file, { clock, onChange: ({ messageId }) => void changed.push(messageId) });
  const store = open();
  t.after(() => store.close());
  return { clock, file, store, open, changed };
}

test("a note whose answer was lost is saved once, and what can't be sent is refused", (t) => {
  const { store } = openStore(t);
  store.register(target("a"));
  store.enqueue("a", "note-0001", "  Also Europe ");
  store.enqueue("a", "note-0001", "Also Europe");
  assert.deepEqual(
    store.list("a").map(({ text, status }) => [text, status]),
    [["Also Europe", "waiting"]],
  );
  const refusals: [key: string, id: string, text: string, error: RegExp][] = [
    ["a", "note-0001", "Other words", /already used/],
    ["a", "short", "Hi", /message ID/],
    ["a", "note-0002", " ", /up to 32,000/],
    ["a", "note-0002", "x".repeat(32_001), /up to 32,000/],
    ["b", "note-0002", "Hi", /no delivery address/],
  ];
  for (const [key, id, text, error] of refusals) assert.throws(() => store.enqueue(key, id, text), error);
  store.enqueue("a", "note-0003", "x".repeat(32_000));
});

test("a helper's notes go one at a time and in order, at most four at once, and none is sent twice", async (t) => {
  const { clock, store } = openStore(t);
  const sent = new Map<string, (outcome: Outcome) => void>();
  const order: string[] = [];
  const deliver = (note: { id: string }) =>
    new Promise<Outcome>((resolve) => {
      order.push(note.id);
      sent.set(note.id, resolve);
    });
  const worker = createMailboxWorker({ clock, store, deliver, onError: assert.fail });
  for (const key of ["a", "b", "c", "d", "e"]) store.register(target(key));
  for (const id of ["a-000001", "a-000002", "b-000001", "c-000001", "d-000001", "e-000001"])
    store.enqueue(id[0]!, id, "Hi");
  worker.wake();
  await clock.turn(1000);
  assert.deepEqual(order.splice(0), ["a-000001", "b-000001", "c-000001", "d-000001"]);

  sent.get("a-000001")!({ status: "delivered", receipt: "{}" });
  sent.get("b-000001")!({ status: "failed", error: "Gone." });
  await clock.turn(1000);
  assert.deepEqual(order.splice(0), ["a-000002", "e-000001"]);
  for (const id of ["a-000002", "c-000001", "d-000001", "e-000001"])
    sent.get(id)!({ status: "delivered", receipt: "{}" });
  await clock.turn(1000);
  assert.equal(clock.waiting(), 0);

  // The one that failed holds up the next until the user has decided.
  store.enqueue("b", "b-000002", "And?");
  worker.wake();
  await clock.turn(5000);
  assert.deepEqual(order, []);
  store.act("b", "b-000001", "dismiss", false);
  await clock.turn(1000);
  assert.deepEqual(order, ["b-000002"]);
  worker.stop();
});

test("a note that waits for its next try doesn't wait longer because the time was set back", async (t) => {
  const { clock, store } = openStore(t);
  store.register(target("a"));
  store.enqueue("a", "note-0001", "Hi");
  store.claim();
  store.settle("note-0001", { status: "retry", error: "No." });
  const { now } = clock;
  t.mock.method(clock, "now", () => now() - 3600_000);
  assert.ok(store.claim());
});

test("a chat that is busy is asked again without end, and one that refuses only four times", async (t) => {
  for (const [status, waits, ending] of [
    ["waiting", [2000, 2000, 2000, 2000, 2000], "waiting"],
    ["retry", [5000, 30_000, 120_000], "failed"],
  ] as const) {
    const { clock, store } = openStore(t);
    store.register(target("a"));
    store.enqueue("a", "note-0001", "Hi");
    for (const wait of waits) {
      assert.ok(store.claim());
      store.settle("note-0001", { status, error: "No." });
      await clock.turn(wait - 1);
      assert.equal(store.claim(), undefined);
      await clock.turn(1);
    }
    assert.ok(store.claim());
    store.settle("note-0001", { status, error: "No." });
    assert.deepEqual([store.get("note-0001")?.status, store.get("note-0001")?.error], [ending, "No."]);
  }
});

test("only the user has a note sent again that may have arrived, and a delivered one stays so", (t) => {
  const { store, open } = openStore(t);
  store.register(target("a"));
  store.enqueue("a", "note-0001", "Hi");
  store.claim();
  const next = open();
  t.after(() => next.close());
  next.recover();
  assert.deepEqual([next.get("note-0001")?.status, next.get("note-0001")?.error], ["uncertain", UNCONFIRMED]);
  assert.equal(next.claim(), undefined);
  assert.throws(() => next.act("a", "note-0001", "retry", false), /Confirm/);
  assert.throws(() => next.act("b", "note-0001", "retry", true), /not in this mailbox/);
  next.act("a", "note-0001", "retry", true);
  assert.ok(next.claim());
  next.settle("note-0001", { status: "delivered", receipt: "{}" });
  next.settle("note-0001", { status: "uncertain", error: "Late." });
  assert.equal(next.get("note-0001")?.status, "delivered");
  assert.throws(() => next.act("a", "note-0001", "dismiss", false), /cannot be dismissed/);
});

test("the main agent's own notes are listed by the project's present path, and never sent", (t) => {
  const { store } = openStore(t);
  store.register(target("a"));
  const note = { text: "Skip the tests", turnMessageId: "m1" };
  store.recordMain("a", "main-00001", { ...note, status: "delivered", receipt: "{}" });
  store.recordMain("a", "main-00002", { ...note, text: "", status: "uncertain" });
  assert.equal(store.claim(), undefined);
  store.moveProjects((path) => path.replace("/shop", "/store"));
  assert.deepEqual(store.relayLines({ repoPath: "/shop", chatId: "c1" }), []);
  const lines = () => store.relayLines({ repoPath: "/store", chatId: "c1" });
  assert.deepEqual(
    lines().map(({ state, textKnown, messageId }) => [state, textKnown, messageId]),
    [
      ["delivered", true, "m1"],
      ["unknown", false, "m1"],
    ],
  );
  assert.throws(() => store.act("a", "main-00002", "retry", true), /cannot be resent/);
  store.act("a", "main-00002", "dismiss", false);
  assert.equal(lines().length, 1);
});

test("a damaged file is set aside, and an older one gains its new columns", (t) => {
  const { file, open, store } = openStore(t);
  store.close();
  writeFileSync(file, "no database at all, though long enough to be taken for the head of one ".repeat(20));
  const fresh = open();
  fresh.register(target("a"));
  fresh.close();
  const { DatabaseSync } = process.getBuiltinModule("node:sqlite");
  const db = new DatabaseSync(file);
  for (const column of ["origin", "turnMessageId"]) db.exec(`ALTER TABLE messages DROP COLUMN ${column}`);
  db.close();
  const mended = open();
  mended.enqueue("a", "note-0001", "Hi");
  assert.equal(mended.list("a")[0]?.origin, "panel");
  mended.close();
});

test("killed at any step, the app has sent a note once, or leaves it to the user", async (t) => {
  const folder = scratchFolder(t);
  const sent = join(folder, "sent.log");
  for (const step of ["saved", "claimed", "sent", "settled"]) {
    const file = join(folder, step, "messages.db");
    const words = [join(import.meta.dirname, "killed.fixture.ts"), file, sent, step];
    const child = spawn(process.execPath, words, { stdio: ["ignore", "pipe", "inherit"] });
    await once(child.stdout, "data");
    child.kill("SIGKILL");
    await once(child, "exit");

    const clock = turnedClock();
    const store = createMailboxStore(file, { clock, onChange() {} });
    store.recover();
    const deliver = async ({ id }: { id: string }): Promise<Outcome> => {
      appendFileSync(sent, `${id}\n`);
      return { status: "delivered", receipt: "{}" };
    };
    const worker = createMailboxWorker({ clock, store, deliver, onError: assert.fail });
    worker.wake();
    await clock.turn(600_000);
    worker.stop();
    const log = existsSync(sent) ? readFileSync(sent, "utf8").split("\n") : [];
    const times = log.filter((id) => id === `note-${step}`).length;
    const { status } = store.get(`note-${step}`)!;
    store.close();
    const isOnce = status === "delivered" && times === 1;
    assert.ok(isOnce || (status === "uncertain" && times <= 1), `${step}: ${status}, sent ${times} times`);
    assert.equal(status, step === "saved" || step === "settled" ? "delivered" : "uncertain");
  }
});
