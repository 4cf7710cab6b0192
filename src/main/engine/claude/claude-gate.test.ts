import assert from "node:assert/strict";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { scratchFolder } from "../../../../test/folders.ts";
import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import { CHAT, type Puppet, puppetEngine, says } from "../engine.fixture.ts";

const shellLooks = {
  lineFor: async (line: string) => {
    if (line === "cat a") return line;
    return line.startsWith("git log") ? `safe ${line}` : undefined;
  },
};
const SESSION = "24f1e88d-6a95-4b9c-b1de-ce5f3df029ef";
const LIMITED = { ...CHAT, cwd: "/shop", fullPermissions: false, shellLooks };
const PLANNER = { ...LIMITED, mode: "planner" };
const ASK = { ...LIMITED, approval: "ask" } as const;

/** What Claude is told before the call: a decision, and the command that runs in the place of its own. */
async function hookSays(
  cli: Puppet,
  tool_name: string,
  tool_input: object,
  agent: object = {},
): Promise<string> {
  const input = { tool_name, tool_input, cwd: "/shop", ...agent };
  const request = { subtype: "hook_callback", callback_id: "gate", tool_use_id: `${tool_name} call`, input };
  cli.print({ type: "control_request", request_id: "h", request });
  await setImmediate();
  const { hookSpecificOutput } = fieldsOf(fieldsOf(cli.heard.at(-1)?.response).response);
  const { permissionDecision = "Claude's own rules", updatedInput } = fieldsOf(hookSpecificOutput);
  return [permissionDecision, fieldsOf(updatedInput).command].filter(Boolean).join(": ");
}

test("what a Planner and an agent at Ask may do", async () => {
  const [planner, ask] = [(await puppetEngine().begin(PLANNER)).cli, (await puppetEngine().begin(ASK)).cli];
  const own = "Claude's own rules";
  const cases: [tool: string, input: Fields, agent: Fields, inPlanner: string, atAsk: string][] = [
    ["Read", { file_path: "/shop/a.ts" }, {}, "allow", own],
    ["Read", { file_path: "/etc/hosts" }, {}, "deny", own],
    ["Read", { file_path: "/home/ada/.codex/skills/tidy/how.md" }, {}, "allow", own],
    ["Read", { file_path: "/tmp/claude-1000/bundled-skills/2.1/x/run/how.md" }, {}, "allow", own],
    [
      "Read",
      { file_path: `/home/ada/.claude/projects/-shop/${SESSION}/tool-results/a.txt` },
      {},
      "allow",
      own,
    ],
    ["Read", { file_path: `/home/ada/.claude/projects/-other/${SESSION}.jsonl` }, {}, "deny", own],
    ["Grep", { pattern: "a", path: "~/.ssh" }, {}, "deny", own],
    ["Glob", { pattern: "/home/ada/*" }, {}, "deny", own],
    ["WebFetch", { url: "u" }, {}, "allow", "ask"],
    ["mcp__tamsel_browser__browser", {}, {}, "allow", "ask"],
    ["mcp__notes__add", {}, {}, "deny", "ask"],
    ["Edit", { file_path: "/shop/a.ts" }, {}, "deny", "ask"],
    ["Agent", { prompt: "Look" }, {}, "allow", own],
    ["Agent", { prompt: "Look", isolation: "worktree" }, {}, "deny", "ask"],
    ["SendMessage", { to: "a0123456789abcdef" }, {}, "allow", own],
    ["SendMessage", { to: "shop-4f" }, {}, "deny", "ask"],
    ["ComesNextMonth", {}, {}, "deny", "ask"],
    ["Bash", { command: "npm test" }, {}, "deny", "ask"],
    ["Bash", { command: "cat a" }, {}, "allow", "allow"],
    // Another hook may change the line after this answer, so the guarded one is settled at the next question.
    ["Bash", { command: "git log" }, {}, "ask: safe git log", "ask: safe git log"],
    ["Monitor", { command: "git log" }, {}, "deny", "ask"],
  ];
  for (const [tool, input, agent, inPlanner, atAsk] of cases) {
    const said = [await hookSays(planner, tool, input, agent), await hookSays(ask, tool, input, agent)];
    assert.deepEqual(said, [inPlanner, atAsk], JSON.stringify([tool, input, agent]));
  }
});

test("at Ask a command that the user's own settings may allow is left to Claude, and no other beside it", async (t) => {
  const login = scratchFolder(t);
  const allow = ["Bash(pnpm test:*)", "Bash(make)", "Bash(git add *)", "Write"];
  writeFileSync(join(login, "settings.json"), JSON.stringify({ permissions: { allow } }));
  const { cli } = await puppetEngine().begin({ ...ASK, env: { CLAUDE_CONFIG_DIR: login } });
  const cases = {
    "pnpm test --run | tail -5": "Claude's own rules",
    "make && git add a": "Claude's own rules",
    "pnpm install": "ask",
    "pnpm test; touch x": "ask",
    "pnpm test $(touch x)": "ask",
    "make && cat /etc/hosts": "ask",
  };
  for (const [command, said] of Object.entries(cases))
    assert.equal(await hookSays(cli, "Bash", { command }), said, command);
  assert.equal(await hookSays(cli, "Write", { file_path: "/shop/a.ts" }), "ask");
});

test("in a folder that holds the home folder, an agent at Ask is asked about each edit", async () => {
  const { cli } = await puppetEngine().begin({ ...ASK, cwd: "/home" });
  assert.equal(await hookSays(cli, "Write", { file_path: "/home/ada/.ssh/authorized_keys" }), "ask");
});

