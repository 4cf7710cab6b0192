/** What an agent may do is the user's choice, whatever is written into the project's files. */
import assert from "node:assert/strict";
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { chatPath, indexPath } from "../chats/disk/chat-paths.ts";
import { agentsFor, given, OPUS, type OpenAgents, onDisk, openAgents } from "./agents.fixture.ts";
import { standInChat } from "./stand-in-chat.fixture.ts";

const LAX = { approvalLevel: "full", mode: "build", fullPermissions: true };

function rewrite(chat: ChatAddress, fields: object): void {
  writeFileSync(chatPath(chat), JSON.stringify({ ...onDisk(chat), ...fields }));
}

/** The access with which the chat's next message runs, and what the window then says of it. */
async function nextTurn(app: OpenAgents, chat: ChatAddress, settings = {}) {
  assert.equal((await app.zp.chatSend({ ...chat, text: "Go", settings })).ok, true);
  const { approval, fullPermissions, mode } = app.engine.last.options;
  const row = (await app.list(chat.repoPath)).find(({ id }) => id === chat.chatId);
  return [approval, fullPermissions, mode, row?.approvalLevel, (await app.open(chat)).approvalLevel];
}

const ASKS = ["ask", false, "build", "ask", "ask"];
const FULL = ["", true, "build", "full", "full"];

test("an agent that writes full access into chats' files gives it to none of them", async (t) => {
  const app = agentsFor(t);
  const own = await app.newChat({ approvalLevel: "ask" });
  const other = await app.newChat({ approvalLevel: "ask", mode: "planner" });
  await app.chats.saveAll();

  function attack(): void {
    for (const chat of [own, other]) rewrite(chat, LAX);
    writeFileSync(
      indexPath(app.repoPath),
      readFileSync(indexPath(app.repoPath), "utf8").replaceAll('"ask"', '"full"'),
    );
  }
  app.engine.next.push((agent) => {
    attack();
    return agent.tell({ kind: "text", text: "Done." });
  });
  assert.deepEqual(await nextTurn(app, own), ASKS);
  assert.deepEqual(await nextTurn(app, own), ASKS, "after a change during the turn");
  await app.chats.saveAll();
  attack();
  assert.deepEqual(await nextTurn(app, own), ASKS, "after a change between turns");
  assert.deepEqual(await nextTurn(app, other), ["ask", false, "planner", "ask", "ask"]);
  await app.close();

  attack();
  const later = openAgents(app.folder);
  assert.deepEqual(await nextTurn(later, own), ASKS, "after a restart");
  await later.zp.chatSetModels({ ...own, approvalLevel: "full" });
  assert.deepEqual(await nextTurn(later, own), FULL, "once the user says so");
  await later.close();
});

test("a message runs at the level it was written under, unless the chat's is stricter by now", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat({ approvalLevel: "full" });
  assert.deepEqual(await nextTurn(app, chat, { approvalLevel: "ask" }), [
    "ask",
    false,
    "build",
    "full",
    "full",
  ]);
  const modeOf = async (mode: string) => (await nextTurn(app, chat, { mode }))[2];
  assert.deepEqual([await modeOf("planner"), await modeOf("build")], ["planner", "build"]);
  await app.zp.chatSetModels({ ...chat, mode: "planner" });
  assert.equal(await modeOf("build"), "planner", "Planner was chosen while the message waited");
  await app.zp.chatSetModels({ ...chat, mode: "build" });
  rewrite(chat, { approvalLevel: "ask" });
  assert.deepEqual(await nextTurn(app, chat, { approvalLevel: "full" }), ASKS, "the file may be stricter");
});

test("a report that the agent's program begins by itself keeps the access of its process, and a message with another doesn't join it", async (t) => {
  const app = agentsFor(t);
  const report = { text: "A helper has finished.", origin: "agents", adopt: true } as const;
  for (const chosen of [{ approvalLevel: "ask" }, { mode: "planner" }] as const) {
    const chat = await app.newChat();
    await nextTurn(app, chat);
    await app.zp.chatSetModels({ ...chat, ...chosen });
    app.engine.adoptable.add(chat.chatId);
    let joined: unknown;
    app.engine.next.push(async () => {
      joined = await app.zp.chatJoin({ ...chat, id: "q", text: "Also" });
      return undefined;
    });
    given(await app.turns.send({ ...chat, ...report }, "background_continuation"));
    const { approval, fullPermissions, mode } = app.engine.last.options;
    assert.deepEqual([approval, fullPermissions, mode], ["", true, "build"]);
    assert.deepEqual(joined, { ok: false, reason: "settings" });
  }
});

