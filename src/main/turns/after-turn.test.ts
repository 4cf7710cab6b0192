import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { until } from "../../../test/until.ts";
import { chatPath } from "../chats/index.ts";
import { turnFailure } from "../engine/index.ts";
import { endLine } from "./agent-turn-log.ts";
import { agentsFor, CODEX, HAIKU, type OpenAgents, untilStopped } from "./agents.fixture.ts";
import type { TurnParticipant } from "./participant.ts";
import { cleanTitle } from "./participants/agent-naming.ts";

const afterTurn = (work: () => Promise<void>): TurnParticipant => ({
  name: "review",
  begin: () => ({ afterTurn: work }),
});
const logged = (app: OpenAgents, words: string) => app.log.some((line) => line.includes(words));

test("an untitled chat is named by a cheap run that sees none of the user's variables", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat({ agentName: " untitled " });
  await app.zp.envSet({ ...chat, name: "API_TOKEN", value: "very-secret" });
  app.engine.next.push(() => ({ ok: false, error: "Boom" }));
  await app.zp.chatSend({ ...chat, text: "One" });
  assert.equal(app.engine.agents.length, 1);

  app.engine.next.push(app.engine.usual, (agent) =>
    agent.tell({ kind: "text", text: "I will name it." }, { kind: "text", text: "fix-login" }),
  );
  await app.zp.chatSend({ ...chat, text: "Two" });
  await until(() => app.events.some(({ kind }) => kind === "renamed"));

  assert.equal((await app.list())[0]?.agentName, "fix-login");
  const { choiceId, lean, fullPermissions, env } = app.engine.last.options;
  assert.deepEqual(
    [choiceId, lean, fullPermissions, env?.API_TOKEN],
    ["claude:haiku", true, false, undefined],
  );
  await app.zp.chatSend({ ...chat, text: "Three" });
  assert.deepEqual(
    app.engine.last.options.env,
    app.engine.agents[1]?.options.env,
    "its kept process still fits",
  );
});

test("an agent that is chosen for the next message isn't told of the turn before the user writes to it", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat({ agentName: "Untitled" });
  app.engine.next.push(async (agent) => {
    await app.zp.chatSetModels({ ...chat, coderChoiceId: CODEX });
    return app.engine.usual(agent);
  });
  await app.zp.chatSend({ ...chat, text: "Go" });
  const naming = await until(() => app.engine.agents[1]);
  assert.equal(naming.options.choiceId, "claude:haiku");
  assert.equal((await app.open(chat)).coderChoiceId, CODEX);
});

test("a name the user gives meanwhile stays", async (t) => {
  const done = Promise.withResolvers<void>();
  const app = agentsFor(t, { participants: [afterTurn(async () => done.resolve())] });
  const chat = await app.newChat({ agentName: "Untitled" });
  app.engine.next.push(app.engine.usual, async (agent) => {
    await app.zp.chatRename({ ...chat, agentName: "Mine" });
    return agent.tell({ kind: "text", text: "theirs" });
  });
  await app.zp.chatSend({ ...chat, text: "Go" });
  await done.promise;
  assert.equal((await app.open(chat)).agentName, "Mine");
});

test("a name is read out of a reply", () => {
  for (const [reply, name] of [
    ['Here is the name:\n1. "fix-login".', "fix-login"],
    ["**3d-viewer**", "3d-viewer"],
    ["one two three four, five six", "one two three four"],
    ["This session is about fixing the login of the app", ""],
    ["", ""],
  ] as const)
    assert.equal(cleanTitle(reply), name);
});

