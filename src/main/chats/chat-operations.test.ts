import assert from "node:assert/strict";
import fs, {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { until } from "../../../test/until.ts";
import { zpAgent } from "../../common/contract/agents.ts";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { senderFrom } from "../base/page-calls.fixture.ts";
import { createPageRegistry } from "../base/page-registry.ts";
import { realFolder } from "../projects/index.ts";
import {
  agentsFor,
  given,
  HAIKU,
  type OpenAgents,
  openAgents,
  rowsOf,
  untilStopped,
} from "../turns/agents.fixture.ts";
import { registerChatOperations } from "./chat-operations.ts";
import { openStore, watchedDisk } from "./chats.fixture.ts";
import { changesDir } from "./disk/chat-paths.ts";

test("stars, pins, read marks and saved answers last, and move no chat in its list", async (t) => {
  const clock = turnedClock();
  const app = agentsFor(t, { clock });
  const older = await app.newChat();
  await clock.turn(5);
  const newer = await app.newChat();
  await clock.turn(5);

  await app.zp.chatBookmark({ ...older, bookmarked: true });
  await app.zp.chatPin({ ...older, pinned: true });
  for (const at of [500, 400]) await app.zp.chatMarkRead({ ...older, at });
  for (const text of ["| a |\n\n- **It works.** Truly.", "A second save"])
    await app.zp.chatSavedAnswer({ ...older, action: "save", id: "m-1", text });
  await app.chats.saveAll();

  const restarted = openAgents(app.folder);
  const [first, second] = await restarted.list();
  assert.deepEqual(
    [first?.id, second?.bookmarked, second?.pinned, second?.readAt],
    [newer.chatId, true, true, 500],
  );
  assert.deepEqual(
    (await restarted.open(older)).savedAnswers?.map(({ title }) => title),
    ["It works."],
  );

  assert.deepEqual(await app.zp.chatRename({ ...older, agentName: "  " }), {
    ok: false,
    error: "Give the agent a name.",
  });
  await app.zp.chatRename({ ...older, agentName: "n".repeat(100) });
  assert.equal((await app.list())[0]?.agentName, "n".repeat(80));
});

test("the chats of a copied project folder get ids of their own, and the original's stay as they were", async (t) => {
  const app = agentsFor(t);
  const original = await app.newChat({ cwd: app.repoPath });
  await app.zp.chatSend({ ...original, text: "Build it" });
  await app.chats.saveAll();
  mkdirSync(changesDir(original), { recursive: true });
  const copy = join(app.folder, "copy");
  cpSync(app.repoPath, copy, { recursive: true });
  const alias = join(app.folder, "alias");
  symlinkSync(app.repoPath, alias);

  const lists = await Promise.all([copy, app.repoPath, alias, copy].map(app.list));
  assert.equal(lists[0]![0]!.isForeign, undefined, "all of it was written here");
  const [first, ...others] = lists.flatMap((rows) => rows.map(({ id }) => id));
  assert.notEqual(first, original.chatId);
  assert.deepEqual(others, [original.chatId, original.chatId, first]);
  // The file under the original's id may not be deleted from the copied project yet.
  await app.chats.saveAll();
  assert.deepEqual(readdirSync(join(copy, ".tamsel", "chats")).sort(), [
    `${first}.changes`,
    `${first}.json`,
    "index.json",
  ]);

  await app.zp.chatSend({ repoPath: copy, chatId: first!, text: "Now in the copy" });
  assert.equal(app.engine.last.options.sessionId, "", "the thread is the original's");
  assert.match(app.engine.last.prompt, /Build it/);
  assert.deepEqual(rowsOf(await app.open(original)), ["user: Build it", "text: Done.", "meta"]);
});

test("a chat that was made since the last list, or whose project was away, keeps its id, and its copy gets one", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat({ cwd: join(app.folder, "worktree") });
  await app.zp.chatSend({ ...chat, text: "Build it" });
  await app.chats.saveAll();
  const idsIn = async (by: OpenAgents, project: string) => (await by.list(project)).map(({ id }) => id);
  const [copy, backup] = [join(app.folder, "copy"), join(app.folder, "backup")];
  for (const to of [copy, backup]) cpSync(app.repoPath, to, { recursive: true });
  assert.notDeepEqual(await idsIn(app, copy), [chat.chatId]);
  assert.deepEqual(await idsIn(app, app.repoPath), [chat.chatId]);

  // While the project's disk is away, its backup can only be taken for the project itself, renamed.
  const away = `${app.repoPath}-away`;
  renameSync(app.repoPath, away);
  const inBackup = { ...chat, repoPath: backup };
  assert.deepEqual(await idsIn(app, backup), [chat.chatId]);
  given(await app.zp.chatSend({ ...inBackup, text: "Meanwhile" }));
  await app.chats.saveAll();
  renameSync(away, app.repoPath);
  assert.deepEqual(await idsIn(app, backup), [chat.chatId], "it may be at work");
  await app.close();

  const next = openAgents(app.folder);
  t.after(next.close);
  const [renewed] = await idsIn(next, backup);
  assert.notEqual(renewed, chat.chatId);
  assert.deepEqual(await idsIn(next, app.repoPath), [chat.chatId]);
  assert.ok(rowsOf(await next.open({ repoPath: backup, chatId: renewed! })).includes("user: Meanwhile"));
});

