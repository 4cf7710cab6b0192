import assert from "node:assert/strict";
import test from "node:test";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { STATUS_QUESTIONS } from "./status-answers.ts";

test("each CLI's answer is read in its own terms, and one without a verdict is not taken as signed out", () => {
  const cases: [
    cli: AgentCli,
    stdout: string,
    code: number,
    loggedIn: boolean | null,
    account?: string,
    method?: string,
  ][] = [
    [
      "claude",
      '{hello}\n{\n  "loggedIn": true,\n  "authMethod": "api_key"\n}\n',
      0,
      true,
      "api_key",
      "api_key",
    ],
    ["claude", '{"loggedIn": false, "authMethod": "none"}', 1, false],
    ["claude", '\x1b]0;a title\x07{"loggedIn": true}', 0, true],
    ["claude", "Segmentation fault", 1, null],
    ["codex", "Not logged in", 0, false],
    ["codex", "Logged in using ChatGPT.", 0, true, "", "ChatGPT"],
    ["codex", "API key configured - sk-proj-***abcde", 0, true, "", "API key"],
    ["codex", "what?", 0, null],
    ["codex", "what?", 1, false],
    ["agy", "flash\tFlash", 0, true, "", "Google"],
    ["agy", "flash\tFlash\nSign in to see more", 0, false],
    ["grok", "You are logged in with x.example.\ngrok-4.7", 0, true, "", "x.example"],
    ["grok", "You are not authenticated", 0, false],
    ["opencode", "\x1b[1mOpenCode Go\x1b[0m   jo   stored", 0, true, "jo", "OpenCode"],
    ["opencode", "│\n●  Some Maker \x1b[90moauth\n", 0, true, "Some Maker", "OAuth"],
    ["opencode", "●  Some Maker api\n│\n●  zai \x1b[90mapi\n", 0, true, "Some Maker, zai", "API key"],
    ["opencode", "●  Some Maker oauth", 1, null],
    ["opencode", "Not logged in", 1, false],
    ["opencode", "0 credentials", 0, false],
    ["cursor", '{"isAuthenticated":true,"userInfo":{"email":"a@b"}}', 0, true, "a@b", "Cursor account"],
    ["cursor", "{}", 0, null],
  ];
  for (const [cli, stdout, code, loggedIn, account = "", method = ""] of cases) {
    const question = STATUS_QUESTIONS[cli];
    assert.ok("args" in question);
    const { plan, ...state } = question.read({ ok: code === 0, code, stdout, stderr: "" });
    assert.deepEqual(state, { loggedIn, account, method }, `${cli}: ${stdout}`);
    assert.equal(plan, method === "api_key" ? "api" : undefined);
  }
});
