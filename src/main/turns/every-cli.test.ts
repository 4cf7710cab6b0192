/** What a chat does alike, whichever of the agents answers it. */
import assert from "node:assert/strict";
import { describe, type TestContext, test } from "node:test";
import { until } from "../../../test/until.ts";
import { supports } from "../../common/rules/approvals/agent-approvals.ts";
import { AGENT_CLIS, type AgentCli, CLI_FACTS } from "../../common/rules/clis/agent-clis.ts";
import { given } from "./agents.fixture.ts";
import { CHOICES, standInChat } from "./stand-in-chat.fixture.ts";

/** By CLI, the variable that makes each turn a one-shot run. Kimi's tells of neither tools nor tokens. */
const ONE_SHOT = [
  ["codex", "TAMSEL_CODEX_EXEC"],
  ["agy", "TAMSEL_AGY_ONESHOT"],
  ["grok", "TAMSEL_GROK_ONESHOT"],
  ["muse", "TAMSEL_MUSE_ONESHOT"],
  ["opencode", "TAMSEL_OPENCODE_ONESHOT"],
] as const;

const CASES: Record<string, (t: TestContext, cli: AgentCli) => Promise<void>> = {
  async "words stream, a command and edits get their rows, and the Planner then changes nothing"(t, cli) {
    const pc = await standInChat(t, cli, {
      turns: [
        [
          { say: "I will look." },
          { until: "seen" },
          { run: "npm test" },
          { write: "notes.txt", content: "one\n" },
          { edit: "notes.txt", old: "one", new: "two" },
          { say: "All done." },
        ],
        [{ write: "plan.txt", content: "x" }, { say: "A plan." }],
      ],
    });
    const turn = pc.send("Work");
    await until(() => pc.streamed() === "I will look.");
    pc.stage.release("seen");
    given(await turn);
    assert.deepEqual(pc.rows(), [
      "user: Work",
      "text: I will look.",
      "tool: npm test",
      "tool: notes.txt",
      "tool: notes.txt",
      "text: All done.",
      "meta",
    ]);
    assert.equal(pc.file("notes.txt"), "two\n");
    await until(async () => {
      const [row] = await pc.app().list();
      return row!.contextTokens > 0 && row!.contextWindow >= 100_000;
    }, "the context's size in the list");

    await pc.send("Plan", { mode: "planner" });
    assert.deepEqual([pc.runsWith("Plan").length, pc.file("plan.txt")], [1, null]);
  },

  async "what is allowed on a card is done, and what is denied is not"(t, cli) {
    if (!supports(cli, "ask")) return t.skip("It can't ask.");
    const write = (name: string) => ({ write: name, content: name, ask: true });
    const pc = await standInChat(t, cli, { turns: [[write("a"), write("b")]] }, { approvalLevel: "ask" });
    const turn = pc.send("Write both");
    assert.match((await pc.decide("allow")).detail, /\ba$/);
    await pc.decide("deny");
    await turn;
    const states = pc.saved().messages.flatMap((row) => (row.kind === "approval" ? row.approval.state : []));
    assert.deepEqual([states, pc.file("a"), pc.file("b"), pc.errors()], [["allow", "deny"], "a", null, []]);
  },

  async "Stop and a crash keep the words that were shown, and the chat goes on in its session"(t, cli) {
    const pc = await standInChat(t, cli, {
      turns: [
        [{ say: "First." }],
        [{ say: ["Once upon", " a time"], paceMs: 600_000 }],
        [{ run: "npm test" }, { say: "Nearly." }, { exit: 3, stderr: "Out of memory" }],
        [{ say: "Still here." }],
      ],
    });
    given(await pc.send("Begin"));
    const { sessionId } = pc.saved();
    const turn = pc.send("Tell a story");
    await until(() => pc.streamed().endsWith("Once upon"));
    await pc.stop();
    assert.deepEqual(await turn, { ok: false, stopped: true, error: "" });
    assert.equal((await pc.send("Crash")).ok, false);
    given(await pc.send("Go on"));

    const crash = `error: ${CLI_FACTS[cli].label} stopped unexpectedly. Send a message to carry on.\n\nOut of memory`;
    assert.deepEqual(pc.rows().slice(3), [
      "user: Tell a story",
      "text: Once upon",
      "meta",
      "user: Crash",
      "tool: npm test",
      "text: Nearly.",
      crash,
      "meta",
      "user: Go on",
      "text: Still here.",
      "meta",
    ]);
    assert.equal(pc.saved().sessionId, sessionId);
    assert.equal(isToldOfSteps(pc, "Go on"), false, "the command had ended");
  },

  async "a message that was stopped while the program started is read with the next one"(t, cli) {
    const pc = await standInChat(t, cli, {});
    const turn = pc.send("Build a login page");
    await until(() => pc.app().log.some((line) => line.startsWith("[agent-turn] start")));
    await pc.stop();
    assert.equal((await turn).stopped, true);
    given(await pc.send("Make it green instead"));
    const [run] = pc.runsWith("Make it green instead");
    assert.ok(
      run?.input.some((line) => line.includes("Build a login page")),
      run?.input.join("\n"),
    );
  },

  async "a message that met a lost login is read with the next one"(t, cli) {
    const pc = await standInChat(t, cli, { signedOut: true });
    assert.equal((await pc.send("Build a login page")).ok, false);
    await pc.restart();
    pc.stage.play({ [CLI_FACTS[cli].command]: {} });
    given(await pc.send("Try again"));
    const [run] = pc.runsWith("Try again");
    assert.ok(run?.input.some((line) => line.includes("Build a login page")));
  },

  async "a second message finds the process, a restart resumes the session, and equal turns cost the same"(
    t,
    cli,
  ) {
    const pc = await standInChat(t, cli, { replies: { Again: [{ say: "The same." }] } });
    for (const text of ["Again 1", "Again 2"]) given(await pc.send(text));
    assert.equal(pc.runsWith("Again").length, 1);
    const { sessionId } = pc.saved();
    await pc.restart();
    given(await pc.send("Again 3"));

    const [resumed] = pc.runsWith("Again 3");
    assert.ok(
      sessionId && [...resumed!.arguments, ...resumed!.input].some((word) => word.includes(sessionId)),
    );
    const charged = pc.usages().map((usage) => [usage?.output, usage?.costUsd?.toFixed(6)]);
    assert.deepEqual(charged, Array(3).fill(charged[0]));
    // Kimi reports no figures.
    assert.equal(Boolean(pc.usages()[0]?.output), cli !== "kimi");
  },

  async "a busy model, a refused key, a usage limit and a lost login each end in their one row"(t, cli) {
    const refusals = ["overloaded", "bad-key", "usage-limit"] as const;
    const pc = await standInChat(t, cli, { turns: refusals.map((refuse) => [{ refuse }]) });
    const shown = () => pc.errors().filter((row) => !row.resolved);
    for (const text of refusals) assert.equal((await pc.send(text)).ok, false);
    assert.deepEqual(
      shown().map((row) => row.signedOut ?? row.limit?.transient),
      [true, cli, false],
    );

    await pc.restart();
    pc.stage.play({ [CLI_FACTS[cli].command]: { signedOut: true } });
    assert.equal((await pc.send("Work")).ok, false);
    assert.deepEqual(
      shown().map((row) => row.signedOut),
      [undefined, cli, undefined, cli],
    );
  },

  async "it takes a chat over from the next agent and hands it back, and each is told what the other said"(
    t,
    cli,
  ) {
    const other = AGENT_CLIS[(AGENT_CLIS.indexOf(cli) + 1) % AGENT_CLIS.length]!;
    const [own, others] = [CLI_FACTS[cli].command, CLI_FACTS[other].command];
    const pc = await standInChat(t, cli, {});
    pc.stage.play({
      [own]: { turns: [[{ say: "It is blue." }]] },
      [others]: { turns: [[{ say: "It is round." }]] },
    });
    given(await pc.send("Which colour?"));
    given(await pc.send("Which shape?", { coderChoiceId: CHOICES[other] }));
    given(await pc.send("And its size?", { coderChoiceId: CHOICES[cli] }));

    const told = (words: string, program: string) =>
      pc.runsWith(words, program)[0]?.input.findLast((line) => line.includes(words)) ?? "";
    assert.match(told("Which shape?", others), /It is blue\./);
    assert.match(told("And its size?", own), /It is round\./);
    assert.doesNotMatch(told("And its size?", own), /It is blue/);
    given(await pc.send("And its weight?"));
    assert.doesNotMatch(told("And its weight?", own), /It is round/);
  },
};

