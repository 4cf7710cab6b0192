import assert from "node:assert/strict";
import { test } from "node:test";
import { isSignOutLine, refusingMaker, signedOutCli } from "./agent-signed-out.ts";

test("a saved error is read for the CLI it says is signed out", () => {
  for (const [text, cli] of [
    ["Codex is not signed in. Sign in under Settings, Agents.", "codex"],
    ["This agent is signed out. Sign in under Settings, Agents.", "grok"],
    ["Not logged in · Please run /login", "claude"],
    ["Authentication required", "grok"],
    ["unexpected status 401 Unauthorized: Incorrect API key provided: made-up.", "codex"],
    ["Incorrect API key provided.", "grok"],
    ["Not logged in to that tier: upgrade your plan", null],
    ["The server answered 401", null],
    [`The user is not logged in, ${"and so on ".repeat(20)}`, null],
  ] as const)
    assert.equal(signedOutCli({ kind: "error", text }, "grok"), cli, text);
});

test("an answer about the key of the user's own program is no sign-out", () => {
  assert.equal(isSignOutLine("Your script fails with: Incorrect API key provided."), false);
  assert.equal(isSignOutLine("Not logged in · Please run /login"), true);
});

test("a refused key is told of the one maker that refused it, where a CLI has a key for each", () => {
  const refused = "Incorrect API key provided.";
  assert.equal(refusingMaker(refused, "opencode:harbor/hb-1"), "harbor");
  assert.equal(refusingMaker("No credentials found", "opencode:harbor/hb-1"), undefined);
  assert.equal(refusingMaker(refused, "codex:gpt-5.5"), undefined);
});
