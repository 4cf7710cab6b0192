import assert from "node:assert/strict";
import { test } from "node:test";
import type { AgentOptions } from "../agent-options.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";
import { ACP_CHOICES } from "./acp.fixture.ts";

async function envOf(options: AgentOptions, opencodeConfig = {}) {
  const { cli } = await puppetEngine({ opencodeConfig }).begin({
    choiceId: ACP_CHOICES.opencode,
    ...options,
  });
  return cli.launch.env;
}

test("at Ask all that the user allows is asked about and all that they deny stays denied, also in a one-shot run", async () => {
  const theirs = {
    permission: { "*": "allow", bash: { "git *": "deny", "*": "deny" }, "web*": "deny", read: "deny" },
    agent: { build: { permission: { bash: { "git *": "allow" } } } },
  };
  for (const way of [CHAT, {}]) {
    const env = { OPENCODE_CONFIG_CONTENT: '{"share":"disabled"}' };
    const given = await envOf({ ...way, env, fullPermissions: false, approval: "ask" }, theirs);
    const config = JSON.parse(given.OPENCODE_CONFIG_CONTENT ?? "");
    assert.equal(config.share, "disabled");
    // As text, because the order decides which rule wins.
    assert.equal(
      JSON.stringify(config.agent.build.permission),
      '{"edit*":{"*":"ask"},"bash*":{"*":"deny","git *":"ask"},"webfetch*":{"*":"deny"},"websearch*":{"*":"deny"},"task*":"deny"}',
    );
  }
});

test("at Ask the tools of an MCP server are asked about, unless the user's last rule for them denies", async () => {
  const cases: [theirs: object, ours: object][] = [
    [{ "*": "allow", "other_*": "deny" }, { "a_b_**": "ask" }],
    [
      { "*": "deny", a_b_read: "allow" },
      { "a_b_**": "deny", "a_b_read*": "ask" },
    ],
    [
      { a_b_read: "allow", "a_*": "deny" },
      { "a_b_read*": "ask", "a_b_**": "deny" },
    ],
    [{ "*_delete": "deny" }, { "a_b_**": "ask", "a_b*_delete*": "deny" }],
  ];
  for (const [permission, ours] of cases) {
    const given = await envOf(
      { ...CHAT, fullPermissions: false, approval: "ask" },
      { mcp: { "a.b": {} }, permission },
    );
    const rules = Object.entries(JSON.parse(given.OPENCODE_CONFIG_CONTENT ?? "").agent.build.permission);
    assert.deepEqual(
      rules.filter(([name]) => name.startsWith("a_b")),
      Object.entries(ours),
    );
  }
});

test("at full access a subagent has nothing to ask, and what the user denies stays denied", async () => {
  const permission = { bash: { "*": "ask", "rm *": "deny" }, external_directory: { "/vault/*": "deny" } };
  const given = await envOf(CHAT, { permission });
  assert.deepEqual(JSON.parse(given.OPENCODE_CONFIG_CONTENT ?? "").permission, {
    bash: { "*": "allow", "rm *": "deny" },
    external_directory: { "/vault/*": "deny" },
    "external_directory*": { "*": "allow", "/vault/*": "deny" },
    "doom_loop*": { "*": "allow" },
    "read*": { "*": "allow" },
  });
});

test("every process has a password of its own, which the user's variables can't take away", async () => {
  const passwords = await Promise.all(
    [1, 2].map(
      async () => (await envOf({ ...CHAT, env: { OPENCODE_SERVER_PASSWORD: "" } })).OPENCODE_SERVER_PASSWORD,
    ),
  );
  assert.ok(passwords.every(Boolean) && passwords[0] !== passwords[1]);
});