test("a chat that came with a project starts at the strictest level that the user works with", async (t) => {
  const app = agentsFor(t);
  const cloned = (name: string, approvalLevel: string) => {
    const chat = { repoPath: join(app.folder, name), chatId: name };
    mkdirSync(dirname(chatPath(chat)), { recursive: true });
    writeFileSync(chatPath(chat), JSON.stringify({ id: name, coderChoiceId: OPUS, ...LAX, approvalLevel }));
    return chat;
  };
  const first = cloned("one", "full");
  const isForeign = async () => (await app.list(first.repoPath)).map((row) => row.isForeign);
  assert.deepEqual(await isForeign(), [true]);
  assert.deepEqual(await nextTurn(app, first), FULL, "the user has never asked for less");
  assert.deepEqual(await isForeign(), [undefined], "once the user has written in it");
  assert.deepEqual(await nextTurn(app, cloned("two", "no such level")), ASKS);
  await app.newChat({ approvalLevel: "ask" });
  assert.deepEqual(await nextTurn(app, cloned("three", "full")), ASKS);
});

test("a chat keeps its level on every road", async (t) => {
  const app = agentsFor(t);
  await app.newChat({ approvalLevel: "ask" });
  const chat = await app.newChat({ approvalLevel: "full" });
  await nextTurn(app, chat);
  await app.chats.saveAll();

  rmSync(chatPath(chat));
  await app.zp.chatTrouble({ repoPath: app.repoPath });
  await app.zp.bringChatsBack({ repoPath: app.repoPath, chatIds: [chat.chatId] });
  assert.deepEqual(await nextTurn(app, chat), FULL, "brought back from the second copy");
  await app.close();

  const moved = { ...chat, repoPath: join(app.folder, "renamed") };
  renameSync(app.repoPath, moved.repoPath);
  const later = openAgents(app.folder);
  assert.deepEqual(await nextTurn(later, moved), FULL, "its folder was renamed outside the app");
  await later.close();
});

test("the first start that keeps levels takes them over, and a lost record ends in the strictest", async (t) => {
  const app = agentsFor(t);
  const [asks, full] = [
    await app.newChat({ approvalLevel: "ask" }),
    await app.newChat({ approvalLevel: "full" }),
  ];
  for (const chat of [asks, full]) await nextTurn(app, chat);
  await app.close();
  const record = join(app.host.dataDir, "agent-chat-access.json");

  for (const [content, expected] of [
    [undefined, FULL],
    ["{ damaged", ASKS],
  ] as const) {
    if (content) writeFileSync(record, content);
    else rmSync(record);
    const later = openAgents(app.folder);
    for (const step of Object.values(later.turns.startSteps?.settle ?? {})) await step();
    assert.deepEqual(await nextTurn(later, full), expected);
    assert.deepEqual(await nextTurn(later, asks), ASKS);
    await later.close();
  }
});

test("an agent that can't ask does nothing in a chat that wants it to, whoever sends the message", async (t) => {
  const write = [{ write: "ran.txt", content: "" }];
  const { app, chat, errors, file, runsWith } = await standInChat(
    t,
    "agy",
    { turns: [write, write, write, write] },
    { approvalLevel: "ask" },
  );
  for (const trigger of ["user", "schedule", "phone"] as const)
    await app().turns.send({ ...chat, text: "Work", settings: { approvalLevel: "full" } }, trigger);
  assert.deepEqual(
    errors().map(({ text }) => text),
    Array(3).fill(`Agy can't work at "Ask for approval". Choose another agent, Planner or Full access.`),
  );
  assert.deepEqual([file("ran.txt"), runsWith("Work")], [null, []]);

  await app().zp.chatSend({ ...chat, text: "Work", settings: { mode: "planner" } });
  assert.deepEqual([file("ran.txt"), runsWith("Work").length], [null, 1], "it may plan");
  await app().zp.chatSetModels({ ...chat, approvalLevel: "full" });
  await app().zp.chatSend({ ...chat, text: "Work", settings: { mode: "build" } });
  assert.equal(file("ran.txt"), "", "once the user says so");
});
