import assert from "node:assert/strict";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { agentsFor, CODEX, given, OPUS, type Script, untilStopped } from "../turns/agents.fixture.ts";
import { type Embed, Examples } from "./examples.ts";
import { createSuggestions } from "./index.ts";
import { learntReply } from "./learnt-reply.ts";
import { cleanSuggestion } from "./suggestion-text.ts";

const noVectors: Embed = async () => ({ ok: false });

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
  const learnt = (fields: object) =>
    learntReply(answer, { role: "user", kind: "text", text: "go on", ...fields } as ChatMessage)?.reply;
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

test("what is learnt holds no secret", () => {
  const learnt = (answer: string, text: string) =>
    learntReply(answer, { id: "", at: 0, role: "user", kind: "text", text });
  const secrets = [
    ["Which one?", "sk-live-abcdefgh"],
    ["Which one?", "take hunter2"],
    ["Which one?", "ask ada@example.com"],
    ["Which one?", "the key is swordfish"],
    ["Your password, please.", "swordfish"],
  ] as const;
  for (const [answer, text] of secrets) assert.equal(learnt(answer, text), undefined, text);

  const answers = {
    "All 42 tests of `src/pay.ts` **pass**. Shall I go on?":
      "All 42 tests of `….ts` **pass**. Shall I go on?",
    "Saved ghp_16C7e42F292c6912E7, then https://ada:pw1@host/x.": "Saved …, then https:…:….",
    "परीक्षण ठीक है। テストは成功しました。": "परीक्षण ठीक है। テストは成功しました。",
  };
  for (const [answer, kept] of Object.entries(answers))
    assert.deepEqual(learnt(answer, "oui, d'accord"), { answer: kept, reply: "oui, d'accord" });
});

test("an answer with blank lines without end holds nobody up", () => {
  const startedAt = performance.now();
  learntReply(`Done.${"\n".repeat(200_000)}Go on?`, {
    id: "",
    at: 0,
    role: "user",
    kind: "text",
    text: "Yes",
  });
  assert.ok(performance.now() - startedAt < 10_000);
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
  const saidTo = { maker: "claude", login: "claude|default|", repoPath: "/shop" };
  const first = new Examples({ ...parts, embed: noVectors });
  for (const [at, reply] of [..."abcdefGgg"].entries())
    first.add({ chatId: "", messageIds: [], saidTo, reply, answer: at ? "green" : "red" });
  first.flush();
  const replies = async (store: Examples) =>
    (await store.habitsFor("red", saidTo)).examples.map(({ reply }) => reply).join("");
  assert.equal(await replies(first), "cdefg");
  assert.equal(await replies(new Examples({ ...parts, embed })), "abcde");
  assert.deepEqual((await first.habitsFor("red", saidTo)).often, [["g", 3]]);
});

const says =
  (text: string): Script =>
  (agent) =>
    agent.tell({ kind: "text", text });

function suggesting(t: TestContext) {
  const app = agentsFor(t);
  const domain = createSuggestions(app.host, { ...app.rooms, embed: noVectors });
  app.turns.setParticipants([domain.participant]);
  return { ...app, domain };
}

test("an example whose login nobody noted is told to none", async (t) => {
  const file = join(scratchFolder(t), "examples.json");
  const former = { chatId: "c", messageIds: ["m"], maker: "claude", answer: "We sell whales.", reply: "yes" };
  writeFileSync(file, JSON.stringify({ examples: [former, former] }));
  const store = new Examples({ file, clock: turnedClock(), report: assert.fail, embed: noVectors });
  const nobody = { maker: "claude", login: "", repoPath: "" };
  assert.deepEqual(await store.habitsFor("We sell whales.", nobody), { examples: [], often: [] });
});

test("an answer gets a suggestion in the user's manner, unless the chat has gone on", async (t) => {
  const { domain, chats, turns, engine, zp, events, newChat } = suggesting(t);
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

test("a reply is shown to its own maker's agents only, and goes with its messages, its chat or the account", async (t) => {
  const { domain, host, engine, zp, open, newChat } = suggesting(t);
  const examplesFile = join(host.dataDir, "reply-examples.json");
  /** What the agent of a new chat is told when it suggests a reply. */
  async function toldTo(coderChoiceId: string): Promise<string> {
    const before = engine.agents.length;
    await zp.chatSend({ ...(await newChat({ coderChoiceId })), text: "look" });
    return until(() => engine.agents[before + 1]?.prompt);
  }
  async function replied(reply: string) {
    const chat = await newChat();
    for (const text of ["look", reply]) await zp.chatSend({ ...chat, text });
    await until(async () => (await toldTo(OPUS)).includes(reply));
    domain.quitSteps?.exit?.examples?.();
    assert.match(readFileSync(examplesFile, "utf8"), new RegExp(reply));
    return chat;
  }

  const steps: Record<string, (chat: Awaited<ReturnType<typeof replied>>) => unknown> = {
    "yes a whale": (chat) => zp.chatDelete(chat),
    "yes an otter": async (chat) => {
      const [first] = (await open(chat)).messages;
      // The answer that the reply was given to goes, and the reply stays.
      await zp.chatDeleteExchange({ ...chat, messageId: first!.id });
    },
    "yes a heron": () => domain.forgetAccount(),
  };
  for (const [reply, forget] of Object.entries(steps)) {
    const chat = await replied(reply);
    assert.doesNotMatch(await toldTo(CODEX), new RegExp(reply));
    await forget(chat);
    assert.doesNotMatch(readFileSync(examplesFile, "utf8"), new RegExp(reply));
    assert.doesNotMatch(await toldTo(OPUS), new RegExp(reply));
  }
});

test("another login hears nothing of what was said, and another project no answer", async (t) => {
  const { engine, zp, folder, newChat } = suggesting(t);
  const work = given(await zp.profileAdd({ cli: "claude", label: "Work" })).profile.id;
  const [shop, blog] = [join(folder, "shop"), join(folder, "blog")];
  for (const project of [shop, blog]) mkdirSync(project);
  engine.usual = (agent) =>
    agent.tell({ kind: "text", text: agent.prompt.endsWith("look") ? "We sell whales." : "Done." });
  /** What the agent of a new chat is told when it suggests a reply to the last answer. */
  async function toldTo(accountId: string, repoPath: string, texts = ["look"]) {
    const chat = await newChat({ accountId, repoPath });
    let before = 0;
    for (const text of texts) {
      before = engine.agents.length;
      await zp.chatSend({ ...chat, text });
    }
    const asked = () => engine.agents.slice(before).find(({ prompt }) => prompt.startsWith("You suggest"));
    return (await until(asked)).prompt;
  }

  for (const _ of ["once", "twice"]) await toldTo(work, shop, ["look", "yes an otter"]);
  assert.match(
    await toldTo(work, shop),
    /answer ended:\nWe sell whales\.\n {3}This user replied: yes an otter/,
  );
  const elsewhere = await toldTo(work, blog);
  assert.match(elsewhere, /sends most often: "yes an otter" \(2 times\)/);
  assert.doesNotMatch(elsewhere, /Earlier moments/);
  assert.doesNotMatch(await toldTo("default", shop), /otter|Earlier moments/);
});
