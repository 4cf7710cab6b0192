import assert from "node:assert/strict";
import {
  existsSync,
  globSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { git, repository } from "../../../../test/git.ts";
import { UNTITLED } from "../../../common/rules/chats/agent-chat-name.ts";
import { agentsFor, given, type OpenAgents, openAgents, rowsOf } from "../../turns/agents.fixture.ts";
import { keepAlike, keepCopy, renewCopy } from "./copy-file.ts";

async function withChats(t: TestContext, ...words: string[]) {
  const app = agentsFor(t);
  repository(app.repoPath);
  const made = [];
  for (const text of words) {
    const chat = await app.newChat({ agentName: text });
    given(await app.zp.chatSend({ ...chat, text }));
    made.push(chat);
  }
  await app.chats.saveAll();
  return { ...app, made };
}

const lostIn = async (app: OpenAgents, repoPath = app.repoPath) =>
  given(await app.zp.chatTrouble({ repoPath })).lost;

test("chats that an agent cleaned away come back with all their words, and say so", async (t) => {
  const app = await withChats(t, "Cart", "Search");
  const empty = await app.newChat();
  given(await app.zp.chatRename({ ...app.made[1]!, agentName: UNTITLED }));
  await app.chats.saveAll();
  // The answer to this one, and the next exchange, lie beside the chat's file.
  for (const text of ["Long ago. ".repeat(20_000), "And now?"])
    given(await app.zp.chatSend({ ...app.made[0]!, text }));
  const before = await Promise.all(app.made.map(async (chat) => rowsOf(await app.open(chat))));
  assert.deepEqual(await lostIn(app), []);

  git(app.repoPath, "clean", "-fdx");
  assert.deepEqual([await app.list(), existsSync(join(app.repoPath, ".tamsel"))], [[], false]);
  // Nobody has to have seen it happen.
  const restarted = openAgents(app.folder);
  const lost = await lostIn(restarted);
  assert.deepEqual(lost.map(({ title }) => title).sort(), ["Cart", "Search"]);

  const ids = app.made.map(({ chatId }) => chatId);
  assert.deepEqual(
    await restarted.zp.bringChatsBack({ repoPath: app.repoPath, chatIds: [...ids, empty.chatId] }),
    { ok: true, chats: 2 },
  );
  // A window that still shows them is told of the note.
  const told = restarted.events.flatMap((event) => (event.kind === "message" ? event.chatId : []));
  assert.deepEqual(told.sort(), ids.sort());
  const again = openAgents(app.folder);
  const after = await Promise.all(app.made.map(async (chat) => rowsOf(await again.open(chat))));
  assert.deepEqual(
    after.map((rows) => rows.slice(0, -1)),
    before,
  );
  assert.match(after[0]!.at(-1)!, /^note: .*brought back/);
  assert.deepEqual([(await again.list()).length, await lostIn(again)], [2, []]);
});

test("what the user has deleted is in no copy, and never comes back", async (t) => {
  const app = await withChats(t, "Kept", "Chat with a password", "Vanished, then forgotten");
  const [kept, deleted, forgotten] = app.made;
  const copies = () =>
    globSync(join(app.folder, "data", "chat-copies", "*", "*.json*")).map((file) =>
      readFileSync(file, "utf8"),
    );
  for (const text of ["Long ago. ".repeat(20_000), "My key is hunter2"])
    given(await app.zp.chatSend({ ...kept!, text }));
  const { messages } = await app.open(kept!);
  const { id } = messages.find(({ text }) => text.includes("hunter2"))!;
  assert.ok(copies().some((text) => text.includes("hunter2")));

  given(await app.zp.chatDeleteExchange({ ...kept!, messageId: id }));
  given(await app.zp.chatDelete(deleted!));
  await app.chats.saveAll();
  assert.deepEqual(
    copies().filter((text) => /hunter2|password/.test(text)),
    [],
  );

  rmSync(join(app.repoPath, ".tamsel"), { recursive: true });
  assert.deepEqual((await lostIn(app)).map(({ id }) => id).sort(), [kept!.chatId, forgotten!.chatId].sort());
  given(await app.zp.chatDelete(forgotten!));
  assert.deepEqual(
    (await lostIn(openAgents(app.folder))).map(({ id }) => id),
    [kept!.chatId],
  );
});

test("chats from before there were copies get theirs, and one copy alone when the folder was renamed", async (t) => {
  const app = await withChats(t, "Cart");
  const copies = join(app.folder, "data", "chat-copies");
  rmSync(copies, { recursive: true });
  const restarted = openAgents(app.folder);
  await lostIn(restarted);
  assert.equal(globSync(join(copies, "*", "*.json")).length, 1);

  const renamed = join(app.folder, "renamed");
  renameSync(app.repoPath, renamed);
  assert.deepEqual(await lostIn(restarted, renamed), []);
  assert.equal(globSync(join(copies, "*", "*.json")).length, 1);
  rmSync(join(renamed, ".tamsel"), { recursive: true });
  assert.equal((await lostIn(restarted, renamed)).length, 1);
});

test("a copy costs no room on the same disk, and is a real one on another", (t) => {
  const folder = scratchFolder(t);
  const places = [folder];
  if (existsSync("/dev/shm") && statSync("/dev/shm").dev !== statSync(folder).dev) {
    const other = mkdtempSync("/dev/shm/copies-");
    t.after(() => rmSync(other, { recursive: true }));
    places.push(other);
  }
  const file = join(folder, "chat.json");
  for (const place of places) {
    const copy = join(place, "copies", "chat.json");
    writeFileSync(file, '"first"');
    keepCopy(file, copy, folder);
    assert.equal(statSync(file).ino === statSync(copy).ino, place === folder);
    writeFileSync(file, " and grown", { flag: "a" });
    keepAlike(file, copy, folder);
    assert.equal(readFileSync(copy, "utf8"), '"first" and grown');

    rmSync(file);
    writeFileSync(file, '"one later"');
    renewCopy(file, copy, folder);
    rmSync(file);
    writeFileSync(file, "damaged");
    renewCopy(file, copy, folder);
    assert.equal(readFileSync(copy, "utf8"), '"one later"', place);
    rmSync(file);
  }
});

test("that Git has a project's chats is told until the user has seen it, and never again", async (t) => {
  const app = await withChats(t, "Cart");
  const { repoPath } = app;
  const isTold = async (by: OpenAgents) => given(await by.zp.chatTrouble({ repoPath })).isInGit;
  assert.equal(await isTold(app), false);
  git(repoPath, "add", "-f", ".tamsel/chats");
  assert.equal(await isTold(app), true);
  given(await app.zp.chatsInGitSeen({ repoPath }));
  assert.deepEqual([await isTold(app), await isTold(openAgents(app.folder))], [false, false]);
});
