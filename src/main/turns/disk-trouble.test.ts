import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { watchedDisk } from "../chats/chats.fixture.ts";
import { chatPath } from "../chats/index.ts";
import { agentsFor, given, onDisk, openAgents, rowsOf } from "./agents.fixture.ts";

const NOT_SAVED = "The latest chat changes could not be saved.";
const GONE = "That project folder is gone. Pick it again.";

/** A chat in a project that is about to be in trouble, and one in a project beside it. */
async function twoProjects(t: TestContext) {
  const disk = watchedDisk();
  const app = agentsFor(t, { writer: disk.writer });
  const repoPath = join(app.folder, "other");
  mkdirSync(repoPath);
  const [troubled, other] = [await app.newChat(), await app.newChat({ repoPath })];

  async function assertOtherIsWell(): Promise<void> {
    assert.equal((await app.zp.chatSend({ ...other, text: "Here" })).ok, true);
    assert.deepEqual(rowsOf(onDisk(other)), ["user: Here", "text: Done.", "meta"]);
  }
  return { app, disk, troubled, assertOtherIsWell };
}

for (const [trouble, code, sentence] of [
  ["a full disk", "ENOSPC", /The disk of .*project is full\. Free some space and try again\.$/],
  ["a read-only folder", "EACCES", /Tamsel is not allowed to write in .*project.*chats, where it keeps/],
] as const)
  test(`${trouble} is named, costs no other project anything, and loses nothing once it is over`, async (t) => {
    const { app, disk, troubled, assertOtherIsWell } = await twoProjects(t);
    app.engine.next.push((agent) => {
      disk.refuses = (file) => (file.startsWith(app.repoPath) ? code : "");
      return agent.tell({ kind: "text", text: "Done." });
    });

    assert.deepEqual(await app.zp.chatSend({ ...troubled, text: "Go" }), {
      ok: false,
      stopped: false,
      error: NOT_SAVED,
    });
    assert.match((await app.open(troubled)).unsaved!, sentence);
    assert.equal(app.events.filter(({ kind }) => kind === "save-error").length, 1);
    await assert.rejects(app.newChat(), new RegExp(sentence.source.replace("$", "")));
    assert.equal((await app.list()).length, 1);
    await assertOtherIsWell();
    await assert.rejects(app.chats.saveAll(), sentence);

    disk.refuses = () => "";
    await app.chats.saveAll();
    assert.deepEqual(rowsOf(onDisk(troubled)), ["user: Go", "text: Done.", "meta"]);
    const told = app.events.flatMap((event) => (event.kind === "unsaved" ? event.text : []));
    assert.deepEqual([told.length, told.at(-1), (await app.open(troubled)).unsaved], [2, "", undefined]);
  });

test("an answer that the disk doesn't take is not called saved", async (t) => {
  const { app, disk, troubled } = await twoProjects(t);
  disk.refuses = () => "ENOSPC";
  const answer = await app.zp.chatSavedAnswer({ ...troubled, action: "save", id: "m", text: "Kept" });
  disk.refuses = () => "";
  assert.match(answer.ok ? "saved" : answer.error, /The disk of .* is full/);
  assert.deepEqual((await app.open(troubled)).savedAnswers, []);
});

test("a message that the disk doesn't take is refused, and leaves no trace in the chat", async (t) => {
  const { app, disk, troubled } = await twoProjects(t);
  disk.refuses = () => "ENOSPC";

  assert.deepEqual(await app.zp.chatSend({ ...troubled, text: "Go" }), {
    ok: false,
    refused: true,
    error: `The disk of ${app.repoPath} is full. Free some space and try again.`,
  });
  assert.deepEqual([app.events, app.engine.agents, (await app.open(troubled)).messages], [[], [], []]);
  assert.partialDeepStrictEqual(await app.list(), [{ title: "New chat", messageCount: 0 }]);

  disk.refuses = () => "";
  assert.equal((await app.zp.chatSend({ ...troubled, text: "Go" })).ok, true);
  assert.deepEqual(rowsOf(onDisk(troubled)), ["user: Go", "text: Done.", "meta"]);
});

test("merely reading a chat in a read-only folder doesn't keep the app from quitting", async (t) => {
  const { app, disk, troubled } = await twoProjects(t);
  disk.refuses = () => "EROFS";
  await app.zp.chatMarkRead(troubled);
  await app.chats.saveAll();
});

