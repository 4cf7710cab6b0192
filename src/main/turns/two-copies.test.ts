/** A development build beside the installed app, say: two copies, each with its own data, on one project. */
import assert from "node:assert/strict";
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { until } from "../../../test/until.ts";
import { agentsFor, given, HAIKU, onDisk, openAgents, rowsOf, untilStopped } from "./agents.fixture.ts";

const ELSEWHERE = "Another copy of Tamsel is answering in this chat. Try again when it has finished.";
const turn = (text: string) => [`user: ${text}`, "text: Done.", "meta"];

/** The second copy's clock stands still, so what it changes waits in its memory until it is flushed. */
async function twoCopies(t: TestContext) {
  const second = agentsFor(t, { clock: turnedClock() });
  const first = agentsFor(t);
  const chat = await first.newChat();
  return { first, second, chat };
}

test("while one copy answers in a chat, the other can neither send to it nor cut it", async (t) => {
  const { first, second, chat } = await twoCopies(t);
  const byLink = { ...chat, repoPath: join(second.folder, "link") };
  symlinkSync(chat.repoPath, byLink.repoPath, "junction");
  first.engine.next.push(untilStopped);
  const sending = first.zp.chatSend({ ...chat, text: "One" });
  await until(() => first.engine.agents.length);

  const messageId = (await second.open(chat)).messages[0]!.id;
  for (const address of [chat, byLink])
    assert.deepEqual(await second.zp.chatSend({ ...address, text: "Two" }), {
      ok: false,
      refused: true,
      error: ELSEWHERE,
    });
  assert.deepEqual(await second.zp.chatRewind({ ...chat, messageId }), { ok: false, error: ELSEWHERE });
  given(await second.zp.chatSend({ ...(await second.newChat({ repoPath: chat.repoPath })), text: "Beside" }));

  await first.zp.chatStop(chat);
  await sending;
  given(await second.zp.chatSend({ ...chat, text: "Two" }));
  given(await first.zp.chatSend({ ...chat, text: "Three" }));
  assert.deepEqual(
    rowsOf(onDisk(chat)).filter((row) => row.startsWith("user")),
    ["user: One", "user: Two", "user: Three"],
  );
});

test("a change that waited in one copy joins the turn that the other finished meanwhile", async (t) => {
  for (const changed of [{ agentName: "Ada" }, { readAt: 7 }, { coderChoiceId: HAIKU }]) {
    const { first, second, chat } = await twoCopies(t);
    second.chats.updateChat(chat, changed);
    given(await first.zp.chatSend({ ...chat, text: "One" }));
    await second.chats.saveAll();

    assert.deepEqual(rowsOf(onDisk(chat)), turn("One"));
    assert.partialDeepStrictEqual(onDisk(chat), { ...changed, title: "One" });
    assert.deepEqual(second.events, []);
    assert.partialDeepStrictEqual(await openAgents(first.folder).list(), [{ ...changed, messageCount: 3 }]);
  }
});

test("a turn starts from what the other copy saved, and keeps what that changes meanwhile", async (t) => {
  const { first, second, chat } = await twoCopies(t);
  // Without this, the second copy would take the chat for somebody else's, and begin a thread of its own.
  second.chats.updateChat(chat, { approvalLevel: "full" });
  await second.zp.chatPin({ ...chat, pinned: true });
  given(await first.zp.chatSend({ ...chat, text: "One" }));
  second.engine.next.push(async (agent) => {
    await first.zp.chatRename({ ...chat, agentName: "Ada" });
    await first.chats.saveAll();
    return agent.tell({ kind: "text", text: "Done." });
  });
  given(await second.zp.chatSend({ ...chat, text: "Two" }));

  assert.equal(second.engine.last.options.sessionId, "thread-1");
  assert.deepEqual(rowsOf(onDisk(chat)), [...turn("One"), ...turn("Two")]);
  assert.partialDeepStrictEqual(onDisk(chat), { agentName: "Ada", pinned: true });
});

test("what one copy took out does not come back with the other's read mark", async (t) => {
  const { first, second, chat } = await twoCopies(t);
  const deleted = await first.newChat();
  for (const text of ["One", "Two"]) given(await first.zp.chatSend({ ...chat, text }));
  for (const address of [chat, deleted]) second.chats.updateChat(address, { readAt: 7 });

  given(await first.zp.chatRewind({ ...chat, messageId: onDisk(chat).messages[3]!.id }));
  await first.zp.chatDelete(deleted);
  await first.chats.saveAll();
  await second.chats.saveAll();

  assert.deepEqual(rowsOf(onDisk(chat)), turn("One"));
  assert.throws(() => onDisk(deleted), { code: "ENOENT" });
  assert.equal((await openAgents(first.folder).list()).length, 1);
});

test("a kept process that missed the other copy's turn is ended before the next", async (t) => {
  const { first, second, chat } = await twoCopies(t);
  for (const text of ["One", "Two"]) given(await first.zp.chatSend({ ...chat, text }));
  assert.equal(first.engine.released.length, 0);

  given(await second.zp.chatSend({ ...chat, text: "Three" }));
  given(await first.zp.chatSend({ ...chat, text: "Four" }));
  assert.ok(first.engine.released.includes("thread-1"));
});
