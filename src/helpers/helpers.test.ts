/** Helpers of a Claude chat, played by the stand-in through the whole agents domain. */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { AgentScript } from "../../stand-ins/agent-cli/script.ts";
import { openStage } from "../../stand-ins/stage.ts";
import { until } from "../../test/until.ts";
import { agentsFor, given, onDisk, rowsOf } from "../agents/agents.fixture.ts";
import type { HelperMessage } from "../contract/records/chat-message.ts";
import { MASK } from "../rules/redactor.ts";
import { helpersBeside } from "./helpers.fixture.ts";

const SCOUT = {
  helper: "Scout",
  background: true,
  steps: [{ run: "ls src" }, { say: "Halfway there." }, { until: "found" }],
  answer: "Three files.",
};

async function withClaude(t: TestContext, claude: AgentScript) {
  const stage = openStage();
  const app = agentsFor(t, { env: { ...process.env, ...stage.env } });
  t.after(() => stage.close());
  stage.play({ claude });
  const helpers = helpersBeside(app);
  const chat = await app.newChat();
  return {
    ...{ app, stage, helpers, chat },
    send: (text: string) => app.zp.chatSend({ ...chat, text }),
    rows: () => rowsOf(onDisk(chat)),
    helperRow: () => onDisk(chat).messages.find((row): row is HelperMessage => row.kind === "agent")!,
    atRest: () => until(() => !app.agents.isWorking(chat.chatId)),
  };
}

test("a background subagent outlives its turn, is listed, and is reported once", async (t) => {
  const { app, stage, helpers, chat, send, rows, helperRow, atRest } = await withClaude(t, {
    replies: { Delegate: [SCOUT, { say: "It is under way." }] },
  });
  given(await send("Delegate"));
  assert.deepEqual(rows(), ["user: Delegate", "agent", "text: It is under way.", "meta"]);
  assert.deepEqual(app.agents.workOf(chat.chatId), ["helpers"]);
  const [view] = helpers.list();
  assert.deepEqual([view?.name, view?.running, view?.messageId], ["Scout", true, helperRow().id]);
  const { background } = given(await app.zp.chatProcesses(chat));
  assert.deepEqual(background, [{ name: "Scout", shell: false, startedAt: view?.startedAt }]);
  const stepsOf = () => app.zp.chatAgentSteps({ chatId: chat.chatId, messageId: helperRow().id });
  const log = await until(async () => {
    const { log } = given(await stepsOf());
    return log?.note ? log : null;
  });
  assert.deepEqual([log.steps.map(({ detail }) => detail), log.note], [["ls src"], "Halfway there."]);

  stage.release("found");
  await until(() => rows().length > 6);
  await atRest();
  assert.deepEqual(rows().slice(1), [
    "agent: Three files.",
    ...["text: It is under way.", "meta"],
    ...['user: Background agent "Scout" finished', "text: Scout reports: Three files.", "meta"],
  ]);
  assert.deepEqual([helperRow().done, helperRow().failed, helperRow().steps?.length], [true, "", 1]);
  assert.deepEqual(given(await stepsOf()).log, null);
  assert.equal(
    stage.calls("claude").filter(({ input }) => input.some((line) => line.includes("Delegate"))).length,
    1,
  );
});

test("a subagent can be stopped, and its row says so", async (t) => {
  const { app, helpers, send, helperRow, atRest, rows } = await withClaude(t, {
    replies: { Delegate: [SCOUT, { say: "It is under way." }] },
  });
  await send("Delegate");
  const { id } = helpers.list()[0]!;
  given(await app.zp.stopBackgroundAgent(id));
  await until(() => helperRow().done);
  assert.deepEqual([helperRow().failed, helpers.list()[0]?.status], ["stopped", "stopped"]);
  assert.deepEqual(await app.zp.stopBackgroundAgent(id), { ok: false, error: "That agent is not running." });
  assert.deepEqual(await app.zp.stopBackgroundAgent("x"), { ok: false, error: "That agent is gone." });
  await atRest();
  assert.deepEqual(rows().slice(4), [
    'user: Background agent "Scout" stopped',
    "text: Scout reports: Stopped.",
    "meta",
  ]);
});

test("in a turn, a row is finished by its first answer or closed with the turn, and shows no secret", async (t) => {
  const app = agentsFor(t);
  helpersBeside(app);
  const chat = await app.newChat();
  const secret = "sk-live-4242424242";
  given(await app.zp.envSet({ ...chat, name: "API_TOKEN", value: secret }));
  const usage = { tokens: 70, tools: 0, durationMs: 9 };
  const result = (status: string, text: string) =>
    ({ kind: "agent-result", agentId: "task-1", toolUseId: "", status, text, usage }) as const;
  app.engine.next.push((agent) =>
    agent.tell(
      { kind: "agent-start", agentId: "call-1", name: `Scout ${secret}`, askedTo: secret },
      { kind: "agent-start", agentId: "call-2", name: "Lost", askedTo: "" },
      { kind: "agent-task", agentId: "task-1", toolUseId: "call-1", name: "Scout", background: true },
      { kind: "tool-result", toolUseId: "call-1", text: "", usage: null, launched: true },
      { kind: "agent-delta", agentId: "call-1", tool: "Read", detail: secret },
      result("failed", `First ${secret}`),
      result("completed", "Again"),
    ),
  );
  await app.zp.chatSend({ ...chat, text: "Go" });
  const rows = onDisk(chat).messages.filter((row) => row.kind === "agent");
  assert.deepEqual(
    rows.map(({ name, text, failed, stranded, tools }) => [name, text, failed, stranded, tools]),
    [
      [`Scout ${MASK}`, `First ${MASK}`, "failed", undefined, 1],
      ["Lost", "", undefined, true, 0],
    ],
  );
  assert.doesNotMatch(JSON.stringify([onDisk(chat), app.events]), /sk-live/);
});
