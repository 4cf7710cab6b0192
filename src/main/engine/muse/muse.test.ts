import assert from "node:assert/strict";
import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { scratchFolder } from "../../../../test/folders.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import type { AgentOptions } from "../agent-options.ts";
import { CHAT, type Puppet, puppetEngine } from "../engine.fixture.ts";
import { agreeUntil, muse, reply, sentAs } from "../rpc.fixture.ts";

const MUSE = { ...CHAT, choiceId: "muse:m" };
const ASK = { fullPermissions: false, approval: "ask" } as const;

async function running(options: AgentOptions = {}, made = puppetEngine()) {
  const turn = await made.begin({ ...MUSE, ...options });
  await agreeUntil(turn.cli);
  await reply(turn.cli, "turn/start");
  return { ...made, ...turn };
}

const choices = (cli: Puppet) => sentAs(cli, "approval/decide").map(({ choiceId }) => choiceId);

test("a resumed session is told the chat's level and model before its turn, and a one-shot run at Ask only reads", async () => {
  const { cli } = await running({ ...ASK, sessionId: "s1", choiceId: "muse:muse-spark-1.3", effort: "low" });
  assert.deepEqual(
    [
      cli.launch.env.MUSE_DISABLE_APPROVAL_JUDGE,
      sentAs(cli, "session/setApprovalMode")[0]?.mode,
      sentAs(cli, "session/setModel")[0]?.model,
      sentAs(cli, "turn/start")[0]?.reasoningEffort,
    ],
    ["1", "promptUnmatched", { modelId: "muse-spark-1.3" }, "low"],
  );

  const { begin, puppets } = puppetEngine();
  const refused = await begin({ ...MUSE, ...ASK, sessionId: "s1" });
  await agreeUntil(refused.cli, "session/setApprovalMode");
  await reply(refused.cli, "session/setApprovalMode", "No");
  assert.match(puppets[1]?.launch.args.join(" ") ?? "", /^exec .* --disable-write --disable-shell /);
  puppets[1]?.close(1);
});

test("a request that no user sees is granted at full access only, in a turn and after it", async () => {
  const cases: [AgentOptions, string[]][] = [
    [{}, ["yes", "yes"]],
    [ASK, ["no", "no"]],
    [{ mode: "planner" }, ["no", "no"]],
  ];
  for (const [options, expected] of cases) {
    const { cli } = await running(options);
    cli.print(...muse.asks("during"), muse.completed(), ...muse.asks("after"));
    assert.deepEqual(choices(cli), expected);
  }
});

test("an approval has one card and one answer, however late its second telling comes", async () => {
  const { agent, cli, all } = await running(ASK);
  const [request, repeat] = muse.asks("a");
  cli.print(request!, repeat!);
  agent.answerApproval(all("approval")[0]!.approval.requestId, "allow");
  cli.print(repeat!);
  assert.deepEqual([all("approval").length, choices(cli)], [1, ["yes"]]);
});

test("a yes for the whole chat is kept by the app, and covers the command that its button names", async () => {
  const { agent, cli, all } = await running(ASK);
  const availableChoices = [
    { choiceId: "all", decision: "approvedForSession" },
    { choiceId: "yes", decision: "approved" },
    { choiceId: "no", decision: "denied" },
  ];
  const run = (id: string, command: string) =>
    cli.print(muse.asks(id, { rawArgs: { command }, availableChoices })[0]!);
  run("a", "ls");
  agent.answerApproval(all("approval")[0]!.approval.requestId, "session");
  run("b", "ls");
  run("c", "ls; rm -r .");
  assert.deepEqual(
    [all("approval").map(({ approval }) => approval.detail), choices(cli)],
    [
      ["ls", "ls; rm -r ."],
      ["yes", "yes"],
    ],
  );
});

test("a stopped turn keeps its words and its own tokens, and nothing of another session", async (t) => {
  const XDG_DATA_HOME = scratchFolder(t);
  const sessionId = "session-1";
  const log = join(XDG_DATA_HOME, "muse/sessions/2026/01/05", sessionId, "session.jsonl");
  const request = (input_tokens: number) =>
    `${JSON.stringify({ payload: { event: { kind: "model_completed", usage: { input_tokens, output_tokens: 1 } } } })}\n`;
  writeWhole(log, request(1000));
  const { agent, cli, outcome, all } = await puppetEngine().begin({
    ...MUSE,
    sessionId,
    env: { XDG_DATA_HOME },
  });
  await agreeUntil(cli, "session/resume");
  await reply(cli, "session/resume", {});
  await agreeUntil(cli);
  const says = (sessionId: string, text: string) =>
    muse.tells("item/completed", { sessionId, item: { itemId: text, kind: "agentMessage", text } });
  cli.print(
    says("reminder", "Not this"),
    muse.completed("completed", { sessionId: "reminder" }),
    says(sessionId, "Half"),
  );
  appendFileSync(log, request(20) + request(30));
  agent.stop();
  cli.print(muse.completed("cancelled", { sessionId }));
  assert.deepEqual(
    [
      (await outcome())?.outcome,
      all("text")[0]?.text,
      all("usage")[0]?.input,
      all("context")[0]?.tokens,
      cli.signals,
    ],
    ["stopped", "Half", 50, 31, []],
  );
});

test("a tool's row says what its report still holds", async () => {
  const { cli, all } = await puppetEngine().begin({ choiceId: "muse:m", cwd: "/p" });
  const payloads = [
    { edit_facts: { path: "/p/a.ts" } },
    { text: '{"kind": "bash", "command": "echo \\"a\\"", "output": "cut sho' },
    { text: "Read text file `/p/b.ts`." },
    { text: '{"output": "nothing else"}' },
  ];
  cli.print(...payloads.map((payload) => ({ payload_type: "tool.result", payload })));
  cli.close(1);
  assert.deepEqual(
    all("tool").map(({ detail }) => detail),
    ["a.ts", 'echo "a"', "b.ts", ""],
  );
});

test("a login's plan usage is its newest report, also after a restart", async (t) => {
  const museUsageFile = join(scratchFolder(t), "usage.json");
  const env = { XDG_CONFIG_HOME: "/second" };
  const { cli } = await running({ env }, puppetEngine({ museUsageFile }));
  const report = (observedAtMs: number, usedPercent: number) => ({
    method: "usage/changed",
    params: { observedAtMs, weekly: { usedPercent } },
  });
  cli.print(muse.completed(), report(2, 40), report(1, 30), { method: "usage/changed", params: {} });
  await setImmediate();
  const { museUsageOf } = puppetEngine({ museUsageFile }).engine;
  assert.deepEqual(
    [museUsageOf(env), museUsageOf({})],
    [{ window: null, weekly: { usedPercent: 40, resetsAtMs: 0 }, observedAtMs: 2 }, null],
  );
});
