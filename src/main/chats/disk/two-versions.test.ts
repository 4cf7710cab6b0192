import assert from "node:assert/strict";
import {
  copyFileSync,
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { lacksBirthTimes, scratchFolder } from "../../../../test/folders.ts";
import { git, repository } from "../../../../test/git.ts";
import { until } from "../../../../test/until.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import { agentsFor, given, type OpenAgents, onDisk, openAgents, rowsOf } from "../../turns/agents.fixture.ts";
import { chatPath } from "../index.ts";
import { writeChatFile } from "./chat-file-write.ts";

async function withChat(t: TestContext, ...words: string[]) {
  const app = agentsFor(t);
  repository(app.repoPath);
  const chat = await app.newChat();
  const send = async (text: string, by: OpenAgents = app) => given(await by.zp.chatSend({ ...chat, text }));
  for (const text of words) await send(text);
  await app.chats.saveAll();
  const saidIn = async (by: OpenAgents, address = chat) =>
    (await by.open(address)).messages.flatMap(({ role, text }) => (role === "user" ? text : []));
  const idOf = async (words: string) =>
    (await app.open(chat)).messages.find(({ text }) => text === words)!.id;
  return { ...app, chat, file: chatPath(chat), send, saidIn, idOf };
}

test("what was said while a project was away outlives a quit, and is in its file when it is back", async (t) => {
  const app = await withChat(t, "One");
  app.engine.next.push((agent) => {
    renameSync(app.repoPath, `${app.repoPath}-away`);
    agent.tell({ kind: "text", text: "Said meanwhile" });
  });
  assert.equal((await app.zp.chatSend({ ...app.chat, text: "Two" })).ok, false);
  await app.chats.saveAll();
  renameSync(`${app.repoPath}-away`, app.repoPath);

  const restarted = openAgents(app.folder);
  assert.equal((await restarted.list())[0]?.messageCount, 6);
  await until(() => onDisk(app.chat).messages.some(({ text }) => text === "Said meanwhile"));
  await restarted.close();
});

test("the rest of an answer outlives a kill though its chats' folder was moved and linked meanwhile", async (t) => {
  const app = await withChat(t, "One");
  const [state, moved] = [dirname(dirname(app.file)), join(app.folder, "moved")];
  app.engine.next.push((agent) => {
    renameSync(state, moved);
    symlinkSync(moved, state, "junction");
    agent.tell({ kind: "text", text: "Said meanwhile" });
  });
  await app.zp.chatSend({ ...app.chat, text: "Two" });
  await assert.rejects(app.chats.saveAll(), /reached through a link/);
  rmSync(state);
  renameSync(moved, state);

  const restarted = openAgents(app.folder);
  assert.ok(rowsOf(await restarted.open(app.chat)).includes("text: Said meanwhile"));
  await restarted.close();
});

test("another computer's file of the same size and moment takes no word from the app's own copy", async (t) => {
  for (const isAway of [true, false]) {
    const app = await withChat(t, "One");
    app.engine.next.push((agent) => {
      if (isAway) renameSync(app.repoPath, `${app.repoPath}-away`);
      agent.tell({ kind: "text", text: "Ours" });
    });
    await app.zp.chatSend({ ...app.chat, text: "Two" });
    await app.close();
    if (isAway) renameSync(`${app.repoPath}-away`, app.repoPath);
    const copy = globSync(join(app.folder, "data", "chat-copies", "*", basename(app.file)))[0]!;
    const text = readFileSync(copy, "utf8");
    const { id } = JSON.parse(text).messages.find((message: ChatMessage) => message.text === "Ours");
    writeFileSync(app.file, text.replace("Ours", "Them").replaceAll(id, id.replace(/.$/, "_")));
    const { ctimeMs, mtime } = statSync(copy);
    const writtenAt = isAway ? new Date(ctimeMs - 20) : mtime;
    utimesSync(app.file, writtenAt, writtenAt);
    utimesSync(join(dirname(app.file), "index.json"), new Date(), new Date());

    const restarted = openAgents(app.folder);
    if (isAway) assert.equal((await restarted.list())[0]?.messageCount, 7);
    const rows = rowsOf(await restarted.open(app.chat));
    assert.deepEqual(rows.filter((row) => /Ours|Them/.test(row)).sort(), ["text: Ours", "text: Them"]);
    await restarted.close();
  }
});

test("what was said while a disk was away is in its project, though a backup was opened meanwhile", async (t) => {
  const app = await withChat(t, "One");
  const [away, backup] = [`${app.repoPath}-away`, `${app.repoPath}-backup`];
  cpSync(app.repoPath, backup, { recursive: true });
  app.engine.next.push((agent) => {
    renameSync(app.repoPath, away);
    agent.tell({ kind: "text", text: "Said meanwhile" });
  });
  await app.zp.chatSend({ ...app.chat, text: "Two" });
  await app.chats.saveAll();
  await app.list(backup);
  renameSync(away, app.repoPath);

  const restarted = openAgents(app.folder);
  assert.ok(rowsOf(await restarted.open(app.chat)).includes("text: Said meanwhile"));
  await restarted.close();
});

test("the rest of an answer follows a folder that was renamed and opened meanwhile", {
  skip: lacksBirthTimes(),
}, async (t) => {
  const app = await withChat(t, "One");
  const renamed = `${app.repoPath}-renamed`;
  app.engine.next.push(async (agent) => {
    renameSync(app.repoPath, renamed);
    await app.list(renamed);
    agent.tell({ kind: "text", text: "Said meanwhile" });
  });
  await app.zp.chatSend({ ...app.chat, text: "Two" });
  await app.close();

  const restarted = openAgents(app.folder);
  rmSync(app.repoPath, { recursive: true });
  await restarted.list(renamed);
  const { messages } = await restarted.open({ ...app.chat, repoPath: renamed });
  assert.equal(messages.filter(({ text }) => text === "Said meanwhile").length, 1);
  await restarted.close();
});

test("an older file costs no word, also not in a running app, and brings back nothing that was taken out", async (t) => {
  const app = await withChat(t, "One", "Secret", "Edited");
  const older = readFileSync(app.file);
  given(await app.zp.chatDeleteExchange({ ...app.chat, messageId: await app.idOf("Secret") }));
  given(await app.zp.chatRewind({ ...app.chat, messageId: await app.idOf("Edited") }));
  await app.send("Anew");
  await app.chats.saveAll();
  writeFileSync(app.file, older);
  assert.deepEqual(await app.saidIn(app), ["One", "Anew"]);
  await app.send("Last");

  writeFileSync(app.file, older);
  const restarted = openAgents(app.folder);
  assert.deepEqual(await app.saidIn(restarted), ["One", "Anew", "Last"]);
  await restarted.close();
});

test("a file that Git has set back is left to Git until somebody speaks in the chat", async (t) => {
  const app = await withChat(t, "One");
  git(app.repoPath, "add", "-f", dirname(app.file));
  git(app.repoPath, "commit", "-qm", "One");
  await app.send("Two");
  await app.chats.saveAll();
  git(app.repoPath, "checkout", "-q", ".");
  const restarted = openAgents(app.folder);
  assert.equal((await restarted.list())[0]?.messageCount, 6);
  assert.deepEqual(await app.saidIn(restarted), ["One", "Two"]);
  await restarted.close();
  assert.equal(String(git(app.repoPath, "status", "--short")), "");
  const again = openAgents(app.folder);
  await app.send("Three", again);
  await again.close();
  assert.equal(onDisk(app.chat).messages.filter(({ role }) => role === "user").length, 3);
});

test("a long chat's older file and what lay beside it take nothing from the app's own copy", async (t) => {
  const app = await withChat(t, "One", "Long ago. ".repeat(20_000), "Beside");
  const parts = [app.file, `${app.file}.journal`];
  await app.send("Beside again");
  const older = parts.map((part) => readFileSync(part));
  git(app.repoPath, "add", "-f", app.file);
  await app.send("Last");
  await app.chats.saveAll();
  for (const [at, part] of parts.entries()) writeFileSync(part, older[at]!);
  for (let start = 0; start < 3; start++) {
    const clock = turnedClock();
    const restarted = openAgents(app.folder, { clock });
    assert.equal((await app.saidIn(restarted)).at(-1), "Last");
    // By then the journal is due to be put into the chat's file.
    if (start === 0) await clock.turn(60_000);
    await restarted.close();
  }
});

test("another computer's version that a sync program put beside a chat goes into it", async (t) => {
  const cases = [
    { isChat: true, isInGit: false },
    { isChat: true, isInGit: true },
    { isChat: false, isInGit: false },
  ];
  for (const { isChat, isInGit } of cases) {
    const app = await withChat(t, "One");
    const beside = app.file.replace(".json", ".sync-conflict-20261229-101010-ABCDEFG.json");
    const theirs = readFileSync(app.file, "utf8")
      .replaceAll('"id":"m-', '"id":"m-x')
      .replaceAll("One", "Laptop");
    writeFileSync(beside, isChat ? theirs : theirs.replaceAll(app.chat.chatId, "chat-another-00001"));
    if (isInGit) {
      git(app.repoPath, "add", "-f", app.file, beside);
      git(app.repoPath, "commit", "-qm", "One");
    }
    const goes = isChat && !isInGit;
    const [copy] = globSync(`${app.folder}/data/chat-copies/*/${app.chat.chatId}.json`);
    const restarted = openAgents(app.folder);
    await restarted.list();
    assert.deepEqual(await app.saidIn(restarted), isChat ? ["One", "Laptop"] : ["One"]);
    if (goes) await until(() => !existsSync(beside));
    if (isInGit) await until(() => readFileSync(copy!, "utf8").includes("Laptop"));
    await restarted.close();
    assert.equal(existsSync(beside), !goes);
    assert.equal(String(git(app.repoPath, "status", "--short")), "");
    if (!isInGit) continue;

    // A message is enough to write the words into the tracked file, even if the chats were not listed before.
    const again = openAgents(app.folder);
    await app.send("Three", again);
    await again.close();
    assert.ok(readFileSync(app.file, "utf8").includes("Laptop"));
  }
});

test("a second version that is written anew while it is taken in stays until that was read too", async (t) => {
  const app = await withChat(t, "One");
  const beside = app.file.replace(".json", " (2).json");
  const theirs = (words: string) =>
    readFileSync(app.file, "utf8").replaceAll('"id":"m-', `"id":"m-${words}`).replaceAll("One", words);
  const [first, later] = ["Laptop", "Later"].map(theirs);
  writeFileSync(beside, first!);
  let isOver = false;
  const restarted = openAgents(app.folder, {
    async writer(request) {
      if (request.file === app.file && "data" in request) writeFileSync(beside, later!);
      const result = writeChatFile(request);
      if (request.file === beside && "data" in request) isOver = true;
      return result;
    },
  });
  await restarted.list();
  await until(() => isOver);
  await restarted.close();
  const again = openAgents(app.folder);
  await again.list();
  assert.deepEqual(await app.saidIn(again), ["One", "Laptop", "Later"]);
  await again.close();
});

test("an older file takes nothing from notes that were written after the clock was set back", async (t) => {
  const clock = turnedClock();
  const app = agentsFor(t, { clock });
  const chat = await app.newChat();
  given(await app.zp.chatSetNotes({ ...chat, notes: "Old" }));
  const older = readFileSync(chatPath(chat));
  const { now } = clock;
  t.mock.method(clock, "now", () => now() - 3600_000);
  given(await app.zp.chatSetNotes({ ...chat, notes: "New" }));
  await app.close();
  writeFileSync(chatPath(chat), older);

  const later = openAgents(app.folder, { clock });
  assert.equal((await later.open(chat)).notes, "New");
  await later.close();
});

test("what was deleted on the other computer is gone here too, also from the second copy", async (t) => {
  const here = await withChat(t, "One", "Secret", "Three");
  const there = openAgents(scratchFolder(t));
  t.after(there.close);
  const elsewhere = { ...here.chat, repoPath: there.repoPath };
  mkdirSync(dirname(chatPath(elsewhere)), { recursive: true });
  copyFileSync(here.file, chatPath(elsewhere));
  given(await there.zp.chatDeleteExchange({ ...elsewhere, messageId: await here.idOf("Secret") }));
  given(await there.zp.chatSetNotes({ ...elsewhere, notes: "Theirs" }));
  copyFileSync(chatPath(elsewhere), here.file);

  const restarted = openAgents(here.folder);
  t.after(restarted.close);
  assert.deepEqual(await here.saidIn(restarted), ["One", "Three"]);
  await here.send("Four", restarted);
  await restarted.chats.saveAll();
  assert.ok(!readFileSync(here.file, "utf8").includes("Secret"));
  const copies = join(restarted.host.dataDir, "chat-copies");
  const files = readdirSync(copies, { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
  assert.ok(files.some(({ name }) => name === basename(here.file)));
  for (const { parentPath, name } of files)
    assert.ok(!readFileSync(join(parentPath, name), "utf8").includes("Secret"), name);
});

test("a chat that was deleted on the other computer isn't called lost here, unless it came back and then vanished", async (t) => {
  const here = await withChat(t, "Secret");
  const kept = await here.newChat();
  given(await here.zp.chatSend({ ...kept, text: "Kept" }));
  await here.chats.saveAll();
  const there = openAgents(scratchFolder(t));
  t.after(there.close);
  const sync = (from: OpenAgents, to: OpenAgents) => {
    const [source, target] = [from, to].map(({ repoPath }) => join(repoPath, ".tamsel"));
    rmSync(target!, { recursive: true, force: true });
    cpSync(source!, target!, { recursive: true, preserveTimestamps: true });
  };
  const lostIn = async (app: OpenAgents) =>
    given(await app.zp.chatTrouble({ repoPath: app.repoPath })).lost.map(({ id }) => id);
  sync(here, there);
  given(await there.zp.chatDelete({ ...here.chat, repoPath: there.repoPath }));
  await there.chats.saveAll();
  const deleted = readFileSync(here.file);
  sync(there, here);
  rmSync(chatPath(kept));
  assert.deepEqual(await lostIn(here), [kept.chatId]);
  assert.deepEqual(globSync(join(here.host.dataDir, "chat-copies", "*", `${here.chat.chatId}*`)), []);

  writeFileSync(here.file, deleted);
  const restarted = openAgents(here.folder);
  t.after(restarted.close);
  assert.equal((await restarted.list()).length, 1);
  assert.deepEqual(await lostIn(restarted), [kept.chatId]);
  rmSync(here.file);
  assert.deepEqual((await lostIn(restarted)).sort(), [here.chat.chatId, kept.chatId].sort());
});

test("a chat that is back in its folder is no longer deleted as a lost one", async (t) => {
  const app = await withChat(t, "One");
  const away = `${app.folder}/away.json`;
  renameSync(app.file, away);
  assert.equal(given(await app.zp.chatTrouble({ repoPath: app.repoPath })).lost.length, 1);
  copyFileSync(away, app.file);
  assert.equal((await app.zp.chatDelete({ ...app.chat, ifLost: true })).ok, false);
  assert.deepEqual(await app.saidIn(app), ["One"]);
});

test("chats that Git has stashed find their place free when they come back", async (t) => {
  const app = await withChat(t, "One");
  given(await app.zp.chatMarkRead(app.chat));
  git(app.repoPath, "stash", "-a");
  await app.list();
  await app.chats.saveAll();
  git(app.repoPath, "stash", "pop");
  assert.deepEqual(await app.saidIn(app), ["One"]);
});
