import assert from "node:assert/strict";
import fs, {
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { lacksBirthTimes, scratchFolder } from "../../../../test/folders.ts";
import { git, repository } from "../../../../test/git.ts";
import { until } from "../../../../test/until.ts";
import { UNTITLED } from "../../../common/rules/chats/agent-chat-name.ts";
import { agentsFor, given, type OpenAgents, openAgents, rowsOf } from "../../turns/agents.fixture.ts";
import { chatPath } from "../index.ts";
import { keepCopy } from "./backup-copy-file.ts";
import { stampOf, writeChatFile } from "./chat-file-write.ts";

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
  // The first message makes the chat a long one. So its answer and the next exchange go into the journal.
  for (const text of ["Long ago. ".repeat(20_000), "And now?"])
    given(await app.zp.chatSend({ ...app.made[0]!, text }));
  const before = await Promise.all(app.made.map(async (chat) => rowsOf(await app.open(chat))));
  assert.deepEqual(await lostIn(app), []);

  git(app.repoPath, "clean", "-fdx");
  assert.deepEqual([await app.list(), existsSync(join(app.repoPath, ".tamsel"))], [[], false]);
  // The app need not have run when it happened.
  const restarted = openAgents(app.folder);
  const lost = await lostIn(restarted);
  assert.deepEqual(lost.map(({ title }) => title).sort(), ["Cart", "Search"]);

  const ids = app.made.map(({ chatId }) => chatId);
  assert.deepEqual(
    await restarted.zp.bringChatsBack({ repoPath: app.repoPath, chatIds: [...ids, empty.chatId] }),
    { ok: true, chats: 2 },
  );
  // A window that still shows these chats is told of the note.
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

  const [copy] = globSync(join(app.folder, "data", "chat-copies", "*", `${deleted!.chatId}.json`));
  writeFileSync(`${copy}.tmp`, "A killed app was copying the password");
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

test("chats from before there were copies get theirs, which follow their folder wherever it is renamed", {
  skip: lacksBirthTimes(),
}, async (t) => {
  const app = await withChats(t, "Cart");
  const { repoPath } = app;
  const copies = join(app.folder, "data", "chat-copies");
  const copied = () => globSync(join(copies, "*", "*.json")).length;
  rmSync(copies, { recursive: true });
  const restarted = openAgents(app.folder);
  await lostIn(restarted);
  assert.equal(copied(), 1);

  const renamed = join(app.folder, "renamed");
  for (const [from, to] of [
    [repoPath, renamed],
    [renamed, repoPath],
    [repoPath, renamed],
  ] as const) {
    renameSync(from, to);
    assert.deepEqual([await lostIn(restarted, to), copied()], [[], 1]);
  }
  // The app hasn't looked at the project under this name since the last rename.
  renameSync(renamed, repoPath);
  rmSync(join(repoPath, ".tamsel"), { recursive: true });
  assert.equal((await lostIn(restarted)).length, 1);
});

test("a chat that a sync program brings while the app runs has its copy as soon as it is opened", async (t) => {
  const app = await withChats(t, "Cart");
  const [cart] = app.made;
  await lostIn(app);
  const arrived = { ...cart!, chatId: "chat-laptop-00001" };
  writeFileSync(
    chatPath(arrived),
    readFileSync(chatPath(cart!), "utf8").replaceAll(cart!.chatId, arrived.chatId),
  );
  await app.open(arrived);
  await until(() => globSync(join(app.folder, "data", "chat-copies", "*", "*.json")).length === 2);
  rmSync(join(app.repoPath, ".tamsel"), { recursive: true });
  assert.equal((await lostIn(app)).length, 2);
});

test("a copied project leaves the first one's copies where they are", async (t) => {
  const app = await withChats(t, "Cart");
  const copy = join(app.folder, "copy");
  cpSync(app.repoPath, copy, { recursive: true, preserveTimestamps: true });
  assert.deepEqual(await lostIn(app, copy), []);
  for (const repoPath of [app.repoPath, copy]) {
    rmSync(join(repoPath, ".tamsel"), { recursive: true });
    assert.equal((await lostIn(app, repoPath)).length, 1);
  }
});

test("on a disk that doesn't tell when a folder was made, a new project never gets another's chats", async (t) => {
  const stat = fs.statSync as (...args: unknown[]) => fs.Stats | undefined;
  t.mock.method(fs, "statSync", (...args: unknown[]) => {
    const facts = stat(...args);
    return facts && Object.assign(facts, { birthtimeMs: 0 });
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.reset();
    syncBuiltinESMExports();
  });
  const app = await withChats(t, "Cart");
  const [renamed, stranger] = ["renamed", "stranger"].map((name) => join(app.folder, name)) as [
    string,
    string,
  ];
  const copies = join(app.folder, "data", "chat-copies");
  mkdirSync(stranger);
  renameSync(app.repoPath, renamed);
  // Two folders can have the same inode number: the top folders of two disks do, and a deleted folder's
  // number is soon used again.
  writeFileSync(join(copies, readdirSync(copies)[0]!, "folder"), `${fs.statSync(stranger).ino}:0`);

  assert.deepEqual(await lostIn(app, stranger), []);
  await lostIn(app, renamed);
  rmSync(join(renamed, ".tamsel"), { recursive: true });
  assert.equal((await lostIn(app, renamed)).length, 1, "its own chats are known by their words");
});

test("a chat whose file was damaged keeps its row, is named with the reason, and comes back from its copy", async (t) => {
  const app = await withChats(t, "Cart", "Search");
  const chats = app.made;
  given(await app.zp.chatSend({ ...chats[0]!, text: "Long ago. ".repeat(20_000) }));
  const damages: Record<string, (file: string) => void> = {
    "cut in place": (file) => truncateSync(file, 100),
    "replaced by half of itself": (file) => {
      writeFileSync(`${file}.half`, readFileSync(file).subarray(0, statSync(file).size / 2));
      renameSync(`${file}.half`, file);
    },
    "written over": (file) => writeFileSync(file, "{}"),
    emptied: (file) => writeFileSync(file, ""),
  };
  for (const [damage, cause] of Object.entries(damages)) {
    const before = await Promise.all(chats.map(async (chat) => rowsOf(await app.open(chat))));
    await app.chats.saveAll();
    for (const chat of chats) cause(chatPath(chat));
    const damaged = chats.map((chat) => readFileSync(chatPath(chat), "utf8")).filter(Boolean);

    const restarted = openAgents(app.folder);
    assert.equal((await restarted.list()).length, 2, damage);
    const reason = "Its file is damaged.";
    assert.deepEqual(
      (await lostIn(restarted)).toSorted((one, other) => one.title.localeCompare(other.title)),
      chats.map(({ chatId }, at) => ({
        id: chatId,
        title: ["Cart", "Search"][at],
        reason,
        canComeBack: true,
      })),
      damage,
    );
    assert.deepEqual(await restarted.zp.chatOpen(chats[0]!), { ok: false, error: reason });

    const chatIds = chats.map(({ chatId }) => chatId);
    const answer = await restarted.zp.bringChatsBack({ repoPath: app.repoPath, chatIds });
    assert.deepEqual(answer, { ok: true, chats: 2 });
    const after = await Promise.all(chats.map(async (chat) => rowsOf(await restarted.open(chat))));
    assert.deepEqual(
      after.map((rows) => rows.slice(0, -1)),
      before,
      damage,
    );
    assert.deepEqual(await lostIn(restarted), []);
    const aside = globSync(`${dirname(chatPath(chats[0]!))}/*.damaged-*`).map((file) =>
      readFileSync(file, "utf8"),
    );
    assert.ok(
      damaged.every((text) => aside.includes(text)),
      damage,
    );
    await restarted.close();
  }
});

test("a list is called made again only when all of its chats were read", async (t) => {
  const app = await withChats(t, "Cart", "Search");
  const { repoPath } = app;
  const [cart, search] = app.made.map(chatPath);
  const rebuilt = async () => {
    writeFileSync(join(dirname(cart!), "index.json"), "{");
    const restarted = openAgents(app.folder);
    await restarted.list();
    const titles = (await lostIn(restarted)).map(({ title }) => title);
    await restarted.close();
    return [restarted.rebuilt, titles];
  };
  assert.deepEqual(await rebuilt(), [[{ repoPath }], []]);
  writeFileSync(search!, "{");
  assert.deepEqual(await rebuilt(), [[], ["Search"]]);
});

test("a folder of copies that takes none costs no chat anything, and is named once", async (t) => {
  const app = agentsFor(t);
  const copies = join(app.folder, "data", "chat-copies");
  mkdirSync(dirname(copies), { recursive: true });
  writeFileSync(copies, "");
  const chats = [await app.newChat(), await app.newChat()];
  for (const chat of chats)
    for (const text of ["Long ago. ".repeat(20_000), "Go"]) given(await app.zp.chatSend({ ...chat, text }));
  const restarted = openAgents(app.folder);
  assert.deepEqual(rowsOf(await restarted.open(chats[0]!)).slice(-2), ["text: Done.", "meta"]);
  await restarted.close();
  const told = app.events.flatMap((event) => (event.kind === "save-error" ? event.text : []));
  assert.equal(told.length, 1);
  assert.ok(told[0]!.startsWith("Your chats are saved") && told[0]!.includes(copies), told[0]);
  given(await app.zp.chatDelete(chats[0]!));
  await app.chats.saveAll();
});

test("a copy is made alike on any disk, and what somebody has damaged never takes its place", (t) => {
  const folder = scratchFolder(t);
  const places = [folder];
  if (existsSync("/dev/shm") && statSync("/dev/shm").dev !== statSync(folder).dev) {
    const other = mkdtempSync("/dev/shm/copies-");
    t.after(() => rmSync(other, { recursive: true }));
    places.push(other);
  }
  const file = join(folder, "project", ".tamsel", "chats", "chat-1.json");
  mkdirSync(dirname(file), { recursive: true });
  for (const place of places) {
    const copy = join(place, "copies", "chat-1.json");
    writeFileSync(file, '"first"');
    keepCopy(file, copy, folder);
    assert.equal(readFileSync(copy, "utf8"), '"first"');

    for (const text of ['{"id":"chat-1"}', "damaged", "{}"]) {
      writeFileSync(file, text);
      writeChatFile({ file, baseStamp: stampOf(file), copy, renewsCopy: true });
    }
    assert.equal(readFileSync(copy, "utf8"), '{"id":"chat-1"}', place);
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