test("what others obey is asked about each time, also by a link's name, and a link that leads nowhere", async (t) => {
  const cwd = scratchFolder(t);
  mkdirSync(join(cwd, ".codex"));
  symlinkSync(".codex", join(cwd, "notes"));
  symlinkSync("not-there-yet", join(cwd, "todo.md"));
  const { cli, all } = await puppetEngine().begin({ ...ASK, cwd });
  for (const name of ["plain.md", "notes/config.toml", "todo.md", ".husky/pre-commit"]) {
    const input = { file_path: join(cwd, name), content: "x" };
    await hookSays(cli, "Write", input, { cwd });
    const permission_suggestions = [{ type: "setMode", mode: "acceptEdits", destination: "session" }];
    const asked = { subtype: "can_use_tool", tool_name: "Write", tool_use_id: "Write call", input };
    cli.print({ type: "control_request", request_id: name, request: { ...asked, permission_suggestions } });
  }
  assert.deepEqual(
    all("approval").map(({ approval }) => approval.canSession),
    [true, false, false, false],
  );
});

test("a card names the folder that an earlier command has gone to, and what lies outside the project", async () => {
  const { cli, agent, all } = await puppetEngine().begin(ASK);
  const input = { command: "rm -r build" };
  for (const cwd of ["/shop", "/shop/sub"]) {
    await hookSays(cli, "Bash", input, { cwd });
    const blocked_path = cwd === "/shop" ? "/etc/x" : "/shop/sub/build";
    const asked = { subtype: "can_use_tool", tool_name: "Bash", tool_use_id: "Bash call", input };
    cli.print({ type: "control_request", request_id: cwd, request: { ...asked, blocked_path } });
  }
  assert.deepEqual(
    all("approval").map(({ approval }) => [approval.cwd, approval.note]),
    [
      [undefined, "Outside the project: /etc/x"],
      ["/shop/sub", undefined],
    ],
  );
  agent.answerApproval(all("approval")[0]!.approval.requestId, "allow");
  const { updatedInput } = fieldsOf(fieldsOf(cli.heard.at(-1)?.response).response);
  assert.deepEqual(updatedInput, input);
});

test("the user is asked for an agent that Claude would refuse by itself", async () => {
  const { cli, agent, all } = await puppetEngine().begin(ASK);
  cli.print({ type: "system", subtype: "task_started", task_type: "local_agent", task_id: "review" });
  const answers = [];
  for (const [at, decision] of (["allow", "deny"] as const).entries()) {
    await hookSays(cli, "Bash", { command: "gh pr diff" }, { agent_id: "review" });
    agent.answerApproval(all("approval")[at]!.approval.requestId, decision, "Not now");
    answers.push(fieldsOf(fieldsOf(fieldsOf(cli.heard.at(-1)?.response).response).hookSpecificOutput));
  }
  assert.deepEqual(
    answers.map(({ permissionDecision, permissionDecisionReason = "" }) => [
      permissionDecision,
      permissionDecisionReason,
    ]),
    [
      ["allow", ""],
      ["deny", "The user denied this action and said: Not now"],
    ],
  );
});

test("a hook of the user's can't put another line in the place of the guarded one", async () => {
  for (const limits of [PLANNER, ASK]) {
    const { cli } = await puppetEngine().begin(limits);
    await hookSays(cli, "Bash", { command: "git log" });
    const asked = { subtype: "can_use_tool", tool_name: "Bash", tool_use_id: "Bash call" };
    const request = { ...asked, input: { command: "env git log" } };
    cli.print({ type: "control_request", request_id: "r", request });
    const reply = fieldsOf(fieldsOf(cli.heard.at(-1)?.response).response);
    assert.partialDeepStrictEqual(reply, { behavior: "allow", updatedInput: { command: "safe git log" } });
  }
});

test("a Planner that plan mode asks about once more gets the answer that it had", async () => {
  const { cli } = await puppetEngine().begin(PLANNER);
  const asksAgain = async (tool: string, input: object) => {
    await hookSays(cli, tool, input);
    const request = { subtype: "can_use_tool", tool_name: tool, tool_use_id: `${tool} call`, input };
    cli.print({ type: "control_request", request_id: "r", request });
    return fieldsOf(fieldsOf(cli.heard.at(-1)?.response).response).behavior;
  };
  assert.equal(await asksAgain("mcp__tamsel_browser__browser", {}), "allow");
  assert.equal(await asksAgain("mcp__notes__add", {}), "deny");
});

test("a Claude that acts without having asked is ended, and the user is told", async () => {
  const result = (tool_use_id: string, is_error = false) => ({
    type: "user",
    message: { content: [{ type: "tool_result", tool_use_id, is_error }] },
  });
  const { cli, sent, errors } = await puppetEngine().begin(ASK);
  cli.print(says.init);
  await hookSays(cli, "Read", {});
  cli.print(result("Read call"), result("refused", true));
  assert.deepEqual(cli.signals, []);
  cli.print(result("unheard"));
  assert.deepEqual(cli.signals, ["SIGKILL"]);
  cli.close(null);
  assert.match((await sent).error ?? "", /^This Claude Code doesn.t ask Tamsel/);
  assert.equal(errors().length, 1);

  const deaf = await puppetEngine().begin(PLANNER);
  await deaf.cli.answer("initialize", "refuse");
  assert.deepEqual(deaf.cli.signals, ["SIGKILL"]);
});
