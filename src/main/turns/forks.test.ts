/** A fork carries on from the talk as it was when it was forked, whatever becomes of the other chats. */
import assert from "node:assert/strict";
import { cpSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { agentsFor, CODEX, given, type OpenAgents } from "./agents.fixture.ts";

/** As the window does it. */
async function fork(app: OpenAgents, source: ChatAddress): Promise<ChatAddress> {
  const { contextChatIds } = await app.open(source);
  const chat = await app.newChat({ agentName: "Fork" });
  const context = { contextChatIds: [...contextChatIds, source.chatId], forkOf: source.chatId };
  assert.ok((await app.zp.chatSetContext({ ...chat, ...context })).ok);
  return chat;
}

async function ask(app: OpenAgents, chat: ChatAddress, text: string, settings = {}): Promise<string> {
  given(await app.zp.chatSend({ ...chat, text, settings }));
  return app.engine.last.prompt;
}

test("each fork's agent is told the talk as it was when it was forked", async (t) => {
  const app = agentsFor(t);
  const [source, picked] = [await app.newChat(), await app.newChat()];
  await ask(app, source, "Plan the garden");
  await ask(app, source, "Roses by the wall");
  const first = await fork(app, source);
  const ofUnwritten = await fork(app, first);

  const { messages } = await app.open(source);
  const { id } = messages.find(({ text }) => text === "Roses by the wall")!;
  given(await app.zp.chatRewind({ ...source, messageId: id }));
  await ask(app, source, "Tulips by the wall");
  const told = await ask(app, first, "Dig");
  assert.match(told, /Plan the garden.*Roses by the wall.*as it has gone on since: .*Now:\n.*Dig$/s);
  assert.doesNotMatch(told, /Tulips/);

  const second = await fork(app, first);
  await ask(app, first, "Only in the first fork");
  await ask(app, picked, "Before the pick");
  const { contextChatIds } = await app.open(second);
  await app.zp.chatSetContext({ ...second, contextChatIds: [...contextChatIds, picked.chatId] });
  await ask(app, picked, "After the pick");
  for (const chat of [source, first]) given(await app.zp.chatDelete(chat));

  const all = await ask(app, second, "Water");
  assert.match(
    all,
    /Roses by the wall.*Dig.*After the pick/s,
    "a chat that was merely picked is told as it is",
  );
  assert.doesNotMatch(all, /Tulips|Only in the first fork|gone on since/);
  const another = await ask(app, second, "Weed", { coderChoiceId: CODEX });
  assert.match(another, /Roses by the wall.*Dig/s, "another agent takes the fork over");
  const early = await ask(app, ofUnwritten, "Sow");
  assert.match(early, /Roses by the wall/);
  assert.doesNotMatch(early, /Dig|Tulips/);
});

test("what a fork keeps goes with a copied project, and reaches a page only where somebody else wrote it", async (t) => {
  const app = agentsFor(t);
  const source = await app.newChat({ cwd: app.repoPath });
  await ask(app, source, "Roses by the wall");
  const chat = await fork(app, source);
  assert.deepEqual((await app.open(chat)).keptTalks?.[source.chatId]?.text, "");
  assert.doesNotMatch(JSON.stringify(await app.list()), /keptTalks/);
  await ask(app, source, "Tulips by the wall");
  await app.chats.saveAll();

  const copy = join(app.folder, "copy");
  cpSync(app.repoPath, copy, { recursive: true });
  const clone = agentsFor(t);
  cpSync(app.repoPath, clone.repoPath, { recursive: true });
  const [theirs] = Object.values((await clone.open({ ...chat, repoPath: clone.repoPath })).keptTalks ?? {});
  assert.match(theirs!.text, /Roses by the wall/);

  const copied = (await app.list(copy)).find(({ agentName }) => agentName === "Fork")!;
  assert.notEqual(copied.id, chat.chatId);
  const told = await ask(app, { repoPath: copy, chatId: copied.id }, "Dig");
  assert.match(told, /Roses by the wall/);
  assert.doesNotMatch(told, /Tulips/);
});
