import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { agentsFor, type Script, untilStopped } from "../turns/agents.fixture.ts";
import { type Embed, Examples } from "./examples.ts";
import { createSuggestions } from "./index.ts";
import { pairOf } from "./reply-pairs.ts";
import { cleanSuggestion } from "./suggestion-text.ts";

test("only a short and harmless reply is offered", () => {
  const cases = {
    '\nSuggestion: "run the tests".': "run the tests",
    "try resetting it": "try resetting it",
    "now PUSH it": "",
    "a b c d e f g h i": "",
    "None.": "",
  };
  for (const [reply, offered] of Object.entries(cases)) assert.equal(cleanSuggestion(reply), offered);
});

test("only the user's own words are learnt", () => {
  const answer = 'Which?\n```choices\n[{"title": "Keep it"}]\n```';
  const learnt = (fields: object) => pairOf(answer, { kind: "text", text: "go on", ...fields }, "")?.reply;
  assert.equal(learnt({}), "go on");
  const others = [
    { origin: "schedule" },
    { origin: "agents" },
    { suggested: true },
    { attachments: [{}] },
    { text: "keep it." },
    { text: "a\nb" },
  ];
  for (const fields of others) assert.equal(learnt(fields), undefined, JSON.stringify(fields));
});

test("examples are the closest ones, or else the newest, and outlast a restart", async (t) => {
  const parts = {
    file: join(scratchFolder(t), "examples.json"),
    clock: turnedClock(),
    report: () => assert.fail(),
  };
  const embed: Embed = async (texts) => ({
    ok: true,
    vectors: texts.map((text) => [Number(text === "red")]),
  });
  const first = new Examples({ ...parts, embed: async () => ({ ok: false }) });
  first.add(
    [..."abcdefGgg"].map((reply, at) => ({ id: `${at}`, reply, at, repo: "", answer: at ? "green" : "red" })),
  );
  first.flush();
  const replies = async (store: Examples) =>
    (await store.habitsFor("red")).examples.map(({ reply }) => reply).join("");
  assert.equal(await replies(first), "cdefg");
  assert.equal(await replies(new Examples({ ...parts, embed })), "abcde");
  assert.deepEqual((await first.habitsFor("red")).often, [["g", 3]]);
});

test("an answer gets a suggestion in the user's manner, unless the chat has gone on", async (t) => {
  const { rooms, chats, turns, host, engine, zp, events, newChat } = agentsFor(t);
  const domain = createSuggestions(host, {
    ...rooms,
    listProjects: async () => [],
    embed: async () => ({ ok: false }),
  });
  turns.setParticipants([domain.participant]);
  const says =
    (text: string): Script =>
    (agent) =>
      agent.tell({ kind: "text", text });
  engine.next.push(says("Found it."), untilStopped, says("Mended."), says("run the tests"));
  const chat = await newChat();

  await zp.chatSend({ ...chat, text: "look" });
  await until(() => engine.agents[1]?.prompt);
  assert.equal(turns.isWorking(chat.chatId), false);
  await zp.chatSend({ ...chat, text: "yep mend it" });
  const suggestion = await until(() => events.find((event) => event.kind === "suggestion"));
  domain.quitSteps?.exit?.examples?.();
  const answer = chats.readChat(chat)?.messages.find(({ text }) => text === "Mended.");
  assert.deepEqual([suggestion.text, suggestion.afterMessageId], ["run the tests", answer?.id]);
  assert.match(engine.last.prompt, /ended:\nFound it\.\n {3}This user replied: yep mend it\n/);
});
