import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { type TestContext, test } from "node:test";
import { until } from "../../../test/until.ts";
import { watchedDisk } from "../chats/chats.fixture.ts";
import { jobsBeside } from "../jobs/jobs.fixture.ts";
import { agentsFor, given, onDisk, type Script } from "../turns/agents.fixture.ts";
import { runPlanCommand } from "./plan-command.ts";

const SET = "tamsel-plan set Read\tit Write Test";

/** An agent that types these lines. A tab stands for a space within quotes. */
const types =
  (...lines: string[]): Script =>
  (agent) => {
    agent.tell({ kind: "session", sessionId: "thread" });
    for (const detail of lines) {
      const [command, ...args] = detail.split(" ");
      agent.tell({ kind: "tool", name: "Bash", detail });
      if (command === "tamsel-plan") runPlanCommand(args, agent.options.env!, Date.now());
      agent.tell({ kind: "tool-result", toolUseId: "", text: "", usage: null, launched: false });
    }
    return undefined;
  };

async function openChat(t: TestContext, options: Parameters<typeof agentsFor>[1] = {}) {
  const app = agentsFor(t, options);
  jobsBeside(app);
  const chat = await app.newChat();
  return {
    app,
    chat,
    async turn(script: Script, origin?: "job") {
      app.engine.next.push(script);
      await app.zp.chatSend({ ...chat, text: "Go on", origin });
      return app.engine.last.prompt;
    },
    cards: () => onDisk(chat).messages.flatMap((row) => (row.kind === "plan" ? row.text : [])),
    hasPlan: () => existsSync(app.engine.last.options.env!.TAMSEL_PLAN_FILE!),
  };
}

test("one card follows the steps, and each tool's row names the step it served", async (t) => {
  const { app, chat, turn, cards } = await openChat(t);
  await turn(types("ls", SET, "tamsel-plan start 1", "cat a", "tamsel-plan done 1", "cat b"));
  const told = app.events.flatMap((event) =>
    "message" in event && event.message?.kind === "plan" ? event.message.text : [],
  );
  assert.deepEqual(told, [
    "Plan: step 1 of 3",
    "Plan: step 1 of 3, Read it",
    "Plan: step 2 of 3",
    "Plan: 1 of 3 done, not finished",
  ]);
  assert.equal(cards().length, 1);
  const work = onDisk(chat).messages.flatMap((row) =>
    row.kind === "tool" && !row.planCall ? `${row.text} ${row.planStep}` : [],
  );
  assert.deepEqual(work, ["ls undefined", "cat a s1", "cat b s2"]);
});

test("an unfinished plan outlasts a report, is passed to the user's next message, and is dropped after it", async (t) => {
  const { turn, cards, hasPlan } = await openChat(t);
  await turn(types(SET, "tamsel-plan done 2"));
  assert.doesNotMatch(await turn(types(), "job"), /Your plan/);
  assert.match(
    await turn(types("tamsel-plan show")),
    /not finished: 1 of 3 steps done, next is step 1 "Read it"\./,
  );
  assert.ok(hasPlan());
  assert.doesNotMatch(await turn(types()), /Your plan/);
  assert.deepEqual([hasPlan(), cards().length], [false, 1]);
});

test("a message that a full disk refused leaves an unfinished plan to the next one", async (t) => {
  const disk = watchedDisk();
  const { app, chat, turn } = await openChat(t, { writer: disk.writer });
  await turn(types(SET, "tamsel-plan done 2"));
  disk.refuses = () => "ENOSPC";
  assert.equal((await app.zp.chatSend({ ...chat, text: "Go on" })).ok, false);
  disk.refuses = () => "";
  assert.match(await turn(types()), /next is step 1 "Read it"\./);
});

test("a message that never reached the agent leaves an unfinished plan to the next one", async (t) => {
  const { turn } = await openChat(t);
  await turn(types(SET, "tamsel-plan done 2"));
  await turn(() => ({ ok: false, error: "429 Too Many Requests" }));
  assert.match(await turn(types()), /next is step 1 "Read it"\./);
  assert.doesNotMatch(await turn(types()), /Your plan/);
});

test("Stop ends the card as stopped, and the plan goes when its card is cut out", async (t) => {
  const { app, chat, turn, cards, hasPlan } = await openChat(t);
  const running = turn((agent) => new Promise(() => types(SET, "tamsel-plan start 2")(agent)));
  await until(() => app.events.some(({ kind }) => kind === "message-update"));
  await app.zp.chatStop(chat);
  await running;
  assert.deepEqual(cards(), ["Plan: stopped at step 2 of 3"]);
  given(await app.zp.chatRewind({ ...chat, messageId: onDisk(chat).messages[0]!.id }));
  assert.equal(hasPlan(), false);
});

test("what was done on a plan before the app heard of the CLI's own turn shows in that turn, and is passed on", async (t) => {
  const { app, chat, turn, cards } = await openChat(t);
  await turn(types(SET));
  const { env } = app.engine.last.options;
  runPlanCommand(["done", "1"], env!, Date.now());
  app.engine.adoptable.add(chat.chatId);
  app.engine.next.push(types("tamsel-plan done 2"));
  const report = { text: "A helper has finished.", origin: "agents", adopt: true } as const;
  given(await app.turns.send({ ...chat, ...report }, "background_continuation"));
  assert.deepEqual(cards(), ["Plan: 0 of 3 done, not finished", "Plan: 2 of 3 done, not finished"]);
  assert.match(await turn(types()), /2 of 3 steps done, next is step 3/);
});

test("a plan whose turn was killed with the app is still passed on after a report", async (t) => {
  const { app, chat, turn } = await openChat(t);
  await turn(types(SET));
  const card = onDisk(chat).messages.find((row) => row.kind === "plan")!;
  app.chats.updateMessage(chat, card.id, { plan: { ...card.plan, state: "live" } });
  app.chats.updateChat(chat, { planCarry: "" });
  await turn(types(), "job");
  assert.match(await turn(types()), /Your plan from the last turn/);
  assert.doesNotMatch(await turn(types()), /Your plan/);
});