test("what was answered as saved is on the disk", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  const { zp } = app;
  const changes: [() => Promise<unknown>, Partial<ChatRecord>][] = [
    [() => zp.chatSetNotes({ ...chat, notes: "Ship on Friday" }), { notes: "Ship on Friday" }],
    [() => zp.chatRename({ ...chat, agentName: "Cart" }), { agentName: "Cart" }],
    [() => zp.chatBookmark({ ...chat, bookmarked: true }), { bookmarked: true }],
    [() => zp.chatPin({ ...chat, pinned: true }), { pinned: true }],
    [() => zp.chatMarkRead({ ...chat, at: 7 }), { readAt: 7 }],
    [() => zp.chatSetContext({ ...chat, contextChatIds: ["chat-a"] }), { contextChatIds: ["chat-a"] }],
    [() => zp.chatSetModels({ ...chat, effort: "high" }), { effort: "high" }],
  ];
  for (const [change, saved] of changes) {
    await change();
    assert.partialDeepStrictEqual(await openAgents(app.folder).open(chat), saved);
  }
});

test("after a rewind no thread remembers what the chat no longer holds", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  await app.zp.chatSend({ ...chat, text: "Keep this" });
  await app.zp.chatSend({ ...chat, text: "Forget this" });
  const messageId = (await app.open(chat)).messages[3]!.id;
  app.engine.next.push(untilStopped);
  const sending = app.zp.chatSend({ ...chat, text: "Busy", settings: { coderChoiceId: "codex:x" } });
  await until(() => app.engine.agents.length === 3);
  const busy = { ok: false, error: "That agent is still answering. Stop it first." };
  assert.deepEqual(await app.zp.chatRewind({ ...chat, messageId }), busy);
  await app.zp.chatStop(chat);
  await sending;

  const { chat: shortened, dropped } = given(await app.zp.chatRewind({ ...chat, messageId }));

  assert.deepEqual([rowsOf(shortened), dropped], [["user: Keep this", "text: Done.", "meta"], 5]);
  assert.deepEqual(await app.zp.chatDeleteExchange({ ...chat, messageId }), {
    ok: false,
    error: "That message is gone.",
  });
  await app.zp.chatSend({ ...chat, text: "Instead", settings: { coderChoiceId: HAIKU } });
  assert.equal(app.engine.last.options.sessionId, "");
  assert.match(app.engine.last.prompt, /Keep this/);
  assert.doesNotMatch(app.engine.last.prompt, /Forget this/);
});

test("a summary is written once for one conversation, and a failed one is not kept", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  await app.zp.chatSend({ ...chat, text: "Go" });
  const summary = () => app.zp.chatExport({ ...chat, mode: "summary" });
  app.engine.next.push(
    (agent) => agent.tell({ kind: "text", text: "Half a" }) ?? { ok: false, error: "Boom" },
  );
  assert.deepEqual(await summary(), { ok: false, error: "Boom" });

  const written = { ok: true, text: "# Go\n\nDone.\n" };
  assert.deepEqual(await Promise.all([summary(), summary()]), [written, written]);
  assert.deepEqual([await summary(), app.engine.agents.length], [{ ...written, cached: true }, 3]);
  await app.zp.chatSend({ ...chat, text: "More" });
  assert.deepEqual(await summary(), written);
});

test("an export goes where the user says, under a name that is only a name", async (t) => {
  const app = agentsFor(t);
  const save = () => app.zp.chatSaveExport({ filename: "../a:b.md", text: "Words" });
  assert.deepEqual(await save(), { ok: false, canceled: true });
  assert.equal(app.dialog.asked[0]?.defaultPath, join(app.folder, "Downloads", "..-a-b.md"));
  app.dialog.chosen = [join(app.folder, "out.md")];
  assert.equal(readFileSync(given(await save()).path, "utf8"), "Words");
});

