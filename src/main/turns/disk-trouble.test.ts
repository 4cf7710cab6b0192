import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { watchedDisk } from "../chats/chats.fixture.ts";
import { chatPath } from "../chats/index.ts";
import { agentsFor, onDisk, openAgents, rowsOf } from "./agents.fixture.ts";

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
  ["a full disk", "ENOSPC", /The disk is full\. Free some space and try again\.$/],
  ["a read-only folder", "EACCES", /Tamsel is not allowed to write in .*project, where it keeps/],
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
    assert.match((await app.open(troubled)).messages.at(-1)!.text, sentence);
    assert.equal(app.events.filter(({ kind }) => kind === "save-error").length, 1);
    await assert.rejects(app.newChat(), new RegExp(sentence.source.replace("$", "")));
    assert.equal((await app.list()).length, 1);
    await assertOtherIsWell();
    await assert.rejects(app.chats.saveAll(), sentence);

    disk.refuses = () => "";
    await app.chats.saveAll();
    assert.deepEqual(rowsOf(onDisk(troubled)).slice(0, 3), ["user: Go", "text: Done.", "meta"]);
  });

test("an answer that the disk doesn't take is not called saved", async (t) => {
  const { app, disk, troubled } = await twoProjects(t);
  disk.refuses = () => "ENOSPC";
  const answer = await app.zp.chatSavedAnswer({ ...troubled, action: "save", id: "m", text: "Kept" });
  disk.refuses = () => "";
  assert.match(answer.ok ? "saved" : answer.error, /The disk is full/);
  assert.deepEqual((await app.open(troubled)).savedAnswers, []);
});

test("a message that the disk doesn't take is refused, and leaves no trace in the chat", async (t) => {
  const { app, disk, troubled } = await twoProjects(t);
  disk.refuses = () => "ENOSPC";

  assert.deepEqual(await app.zp.chatSend({ ...troubled, text: "Go" }), {
    ok: false,
    refused: true,
    error: "The disk is full. Free some space and try again.",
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

  assert.deepEqual(rowsOf(await app.open(troubled)), [
    "user: Go",
    "text: Last words",
    "meta",
    `error: ${NOT_SAVED} ${GONE}`,
  ]);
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
  await app.zp.chatRename({ ...chat, agentName: "Ada" });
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