test("a project folder that vanishes during a turn is named, and not made again", async (t) => {
  const { app, troubled, assertOtherIsWell } = await twoProjects(t);
  app.engine.next.push((agent) => {
    rmSync(app.repoPath, { recursive: true });
    return agent.tell({ kind: "text", text: "Last words" });
  });

  assert.equal((await app.zp.chatSend({ ...troubled, text: "Go" })).error, NOT_SAVED);

  const held = await app.open(troubled);
  assert.deepEqual(
    [rowsOf(held), held.unsaved],
    [
      ["user: Go", "text: Last words", "meta"],
      "That project folder is gone. Tamsel keeps them until it is back, or you pick it again.",
    ],
  );
  assert.deepEqual(await app.zp.chatSend({ ...troubled, text: "Again" }), {
    ok: false,
    refused: true,
    error: GONE,
  });
  assert.deepEqual(await app.zp.chatCreate({ repoPath: app.repoPath }), { ok: false, error: GONE });
  await assertOtherIsWell();
  await app.chats.saveAll();
  assert.equal(existsSync(app.repoPath), false);
});

test("a project that is away says so in the place of its chats, and has all of them when it is back", async (t) => {
  const app = agentsFor(t);
  const [running, quiet] = [await app.newChat(), await app.newChat()];
  given(await app.zp.chatSend({ ...quiet, text: "Earlier" }));
  const elsewhere = join(app.folder, "elsewhere");
  const { repoPath } = app;
  app.engine.next.push(async (agent) => {
    renameSync(repoPath, elsewhere);
    agent.tell({ kind: "text", text: "Said meanwhile" });
    assert.equal((await app.zp.chatList({ repoPath })).ok, false);
    assert.deepEqual(await app.zp.chatOpen(quiet), { ok: false, error: GONE });
    assert.deepEqual(await app.zp.chatDelete(quiet), { ok: false, error: GONE });
  });
  assert.equal((await app.zp.chatSend({ ...running, text: "Go" })).error, NOT_SAVED);

  renameSync(elsewhere, repoPath);
  assert.deepEqual((await app.list()).map(({ id }) => id).sort(), [running.chatId, quiet.chatId].sort());
  assert.deepEqual(rowsOf(await app.open(quiet)), ["user: Earlier", "text: Done.", "meta"]);
  await app.chats.saveAll();
  assert.deepEqual(rowsOf(onDisk(running)), ["user: Go", "text: Said meanwhile", "meta"]);
});

test("a chat that the disk doesn't delete stays as it was, and says why", async (t) => {
  const { app, disk, troubled } = await twoProjects(t);
  given(await app.zp.chatSend({ ...troubled, text: "Go" }));
  disk.refuses = () => "EROFS";
  // Its latest change is in memory alone.
  await app.zp.chatRename({ ...troubled, agentName: "Ada" });

  const answer = await app.zp.chatDelete(troubled);
  assert.match(answer.ok ? "deleted" : answer.error, /is not allowed to write in .*project/);
  assert.deepEqual(
    (await app.list()).map(({ agentName }) => agentName),
    ["Ada"],
  );
  disk.refuses = () => "";
  await app.chats.saveAll();
  assert.equal(onDisk(troubled).agentName, "Ada");
  given(await app.zp.chatDelete(troubled));
  assert.deepEqual([await app.list(), existsSync(chatPath(troubled))], [[], false]);
});

test("a running chat outlives whatever its agent does to its file", async (t) => {
  const app = agentsFor(t);
  const mishaps: Record<string, (file: string, before: string) => void> = {
    "cleaned away": () => rmSync(join(app.repoPath, ".tamsel"), { recursive: true }),
    emptied: (file) => writeFileSync(file, ""),
    "set back by git": writeFileSync,
  };
  for (const [mishap, cause] of Object.entries(mishaps)) {
    const chat = await app.newChat();
    const before = readFileSync(chatPath(chat), "utf8");
    app.engine.next.push((agent) => {
      cause(chatPath(chat), before);
      return agent.tell({ kind: "text", text: "All clean." });
    });
    assert.equal((await app.zp.chatSend({ ...chat, text: "Go" })).ok, true, mishap);
    assert.deepEqual(rowsOf(onDisk(chat)), ["user: Go", "text: All clean.", "meta"], mishap);
  }
});

test("a chat's file that can no longer be read is set aside, not written over", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  const folder = dirname(chatPath(chat));
  app.chats.updateChat(chat, { agentName: "Ada" });
  writeFileSync(chatPath(chat), "<<<<<<< half merged");
  await app.chats.saveAll();

  const aside = readdirSync(folder).filter((name) => name.includes(".damaged-"));
  assert.deepEqual(
    [onDisk(chat).agentName, ...aside.map((name) => readFileSync(join(folder, name), "utf8"))],
    ["Ada", "<<<<<<< half merged"],
  );
});

test("a damaged index is made again, and the user is told so once", async (t) => {
  const { app, troubled, assertOtherIsWell } = await twoProjects(t);
  writeFileSync(join(app.repoPath, ".tamsel", "chats", "index.json"), "\0\0\0");

  const restarted = openAgents(app.folder);
  await restarted.list();

  assert.deepEqual(
    (await restarted.list()).map(({ id }) => id),
    [troubled.chatId],
  );
  assert.deepEqual([restarted.rebuilt, restarted.events], [[{ repoPath: app.repoPath }], []]);
  await restarted.close();
  await assertOtherIsWell();
});
