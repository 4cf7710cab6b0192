import assert from "node:assert/strict";
import { test } from "node:test";
import { until } from "../../../../test/until.ts";
import { agentsFor, given, onDisk, type Script, untilStopped } from "../agents.fixture.ts";

const says =
  (text: string, ok = true): Script =>
  (agent) =>
    agent.tell({ kind: "text", text }) ?? { ok };

test("only a clean reply is an answer, and the turn runs on", async (t) => {
  const { zp, engine, turns, newChat } = agentsFor(t);
  const chat = await newChat();
  const ask = () => zp.chatSideAsk({ ...chat, askId: "q", text: "Which file?" });
  assert.equal((await ask()).route, "send");
  engine.next.push(untilStopped);
  void zp.chatSend({ ...chat, text: "Mend cart.ts" });
  await until(() => engine.agents[0]?.prompt);

  engine.next.push(
    says("cart.ts"),
    says("So: `QUEUE_FOR_AGENT`."),
    says(" "),
    says("cart", false),
    untilStopped,
  );
  const replies = [await ask(), await ask(), await ask(), await ask()];
  assert.deepEqual(
    replies.map(({ route }) => route),
    ["answer", "queue", "queue", "queue"],
  );
  assert.partialDeepStrictEqual(replies[0], { text: "cart.ts", model: "Haiku" });
  assert.match(engine.last.prompt, /<conversation>[\s\S]*Mend cart\.ts[\s\S]*<new_message>\nWhich file\?/);
  const cancelled = ask();
  await until(() => engine.next.length === 0);
  await zp.chatSideCancel({ askId: "q" });
  assert.equal((await cancelled).route, "queue");
  assert.ok(turns.isAnswering(chat.chatId));
});

test("the agent hears with the next message what was answered beside it", async (t) => {
  const { zp, engine, newChat } = agentsFor(t);
  const chat = await newChat();
  given(await zp.chatSend({ ...chat, text: "Rename it" }));
  const turnId = onDisk(chat).messages[0]?.id ?? "";
  const entry = {
    id: "q",
    question: "Alpha or beta?",
    answer: "Beta.",
    turnId,
    model: "",
    at: 1,
    answeredAt: 1,
  };
  given(await zp.chatSideSave({ ...chat, entry }));
  given(await zp.chatSend({ ...chat, text: "Good, do that" }));
  assert.match(engine.last.prompt, /Alpha or beta\?.*Beta\..*Good, do that/s);
  given(await zp.chatSend({ ...chat, text: "Go on" }));
  assert.doesNotMatch(engine.last.prompt, /Beta/);
});

test("an answer is saved once, masked, and never half filled", async (t) => {
  const { zp, newChat } = agentsFor(t);
  const chat = await newChat();
  await zp.envSet({ ...chat, name: "API_TOKEN", value: "s3cret-value" });
  const entry = {
    id: "q",
    question: "Is it s3cret-value?",
    answer: "s3cret-value",
    turnId: "",
    model: "",
    at: 0,
    answeredAt: 0,
  };
  for (const _ of [1, 2]) given(await zp.chatSideSave({ ...chat, entry }));
  assert.equal((await zp.chatSideSave({ ...chat, entry: { ...entry, id: "r", answer: " " } })).ok, false);
  assert.equal(onDisk(chat).sideAnswers?.length, 1);
  assert.doesNotMatch(JSON.stringify(onDisk(chat)), /s3cret/);
});
