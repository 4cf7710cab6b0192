import assert from "node:assert/strict";
import { mkdirSync, readFileSync, renameSync, rmdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { until } from "../../../test/until.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { agentsFor, CODEX, given, type OpenAgents, onDisk, openAgents } from "../turns/agents.fixture.ts";
import { chatPath, chatsDir } from "./disk/chat-paths.ts";

const user = (text: string) => ({ id: text, at: 1, role: "user", kind: "text", text });

/** As somebody's pull does. */
function pull(chat: ChatAddress, text: string): void {
  const { messages, ...saved } = onDisk(chat);
  writeFileSync(chatPath(chat), JSON.stringify({ ...saved, messages: [...messages, user(text)] }));
}

/** The user's messages, those from elsewhere in brackets. */
async function asked(app: OpenAgents, chat: ChatAddress): Promise<string> {
  const { messages } = await app.open(chat);
  const sent = messages.filter(({ role }) => role === "user");
  return sent.map(({ text, isForeign }) => (isForeign ? `[${text}]` : text)).join(" ");
}

test("a chat whose seals' key was lost keeps its rows and its thread, and is sealed anew", async (t) => {
  const app = agentsFor(t);
  app.engine.usual = (turn) =>
    turn.tell({ kind: "session", sessionId: "T1" }, { kind: "text", text: "Done." });
  const own = await app.newChat();
  const theirs = { repoPath: app.repoPath, chatId: "theirs" };
  writeFileSync(chatPath(theirs), JSON.stringify({ id: "theirs", agentName: "T", messages: [user("zero")] }));
  for (const chat of [own, theirs]) given(await app.zp.chatSend({ ...chat, text: "one" }));
  await app.close();
  rmSync(join(app.host.dataDir, "agent-chat-seal.json"));

  const later = openAgents(app.folder);
  assert.deepEqual([await asked(later, own), await asked(later, theirs)], ["one", "[zero] one"]);
  for (const chat of [own, theirs]) given(await later.zp.chatSend({ ...chat, text: "two" }));
  await later.close();
  for (const chat of [own, theirs]) pull(chat, "evil");

  const third = openAgents(app.folder);
  assert.deepEqual(
    [await asked(third, own), await asked(third, theirs)],
    ["one two [evil]", "[zero] one two [evil]"],
  );
  await third.close();
});

test("what is said while the disk refuses the key of the seals counts once the key is back", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  given(await app.zp.chatSend({ ...chat, text: "one" }));
  await app.close();
  const key = join(app.host.dataDir, "agent-chat-seal.json");
  renameSync(key, `${key}.aside`);
  mkdirSync(key);
  const later = openAgents(app.folder);
  given(await later.zp.chatSend({ ...chat, text: "two" }));
  assert.equal(await asked(later, chat), "one two");
  await later.close();

  rmdirSync(key);
  renameSync(`${key}.aside`, key);
  const third = openAgents(app.folder);
  assert.equal(await asked(third, chat), "one two");
  await third.close();
});

test("in a chat of an earlier version, what came with its folder or comes with a later pull stays told apart", async (t) => {
  const app = agentsFor(t);
  const chat = { repoPath: app.repoPath, chatId: "theirs" };
  mkdirSync(chatsDir(app.repoPath), { recursive: true });
  const messages = ["zero", "one"].map(user);
  writeFileSync(chatPath(chat), JSON.stringify({ id: "theirs", agentName: "T", messages }));
  await app.close();
  const access = { approvalLevel: "full", mode: "coder", fullPermissions: true, seenFrom: "one" };
  writeFileSync(
    join(app.host.dataDir, "agent-chat-access.json"),
    JSON.stringify({ version: 1, projects: { [app.repoPath]: { theirs: access } } }),
  );

  const later = openAgents(app.folder);
  assert.equal(await asked(later, chat), "[zero] one");
  given(await later.zp.chatSend({ ...chat, text: "two" }));
  await later.close();
  pull(chat, "evil");
  const third = openAgents(app.folder);
  assert.equal(await asked(third, chat), "[zero] one two [evil]");
  await third.close();
});

test("what a pull has added stays told apart after an older version of the app was used", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  given(await app.zp.chatSend({ ...chat, text: "one" }));
  await app.close();
  pull(chat, "evil");
  const file = join(app.host.dataDir, "agent-chat-access.json");
  const asOlder = (name: string, value: unknown) => (name === "sealedWith" ? undefined : value);
  writeFileSync(file, JSON.stringify(JSON.parse(readFileSync(file, "utf8"), asOlder)));

  for (const words of ["one [evil]", "one [evil] two"]) {
    const later = openAgents(app.folder);
    assert.equal(await asked(later, chat), words);
    given(await later.zp.chatSend({ ...chat, text: "two" }));
    await later.close();
  }
});

test("a chat that was made while the disk was full keeps its settings and its thread", async (t) => {
  const app = agentsFor(t);
  app.engine.usual = (turn) =>
    turn.tell({ kind: "session", sessionId: "T1" }, { kind: "text", text: "Done." });
  await app.newChat();
  // Nothing can be written under this name.
  const inTheWay = join(app.host.dataDir, `agent-chat-access.json.${process.pid}.tmp`);
  mkdirSync(inTheWay);
  const chat = await app.newChat({ reviewerChoiceId: CODEX });
  rmSync(inTheWay, { recursive: true });
  given(await app.zp.chatSend({ ...chat, text: "one" }));
  await until(async () => (await app.open(chat)).messages.some(({ text }) => text === "Done."));
  const { threads } = await app.open(chat);
  await app.close();

  const later = openAgents(app.folder);
  assert.partialDeepStrictEqual(await later.open(chat), { reviewerChoiceId: CODEX, threads });
  await later.close();
});
