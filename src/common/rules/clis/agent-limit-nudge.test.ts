import assert from "node:assert/strict";
import { test } from "node:test";
import type { LimitFacts } from "../../contract/records/chat-message.ts";
import { type AgentCli, cliOf } from "./agent-clis.ts";
import { cardText, pickAlternatives } from "./agent-limit-nudge.ts";

const LIMIT: LimitFacts = { cli: "codex", resetText: "", transient: false, spent: ["muse"] };

test("the agents that are offered, in the menu's order, and the sentence about them", () => {
  const ids = [
    "cursor:a",
    "kimi:a",
    "kimi:b",
    "muse:a",
    "grok:a",
    "agy:a",
    "codex:a",
    "claude:a",
    "claude:b",
    "opencode:opencode/free",
    "opencode:ollama/qwen",
  ];
  const choices = ids.map((id) => ({ id, cli: cliOf(id) as AgentCli, label: id }));
  const logins: Partial<Record<AgentCli, { active: boolean; loggedIn: boolean | null }[]>> = {
    agy: [
      { active: false, loggedIn: true },
      { active: true, loggedIn: false },
    ],
    grok: [{ active: false, loggedIn: false }],
    kimi: [{ active: true, loggedIn: null }],
    opencode: [{ active: true, loggedIn: false }],
  };
  const offered = pickAlternatives(LIMIT, {
    canServe: (cli) => cli !== "cursor",
    choices,
    loginsOf: (cli) => logins[cli] ?? [],
    preferred: ["opencode:opencode/free", "codex:a", "kimi:gone", "kimi:b", "kimi:a"],
  });
  assert.deepEqual(
    offered.map(({ id }) => id),
    ["claude:a", "kimi:b", "opencode:ollama/qwen"],
  );
  assert.equal(
    cardText(LIMIT, offered).body,
    "Codex is out of usage for now. Claude Code, Kimi Code or OpenCode can pick up this chat. The one you pick gets the whole conversation.",
  );
});

test("agents that ran out are not those to sign in to", () => {
  assert.match(cardText(LIMIT, []).body, /sign in to Agy or Claude Code, or add/);
  assert.match(cardText(LIMIT, [], (cli) => cli !== "agy").body, /sign in to Claude Code, or add/);
  const bodyAfter = (spent: AgentCli[]) => cardText({ ...LIMIT, spent }, []).body;
  assert.match(bodyAfter(["claude"]), /sign in to Agy, or add/);
  assert.match(bodyAfter(["claude", "agy"]), /To keep going now, add another login in Settings/);
});