test("a project's figures are summed by model, in percents that make 100", async (t) => {
  const app = agentsFor(t);
  app.engine.usual = (agent) =>
    agent.tell({ kind: "usage", input: 10, output: 5, cacheRead: 99, cacheWrite: 0, costUsd: 0 });
  const chatIds = ["chat-gone"];
  for (const coderChoiceId of [HAIKU, "codex:a", "codex:b"]) {
    const chat = await app.newChat({ coderChoiceId });
    await app.zp.chatSend({ ...chat, text: "Go" });
    chatIds.push(chat.chatId);
  }
  const { properties } = given(await app.zp.projectProperties({ repoPath: app.repoPath, chatIds }));
  const { chats, unread, answers, total, cacheRead, models } = properties;
  assert.deepEqual([chats, unread, answers, total, cacheRead], [3, 1, 3, 45, 30]);
  assert.deepEqual(
    models.map(({ pct }) => pct),
    [34, 33, 33],
  );
});

test("variables are secrets unless their name says otherwise, and a file's never reach the page", async (t) => {
  const app = agentsFor(t);
  const scope = { repoPath: app.repoPath, worktreeId: "" };
  assert.deepEqual(await app.zp.envList({ ...scope, repoPath: "" }), {
    ok: false,
    error: "No project open.",
  });
  await app.zp.envSet({ ...scope, name: "PORT", value: "8080" });
  app.dialog.chosen = [join(app.folder, ".env")];
  writeFileSync(app.dialog.chosen[0]!, "API_TOKEN=very-secret\nPATH=/x\n");

  assert.deepEqual(await app.zp.envImport(scope), {
    ok: true,
    added: 1,
    updated: 0,
    skipped: ["PATH"],
    vars: [
      { name: "PORT", secret: false, value: "8080" },
      { name: "API_TOKEN", secret: true, value: "" },
    ],
  });
  assert.deepEqual(await app.zp.envReveal({ ...scope, name: "API_TOKEN" }), {
    ok: true,
    value: "very-secret",
  });
});

test("a new value leaves a variable as secret as the user made it", async (t) => {
  const app = agentsFor(t);
  const port = { repoPath: app.repoPath, worktreeId: "", name: "PORT" };
  await app.zp.envSet({ ...port, value: "8080" });
  await app.zp.envSetSecret({ ...port, secret: true });
  assert.deepEqual(await app.zp.envSet({ ...port, value: "9090" }), {
    ok: true,
    vars: [{ name: "PORT", secret: true, value: "" }],
  });
});

test("a project whose folder is away is not one without chats, and has them again when it is back", async (t) => {
  const app = agentsFor(t);
  const { repoPath, chatId } = await app.newChat();
  await app.chats.saveAll();
  const restarted = openAgents(app.folder);

  renameSync(repoPath, `${repoPath}-away`);
  const answer = await restarted.zp.chatList({ repoPath });
  renameSync(`${repoPath}-away`, repoPath);
  assert.deepEqual(answer, { ok: false, error: "Missing folders are read again when they are back." });
  assert.equal((await restarted.list())[0]?.id, chatId);
});

test("a project on a disk that gives no answer is away, and holds nothing up", async (t) => {
  const clock = turnedClock();
  const { zp, repoPath } = agentsFor(t, { clock });
  const looks = t.mock.method(fs.promises, "stat", () => new Promise(() => {})).mock;
  const otherLooks = t.mock.method(fs.promises, "realpath").mock;
  const blocking = t.mock.method(fs, "statSync").mock;
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.reset();
    syncBuiltinESMExports();
  });
  for (let time = 1; time <= 2; time++) {
    const answers = Promise.all([zp.chatList({ repoPath }), zp.chatTrouble({ repoPath })]);
    await clock.turn(3000);
    assert.deepEqual(await answers, [
      { ok: false, error: "Missing folders are read again when they are back." },
      { ok: true, lost: [], isInGit: false },
    ]);
  }
  // Each look that hangs takes one of Node's four threads for files.
  void realFolder(repoPath);
  assert.deepEqual([looks.callCount(), otherLooks.callCount()], [1, 0]);
  assert.ok(!blocking.calls.some(({ arguments: [path] }) => path === repoPath));
});

test("a fault while chats are listed or one is opened is answered with its message", async () => {
  const registry = createPageRegistry();
  const fail = () => Promise.reject(new Error("EIO: i/o error"));
  const chats = { ...openStore(turnedClock(), watchedDisk().writer), listChats: fail, loadChat: fail };
  registerChatOperations(registry, {
    chats,
    folders: { add() {}, has: () => true },
    keptFiles: { mayLack: () => false, tookOver() {} },
    clock: turnedClock(),
    models: { autoSettings: (_, sent) => sent },
    states: { of: () => assert.fail() },
    isAnswering: () => assert.fail(),
  });
  for (const { name } of [zpAgent.members.chatList, zpAgent.members.chatOpen])
    assert.deepEqual(
      await registry.receiver.request(senderFrom("dashboard"), name, [{ repoPath: "/", chatId: "c" }]),
      { ok: false, error: "EIO: i/o error" },
    );
});
