import assert from "node:assert/strict";
import { test } from "node:test";
import { until } from "../../../test/until.ts";
import type { PhoneState } from "../../common/contract/records/remote.ts";
import { asked, heard, openRelayed, PHONE } from "./remote.fixture.ts";

const OPUS = "claude:claude-opus-5[1m]";

test("a phone that was allowed sees only the shared project, and of its chats only what is meant for it", async (t) => {
  const { app, phone, start } = await openRelayed(t);
  const chat = await app.newChat({ env: { KEY: "secret" } });
  await app.zp.chatSend({ ...chat, text: "Hello" });
  const elsewhere = await app.newChat({ repoPath: app.host.home });
  assert.equal((await start()).state, "on");

  const answer = await asked(phone, { type: "state", requestId: "1", chatId: chat.chatId });
  const { chats, chat: shown } = answer as unknown as PhoneState;
  assert.deepEqual(
    chats.map(({ id }) => id),
    [chat.chatId],
  );
  assert.deepEqual(
    shown?.messages.map(({ text }) => text),
    ["Hello", "Done.", ""],
  );
  assert.doesNotMatch(JSON.stringify(answer), new RegExp(`secret|thread-|${app.folder}`));
  for (const chatId of [elsewhere.chatId, "../x", `../../${chat.chatId}`]) {
    assert.equal((await asked(phone, { type: "state", requestId: chatId, chatId })).chat, null, chatId);
    const command = { type: "command", requestId: `stop-${chatId}`.padEnd(16, "0"), action: "stop", chatId };
    assert.equal((await asked(phone, command)).type, "refused", chatId);
  }

  // Neither can it follow a chat of another project by its id.
  app.engine.next.push((agent) => agent.tell({ kind: "delta", channel: "text", text: "private" }));
  await app.zp.chatSend({ ...elsewhere, text: "Hello" });
  await app.zp.chatSend({ ...chat, text: "Hello" });
  assert.doesNotMatch(JSON.stringify(phone.heard), /private/);
});

test("a browser that the user has not allowed, or has removed while the relay was away, gets and does nothing", async (t) => {
  const { app, relay, phone, ask } = await openRelayed(t);
  const chat = await app.newChat();
  const stranger = relay.phone("stranger");
  const state = { type: "state", requestId: "state-000000000000", chatId: chat.chatId };
  const create = {
    type: "command",
    requestId: "create-00000000000",
    action: "create",
    settings: { coderChoiceId: OPUS },
  };
  const inPieces = { type: "chunk", chunk: "c", index: 0, count: 1, data: JSON.stringify(create) };
  async function isTurnedAway(who: typeof phone): Promise<void> {
    who.heard.length = 0;
    for (const body of [inPieces, state, create]) who.send(body);
    await heard(who, ({ type }) => type === "refused");
    assert.deepEqual(
      who.heard.map(({ type }) => type),
      ["error", "refused"],
    );
    assert.equal((await app.list()).length, 1);
  }
  await isTurnedAway(stranger);

  relay.lose(({ action }) => action === "revoke");
  relay.drop();
  await until(async () => !(await ask("status")).connected);
  const removed = await ask("revoke", { browserId: PHONE });
  assert.match(removed.error, /can't be reached/);
  assert.deepEqual(removed.approved, []);
  await until(relay.isConnected, "the connection is back");
  await until(async () => (await ask("status")).connected);
  assert.ok(relay.approved.has(PHONE), "the relay has not heard of it yet");
  await isTurnedAway(phone);

  const before = relay.frames.length;
  relay.lose(() => false);
  relay.drop();
  await until(() => !relay.approved.has(PHONE), "the relay lets it go");
  assert.deepEqual(relay.frames[before], { action: "revoke", browserId: PHONE });
  await until(async () => (await ask("status")).connected && (await ask("status")).error === "");
});

test("a drop loses no command and runs none twice, whichever side of the answer it comes", async (t) => {
  const { app, relay, phone } = await openRelayed(t);
  const chat = await app.newChat();
  const send = { type: "command", requestId: "send-0000000000000", action: "send", text: " Go on ", ...chat };

  relay.lose(() => true);
  phone.send(send);
  await until(() => app.engine.agents.length === 1);
  relay.drop();
  await until(relay.isConnected);
  relay.lose(() => false);
  const { result } = await asked(phone, send);
  assert.deepEqual(result, { ok: true });
  const reused = await asked(phone, { ...send, text: "Something else" });
  assert.equal(reused.type, "result", "its first answer");
  await heard(phone, ({ error }) => error === "Request ID was already used.");
  assert.equal(app.engine.agents.length, 1);
  assert.equal(app.engine.last.prompt.endsWith("Go on"), true);

  // After a drop, both copies may come at once.
  const create = {
    type: "command",
    requestId: "create-00000000000",
    action: "create",
    settings: { coderChoiceId: OPUS },
  };
  for (const body of [create, create]) phone.send(body);
  await heard(phone, ({ type, requestId }) => type === "result" && requestId === create.requestId);
  assert.equal((await app.list()).length, 2);
});

test("an answer of 30,000 characters reaches a watching phone whole, and so does its end", async (t) => {
  const { app, phone } = await openRelayed(t);
  const chat = await app.newChat();
  await asked(phone, { type: "state", requestId: "watch", chatId: chat.chatId });
  const answer = Array.from({ length: 3000 }, (_, index) => `word ${index}\n`.padStart(10, "-")).join("");
  let shown = "";
  const follow = () => {
    shown = "";
    for (const { type, reset, text, append } of phone.heard)
      if (type === "delta") shown = reset ? String(text) : shown + append;
    return shown;
  };
  app.engine.next.push(async (agent) => {
    for (let at = 0; at < answer.length; at += 3000) {
      agent.tell({ kind: "delta", channel: "text", text: answer.slice(at, at + 3000) });
      await until(() => follow().length >= at + 3000);
    }
    assert.equal(shown, answer);
    agent.tell({ kind: "text", text: answer });
    return undefined;
  });
  await app.zp.chatSend({ ...chat, text: "Count" });
  await heard(phone, ({ type, done }) => type === "delta" && done === true);
  assert.equal(follow(), "");
});

test("a yes that the relay can't be told yet is kept, and lets the phone in as soon as it can", async (t) => {
  const { relay, ask } = await openRelayed(t);
  const second = relay.phone("second", "iPad");
  second.send({ type: "hello", requestId: "hello" });
  await until(async () => (await ask("status")).pending.length === 1);
  relay.drop();
  await until(async () => !(await ask("status")).connected);
  const decided = await ask("approve", { browserId: "second", allow: true });
  assert.match(decided.error, /can't be reached/);
  await heard(second, ({ type }) => type === "approved");
  assert.ok(relay.approved.has("second"));
  const { state, error } = await ask("approve", { browserId: "second", allow: true });
  assert.deepEqual([state, error], ["on", "That request is no longer waiting."]);
});