/** Whether a message comes with the steps of the turn before that nobody saw end. */
function isToldOfSteps(pc: Awaited<ReturnType<typeof standInChat>>, message: string): boolean {
  const runs = pc.runsWith(message);
  assert.ok(runs.length > 0);
  return runs.some(({ input }) => input.some((line) => line.includes("nobody saw them end")));
}

async function oneShotTurns(t: TestContext, cli: AgentCli, variable: string): Promise<void> {
  const work = [{ run: "npm test" }, { write: "made", content: "x" }, { say: "Done." }];
  const pc = await standInChat(t, cli, { replies: { Work: work } }, { env: { [variable]: "1" } });
  given(await pc.send("Work"));
  const { sessionId } = pc.saved();
  given(await pc.send("Work"));
  assert.equal(isToldOfSteps(pc, "Work"), false);
  assert.deepEqual(pc.rows().slice(5), ["user: Work", "tool: npm test", "tool: made", "text: Done.", "meta"]);
  assert.ok(pc.runsWith("Work")[1]?.arguments.includes(sessionId));
  assert.deepEqual(
    pc.usages().map((usage) => usage?.input),
    [2100, 2100],
  );
}

describe("every agent", { concurrency: 4 }, () => {
  for (const cli of AGENT_CLIS)
    for (const [name, run] of Object.entries(CASES)) test(`${cli}: ${name}`, (t) => run(t, cli));
  for (const [cli, variable] of ONE_SHOT)
    test(`${cli}: with a process for each turn it still works, resumes, and charges each turn its own`, (t) =>
      oneShotTurns(t, cli, variable));
});
