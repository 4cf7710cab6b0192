import assert from "node:assert/strict";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import type { Os } from "../../../platform/desktop.ts";
import { ACP_CHOICES, acp, repliesTo, serveUntil } from "../acp/acp.fixture.ts";
import type { AgentOptions } from "../agent-options.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";

const shellLooks = {
  lineFor: async (line: string) => (line.startsWith("git log") ? line : undefined),
};

/** A chat of OpenCode's at Ask. */
async function chatIn(cwd: string, os: Os = "linux", more: AgentOptions = {}) {
  const { begin, puppets } = puppetEngine({ os });
  const limits = { fullPermissions: false, approval: "ask", cwd, shellLooks, ...more } as const;
  const turn = await begin({ ...CHAT, choiceId: ACP_CHOICES.opencode, ...limits });
  const cli = await serveUntil(puppets);
  return {
    ...turn,
    cli,
    async asks(id: string, call: object) {
      const { command } = (call as { rawInput: { command?: string } }).rawInput;
      const cards = turn.all("approval").length;
      if (command) cli.print(acp.runs(command));
      cli.print(acp.asks(id, { toolCallId: "c1", ...call }, ["always"]));
      await until(() => repliesTo(cli, id).length > 0 || turn.all("approval").length > cards);
    },
    answer: (decision: string, at = -1) =>
      turn.agent.answerApproval(turn.all("approval").at(at)!.approval.requestId, decision),
  };
}

test("a yes for the chat also answers the open cards that it covers", async (t) => {
  const { cli, all, asks, answer } = await chatIn(scratchFolder(t));
  for (const command of ["git add a", "git add b", "git commit -m x"])
    await asks(command, { rawInput: { command } });
  answer("session", 0);
  const replies = ["git add b", "git commit -m x"].map((command) => repliesTo(cli, command));
  assert.deepEqual([replies, all("approval-closed").length], [[["allow_once"], []], 2]);
});

test("a line for the browser says what it presses, and where it would go on behind a refusal, a yes is for those buttons", async (t) => {
  let [url, button] = ["https://shop.test/cart", "Send"];
  const yeses: string[] = [];
  const openPage = () => {
    const shown = url;
    return { url, outline: [`- button "${button}" [ref=e5]`], allow: () => void yeses.push(shown) };
  };
  const { cli, all, asks, answer } = await chatIn(scratchFolder(t), "linux", { openPage });
  const click = async (id: string) => {
    await asks(id, { rawInput: { command: "tamsel-browser click e5; tamsel-browser press Enter" } });
    if (id === "first") answer("session");
    cli.print(acp.update({ sessionUpdate: "tool_call_update", toolCallId: "c1", status: "completed" }));
  };
  await click("first");
  await click("again");
  url = "https://bank.test/";
  await click("elsewhere");
  button = "Pay";
  await click("another button");
  const steps = '[{"url":"news.test","action":"goto"},{"action":"click","ref":"e5"}]';
  await asks("run", { rawInput: { command: `tamsel-browser run <<'EOF'\n{"steps":${steps}}\nEOF` } });
  const onPage = (site: string, name: string) => [
    `The browser shows ${site}, e5 is button "${name}"`,
    `this command on ${site}`,
  ];
  assert.deepEqual(
    all("approval").map(({ approval }) => [approval.note, approval.sessionRule]),
    [
      onPage("shop.test", "Send"),
      onPage("bank.test", "Send"),
      onPage("bank.test", "Pay"),
      [undefined, "looking at pages of news.test, clicking and typing on news.test"],
    ],
  );
  assert.deepEqual(
    yeses,
    ["https://shop.test/cart", "https://shop.test/cart"],
    "The browser hears of each yes.",
  );
});

test("where another shell reads the line, also a look gets its card", async (t) => {
  const { all, asks } = await chatIn(scratchFolder(t), "win32");
  await asks("look", { rawInput: { command: "git log" } });
  assert.equal(all("approval").length, 1);
});

test("what only looks needs no card, and what starts others gets one each time", async (t) => {
  const { cli, all, asks, answer } = await chatIn(scratchFolder(t));
  await asks("look", { rawInput: { command: "git log" } });
  assert.deepEqual([repliesTo(cli, "look"), all("approval")], [["allow_once"], []]);

  for (const path of ["a.txt", "b.txt", ".husky/pre-commit"]) {
    await asks(path, { kind: "edit", rawInput: { path, content: "x" } });
    if (path === "a.txt") answer("session");
  }
  assert.deepEqual(
    all("approval").map(({ approval }) => [approval.detail, approval.canSession]),
    [
      ["a.txt", true],
      [".husky/pre-commit", false],
    ],
  );
});
