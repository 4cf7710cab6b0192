import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { join, sep } from "node:path";
import { test } from "node:test";

const MAIN = join(import.meta.dirname, "..", "..");

/** Every file that starts an agent's program, and what that is told. */
const STARTERS: Record<string, string> = {
  "turns/turn-start.ts": "a message of the chat's",
  "turns/running/chat-passes.ts": "what the list of own runs says",
  "cloud-workspace/agent-cloud-turn.tool.ts": "a message, and never in the app",
  "memory/review/tamsel-memory-review.tool.ts": "a project's lessons, when its user runs this by hand",
  "engine/setup/turn-setup.ts": "what the engine is given by one of the above",
  "engine/claude/claude-context-report.ts": "/context, which Claude answers without its model",
  // The others ask about the program itself.
  "turns/launch/prewarm.ts": "nothing yet",
  "clis/catalog/claude/claude-check.ts": "Reply with exactly OK.",
  "clis/catalog/lists/live-lists.ts": "which models there are",
  "clis/install/shell-runner.ts": "its version",
  "clis/logins/agent-auth.ts": "who is signed in",
  "clis/logins/opencode-providers.ts": "which providers there are",
  "clis/logins/sign-in-run.ts": "to sign in",
  "clis/logins/sign-out.ts": "to sign out",
  "engine/setup/cli-help.ts": "its flags",
  "skills/claude-list.ts": "which skills there are",
  "usage/allowances/cli-runs.ts": "what is left of the plan",
};

test("whoever tells an agent something of the user's goes by a message or by the list of own runs", () => {
  const files = globSync("**/*.ts", { cwd: MAIN }).filter((file) => !/\.(?:test|fixture)\.ts$/.test(file));
  const starts = /\.(?:createAgent|launchFor|runShell)\(|\brunShell\(\s*\[/;
  const found = files.filter((file) => starts.test(readFileSync(join(MAIN, file), "utf8")));
  assert.deepEqual(found.map((file) => file.replaceAll(sep, "/")).sort(), Object.keys(STARTERS).sort());
});
