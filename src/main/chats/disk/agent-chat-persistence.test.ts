import assert from "node:assert/strict";
import fs, {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { basename, dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { onDisk, rowsOf } from "../../turns/agents.fixture.ts";
import { onlyCopies, openStore, watchedDisk } from "../chats.fixture.ts";
import { chatPath, indexPath } from "./chat-paths.ts";
import { type ChatWriter, createChatWriter } from "./chat-writer.ts";

async function savedChat(t: TestContext, writer?: ChatWriter) {
  const [clock, disk, repoPath] = [turnedClock(), watchedDisk(), scratchFolder(t)];
  const store = openStore(clock, writer ?? disk.writer);
  const chat = { repoPath, chatId: store.createChat(repoPath, {}).id };
  await store.flushChat(chat);
  disk.requests.length = 0;
  const say = (text: string) => store.appendMessage(chat, { role: "assistant", kind: "text", text });
  const written = () =>
    disk.requests.splice(0).map((request) => {
      if (basename(request.file) === "index.json") return "index";
      return "changes" in request ? request.changes.length : "whole";
    });
  return { clock, disk, store, chat, say, written };
}

test("a chat that never rests is written as its changes every 2 s, and its index every 10 s and last", async (t) => {
  const { clock, store, chat, say, written } = await savedChat(t);
  for (let step = 0; step < 15; step++) {
    say(`Step ${step}`);
    assert.equal(store.readChat(chat)?.messages.length, step + 1);
    await clock.turn(660);
  }
  assert.deepEqual(written(), [4, 4, 4]);
  await clock.turn(100);
  assert.deepEqual(written(), [3, "index"]);
  assert.deepEqual(onDisk(chat), JSON.parse(JSON.stringify(store.readChat(chat))));
  assert.equal(clock.waiting(), 0);
});

test("what changes after the quit's last save keeps no process alive, and can still be written", async (t) => {
  const { clock, store, chat, say } = await savedChat(t);
  say("One");
  await setImmediate();
  store.close();
  say("Two");
  await setImmediate();
  assert.equal(clock.waiting(), 0);
  await store.flushChat(chat);
  assert.deepEqual(rowsOf(onDisk(chat)), ["text: One", "text: Two"]);
});

test("an index that is overdue is not written between a chat's change and its row's", async (t) => {
  const { clock, chat, say } = await savedChat(t);
  say("One");
  const late = clock.steady() + 10_000;
  t.mock.method(clock, "steady", () => late);
  say("Two");
  await setImmediate();
  const { chats } = JSON.parse(readFileSync(indexPath(chat.repoPath), "utf8"));
  assert.deepEqual([chats[0].messageCount, onDisk(chat).messages.length], [2, 2]);
});

test("only their owner can read the chats", { skip: process.platform === "win32" }, async (t) => {
  const file = chatPath((await savedChat(t)).chat);
  const modes = [file, dirname(file), dirname(dirname(file))].map((path) => statSync(path).mode & 0o777);
  assert.deepEqual(modes, [0o600, 0o700, 0o700]);
});

test("a failed save is told once, stays in memory and goes whole the next time", async (t) => {
  const { clock, disk, store, chat, say, written } = await savedChat(t);
  disk.refuses = () => "EIO";
  for (const text of ["One", "Two"]) {
    say(text);
    await clock.turn(2000);
  }
  assert.deepEqual([written(), store.reports], [[1, "whole"], ["EIO: refused"]]);
  assert.equal((await store.flushWrites())?.code, "EIO");

  disk.refuses = () => "";
  assert.equal(await store.flushWrites(), null);
  assert.deepEqual(rowsOf(onDisk(chat)), ["text: One", "text: Two"]);
});

test("a failed save is tried again by itself, at least once a minute, until it works, also after the time was set back", async (t) => {
  const { clock, disk, store, chat, say, written } = await savedChat(t);
  disk.refuses = (file) => (file === chatPath(chat) ? "ENOSPC" : "");
  say("One");
  for (let second = 0; second < 600; second++) await clock.turn(1000);
  assert.ok(written().length < 30, "a disk that stays full is not written to all the time");

  disk.refuses = () => "";
  const { now } = clock;
  t.mock.method(clock, "now", () => now() - 3600_000);
  for (let second = 0; second < 60; second++) await clock.turn(1000);
  assert.deepEqual([rowsOf(onDisk(chat)), store.reports.length, clock.waiting()], [["text: One"], 1, 0]);
});

for (const [length, earlier] of [
  ["short", "Hello"],
  ["long", "Hello. ".repeat(20_000)],
] as const)
  test(`a write that runs out of room leaves a ${length} chat as it was`, async (t) => {
    const { clock, store, chat, say } = await savedChat(t);
    say(earlier);
    await store.flushChat(chat);
    const write = fs.writeFileSync;
    t.mock.method(fs, "writeFileSync", (file: string | number, text: string) => {
      write(file, text.slice(0, 10));
      throw new Error("ENOSPC: no space left on device");
    });
    syncBuiltinESMExports();
    t.after(() => {
      t.mock.reset();
      syncBuiltinESMExports();
    });
    say("One");
    await clock.turn(9000);
    assert.deepEqual(store.reports, ["ENOSPC: no space left on device"], "nothing is called saved");
    const failure = await store.flushChat(chat);
    assert.ok(existsSync(failure!.copyFailure!.folder), "the full disk can be named");
    const restarted = openStore(turnedClock(), onlyCopies);
    assert.deepEqual(rowsOf(restarted.readChat(chat)!), [`text: ${earlier}`]);
    const folder = dirname(chatPath(chat));
    const left = readdirSync(folder).filter((name) => statSync(join(folder, name)).size > 0);
    assert.deepEqual(left, [basename(chatPath(chat)), "index.json"]);
  });

test("a change from outside is never written over", async (t) => {
  const { store, chat, say } = await savedChat(t);
  const retitle = (title: string) =>
    writeFileSync(chatPath(chat), JSON.stringify({ ...onDisk(chat), title }));
  retitle("Theirs");
  assert.equal(store.readChat(chat)?.title, "Theirs");

  say("One");
  retitle("Theirs again");
  assert.deepEqual([await store.flushChat(chat), store.reports], [null, []]);
  assert.deepEqual([onDisk(chat).title, rowsOf(onDisk(chat))], ["Theirs again", ["text: One"]]);
});

test("what changed before and while a project was away is saved when it is back", async (t) => {
  const { store, chat, say } = await savedChat(t, createChatWriter());
  store.updateChat(chat, { agentName: "Cart" });
  renameSync(chat.repoPath, `${chat.repoPath}-away`);
  t.after(() => rmSync(`${chat.repoPath}-away`, { recursive: true, force: true }));
  assert.equal(store.readChat(chat)?.agentName, "Cart");
  assert.ok(await store.flushChat(chat), "it could not be saved");
  say("One");

  renameSync(`${chat.repoPath}-away`, chat.repoPath);
  assert.equal(await store.flushChat(chat), null);
  assert.deepEqual([onDisk(chat).agentName, rowsOf(onDisk(chat))], ["Cart", ["text: One"]]);
});

test("two copies that write one chat at the same moments lose none of each other's rows", async (t) => {
  const { store, chat } = await savedChat(t, createChatWriter());
  const copies = [store, openStore(turnedClock(), createChatWriter())];
  await Promise.all(
    copies.map(async (copy) => {
      for (let step = 0; step < 100; step++) {
        copy.appendMessage(chat, { role: "assistant", kind: "text", text: `Step ${step}` });
        await copy.flushWords(chat);
      }
    }),
  );
  for (const copy of copies) assert.equal(await copy.flushWrites(), null);
  assert.equal(onDisk(chat).messages.length, 200);
});

test("more chats than the cache holds can wait to be written", async (t) => {
  const { store, chat } = await savedChat(t);
  const { repoPath } = chat;
  const others = Array.from({ length: 30 }, () => ({ repoPath, chatId: store.createChat(repoPath, {}).id }));
  for (const other of others)
    assert.ok(store.appendMessage(other, { role: "user", kind: "text", text: "Hi" }));
  await store.flushWrites();
  assert.deepEqual(others.flatMap((other) => rowsOf(onDisk(other))).length, 30);
});

test("the lists of many projects stay in memory, and push no chat out", async (t) => {
  const { store, chat } = await savedChat(t);
  const projects = Array.from({ length: 30 }, () => scratchFolder(t));
  for (const repoPath of projects) store.createChat(repoPath, {});
  await store.flushWrites();
  const held = store.readChat(chat);
  const listAll = () => Promise.all(projects.map(store.listChats));
  const lists = await listAll();
  const again = await listAll();
  assert.ok(lists.flat().every((row, at) => row === again.flat()[at]));
  assert.equal(lists.flat().length, projects.length);
  assert.equal(store.readChat(chat), held);
});

test("a chat that has rested for an hour leaves memory with the next save, and one in use stays", async (t) => {
  const { clock, store, chat, say } = await savedChat(t);
  say("Before lunch");
  const other = { repoPath: chat.repoPath, chatId: store.createChat(chat.repoPath, {}).id };
  await store.flushWrites();
  const [rested, used] = [store.readChat(chat), store.readChat(other)];
  await clock.turn(59 * 60_000);
  store.readChat(other);
  await clock.turn(2 * 60_000);
  store.createChat(chat.repoPath, {});
  await store.flushWrites();
  assert.equal(store.readChat(other), used);
  assert.notEqual(store.readChat(chat), rested);
  assert.deepEqual(rowsOf(store.readChat(chat)!), ["text: Before lunch"]);
});

test("a writer thread that dies is replaced, and what it held is written all the same", async (t) => {
  const workers: Worker[] = [];
  const writer = createChatWriter(() => {
    const diesAtOnce = workers.length === 1;
    const real = join(import.meta.dirname, "agent-chat-write-worker.ts");
    workers.push(diesAtOnce ? new Worker("process.exit(3)", { eval: true }) : new Worker(real));
    return workers.at(-1)!;
  });
  const { clock, store, chat, say } = await savedChat(t, writer);
  await workers[0]!.terminate();

  say("One");
  await clock.turn(2000);
  await until(() => onDisk(chat).messages.length);

  assert.deepEqual([workers.length, store.reports], [3, ["Chat writer exited (3)"]]);
  assert.equal(await store.flushWrites(), null);
});
