import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { until } from "../../../../test/until.ts";
import type { ChatAddress, ComposerSettings } from "../../../common/contract/records/chat.ts";
import { createAgentModels, readDecision } from "../../clis/catalog/index.ts";
import {
  agentsFor,
  CODEX,
  given,
  HAIKU,
  OPUS,
  onDisk,
  rowsOf,
  type Script,
  untilStopped,
} from "../agents.fixture.ts";

const AUTO = { coderChoiceId: "claude:auto", effort: "max", fast: true } as const;
const KEPT = "Auto could not choose a model, so the last model ran.";
const says =
  (...texts: string[]): Script =>
  (agent) =>
    agent.tell(...texts.map((text) => ({ kind: "text", text }) as const));

async function setUp(t: TestContext) {
  const clock = turnedClock();
  const app = agentsFor(t, { clock });
  const chat = await app.newChat({ effort: "low" });
  return { ...app, clock, chat, send: (text: string) => app.zp.chatSend({ ...chat, text, settings: AUTO }) };
}

function closingModel(chat: ChatAddress) {
  return onDisk(chat).messages.findLast((row) => row.kind === "meta")?.model;
}

test("each message runs on the model that a pass without tools picks, which the chat keeps and the answer names", async (t) => {
  const { engine, chat, send, log } = await setUp(t);
  engine.next.push(
    says("Let me see.", 'So: {"model":"claude-fable-5","effort":"HIGH","reason":"a {hard} one"}'),
  );
  given(await send("Redesign the cart"));
  const [decider, coder] = engine.agents;
  const { choiceId, noTools, readOnly, sessionId } = decider!.options;
  assert.deepEqual([choiceId, noTools, readOnly, sessionId], ["claude:sonnet", true, true, undefined]);
  assert.doesNotMatch(decider!.prompt, /ultracode/);
  assert.deepEqual(
    [coder!.options.choiceId, coder!.options.effort, coder!.options.fast],
    ["claude:claude-fable-5", "high", false],
  );
  const { coderChoiceId, coderAuto, effort } = onDisk(chat);
  assert.deepEqual([coderChoiceId, coderAuto, effort], ["claude:claude-fable-5", true, "high"]);
  assert.deepEqual(
    [closingModel(chat)?.auto, closingModel(chat)?.autoReason, closingModel(chat)?.label],
    [true, "a {hard} one", "Fable 5"],
  );
  assert.doesNotMatch(log.join(), /cart|hard/);

  engine.next.push(says(`{"model":"${HAIKU}"}`));
  given(await send("yes"));
  assert.match(engine.agents[2]!.prompt, /<last_answer>\nDone\.\n<\/last_answer>\n\n<message>\nyes\n/);
  assert.deepEqual([engine.last.options.choiceId, engine.last.options.sessionId], [HAIKU, "thread-2"]);
});

test("a choice that fails, makes no sense or takes too long never costs the message", async (t) => {
  const { engine, chat, send, clock } = await setUp(t);
  const deaf: Script = (agent) => {
    agent.stop = () => true;
    return untilStopped(agent);
  };
  const deciders: Script[] = [
    () => ({ ok: false }),
    () => Promise.reject(new Error("no")),
    says(`{"model":"${CODEX}"}`),
    deaf,
  ];
  for (const decider of deciders) {
    const before = engine.agents.length;
    engine.next.push(decider);
    const sent = send("Hello");
    await until(() => engine.agents.length > before);
    if (decider === deaf) await clock.turn(20_000);
    given(await sent);
    const { choiceId, effort, autoKept, autoReason } = closingModel(chat)!;
    assert.deepEqual([choiceId, effort, autoKept, autoReason], [OPUS, "low", true, KEPT]);
  }
});

test("Stop ends the choice and the send, and a model picked by hand meanwhile is not written over", async (t) => {
  const { engine, chat, send, zp } = await setUp(t);
  engine.next.push(untilStopped);
  const stopped = send("One");
  await until(() => engine.agents.length === 1);
  await zp.chatStop(chat);
  assert.deepEqual([await stopped, engine.agents.length], [{ ok: false, stopped: true, error: "" }, 1]);
  assert.equal(rowsOf(onDisk(chat))[0], "user: One");

  engine.next.push(async (agent) => {
    await zp.chatSetModels({ ...chat, coderChoiceId: HAIKU });
    return says('{"model":"claude-fable-5"}')(agent);
  });
  given(await send("Two"));
  assert.deepEqual([onDisk(chat).coderChoiceId, onDisk(chat).coderAuto], [HAIKU, false]);
});

test("a chat never stores an Auto id, however it comes", async (t) => {
  const { zp, newChat, open } = agentsFor(t);
  const chat = await newChat({ coderChoiceId: "codex:auto" });
  const steps: [sent: Partial<ComposerSettings>, choiceId: string, isAuto: boolean][] = [
    [{}, "codex:gpt-6-astra", true],
    [{ coderChoiceId: "codex:gpt-6-astra" }, "codex:gpt-6-astra", true],
    [{ coderChoiceId: CODEX }, CODEX, false],
    [{ coderChoiceId: "kimi:auto", coderAuto: true }, CODEX, false],
    [{ coderChoiceId: "codex:auto" }, CODEX, true],
    [{ coderChoiceId: "cursor:auto" }, "cursor:auto", false],
  ];
  for (const [sent, choiceId, isAuto] of steps) {
    given(await zp.chatSetModels({ ...chat, ...sent }));
    const { coderChoiceId, coderAuto } = await open(chat);
    assert.deepEqual([coderChoiceId, coderAuto], [choiceId, isAuto], JSON.stringify(sent));
  }
});

test("a long conversation keeps to the models that hold it, and an effort that the model lacks becomes its own", () => {
  const models = createAgentModels();
  const long = models.autoCandidates("claude", 150_001);
  assert.ok(long.length > 0 && long.every(({ id }) => id.endsWith("[1m]")));
  const all = models.autoCandidates("claude", 150_000);
  const efforts = [HAIKU, OPUS].map(
    (model) => readDecision(JSON.stringify({ model, effort: "ultracode" }), all)?.effort,
  );
  assert.deepEqual(efforts, ["", "high"]);
});