test("a tab that is closed while its chat works waits for the turn and for what follows it", async (t) => {
  const [answer, review] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const app = agentsFor(t, { participants: [afterTurn(() => review.promise)] });
  const chat = await app.newChat({ agentName: "Untitled" });
  app.engine.next.push((agent) => answer.promise.then(() => app.engine.usual(agent)));
  const sending = app.zp.chatSend({ ...chat, text: "Go" });

  assert.deepEqual(await app.zp.chatStop({ ...chat, closeTab: true }), {
    ok: true,
    stopped: false,
    deferred: true,
  });
  answer.resolve();
  assert.equal((await sending).ok, true);
  assert.deepEqual(app.engine.released, []);
  review.resolve();
  await until(() => logged(app, "released after its work"));

  assert.deepEqual(app.engine.released, [chat.chatId, "thread-1"]);
  assert.equal(app.engine.agents.length, 1, "a closing chat is not named");
  assert.deepEqual(await app.zp.chatPrewarm(chat), { ok: false, skipped: "closed" });
});

test("a closing tab is let go at once by Stop, and kept when it is brought back", async (t) => {
  const app = agentsFor(t);
  app.engine.usual = untilStopped;
  for (const broughtBack of [false, true]) {
    const chat = await app.newChat();
    const sending = app.zp.chatSend({ ...chat, text: "Go" });
    await app.zp.chatStop({ ...chat, closeTab: true });
    if (broughtBack) await app.zp.chatReopen(chat);
    await app.zp.chatStop(chat);
    assert.equal((await sending).stopped, true);
    assert.equal((await app.zp.chatPrewarm(chat)).ok, broughtBack);
  }
});

test("deleting a chat that answers stops it, and nothing brings its file back", async (t) => {
  const app = agentsFor(t);
  const chat = await app.newChat();
  app.engine.next.push(untilStopped);
  const sending = app.zp.chatSend({ ...chat, text: "Go" });
  await until(() => app.engine.agents.length);

  await app.zp.chatDelete(chat);

  assert.equal((await sending).stopped, true);
  await app.chats.saveAll();
  assert.deepEqual([existsSync(chatPath(chat)), await app.list()], [false, []]);
});

test("a process is started ahead once a minute, just as the message will launch it", async (t) => {
  const clock = turnedClock();
  const app = agentsFor(t, { clock });
  const chat = await app.newChat();
  const settings = { coderChoiceId: HAIKU };
  const ahead = async (more = {}) => {
    const answer = await app.zp.chatPrewarm({ ...chat, settings, ...more });
    return answer.ok || answer.skipped;
  };

  await app.zp.chatSend({ ...(await app.newChat()), text: "The first in this project" });
  assert.equal(await ahead(), true);
  const launch = (await until(() => app.engine.agents[1])).options;
  await clock.turn(59_000);
  assert.equal(await ahead(), "throttled");
  await clock.turn(1000);
  assert.equal(await ahead(), true);
  assert.equal(await ahead({ settings: { mode: "planner" } }), true);
  assert.equal(await ahead({ settings: { coderChoiceId: CODEX } }), "thread-change");
  assert.equal(
    await ahead({ ...(await app.newChat({ coderChoiceId: "grok:x" })), settings: {} }),
    "not-warm",
  );
  assert.equal((await app.open(chat)).mode, "build", "nothing is saved");

  await app.zp.chatSend({ ...chat, text: "Go", settings });
  // Compared as JSON, because the functions among them are made anew each time.
  assert.equal(JSON.stringify(app.engine.last.options), JSON.stringify(launch));
});

test("the end line holds the error as one quoted, capped field", () => {
  const end = { chatId: "a b", ms: 12, usage: { input: 1, output: 2 }, contextTokens: 3 };
  const facts = "[agent-turn] end chat=a_b ok=false stopped=false ms=12";
  assert.equal(
    endLine({ ...end, outcome: { ...turnFailure(`"No"\n  ${"x".repeat(900)}`), exitCode: 0 } }),
    `${facts} code=0 in=1 out=2 context=3 error="\\"No\\" ${"x".repeat(295)}"`,
  );
  assert.equal(
    endLine({ ...end, outcome: { ok: false, outcome: "failed", failure: "time-limit", error: "timeout" } }),
    `${facts} timeout=true in=1 out=2 context=3`,
  );
});
