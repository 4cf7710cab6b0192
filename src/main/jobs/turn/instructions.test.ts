import assert from "node:assert/strict";
import { test } from "node:test";
import { threadInstructions } from "./instructions.ts";

test("an agent is told only of commands that it can run", () => {
  const commandsTold = (cli: "claude" | "opencode", onlyReads: boolean) => {
    const has = (command: string) => !onlyReads || command === "tamsel-meetings";
    return new Set(threadInstructions({ cli, onlyReads, root: "/jobs", has }).match(/tamsel-\w+/g));
  };
  assert.ok(commandsTold("opencode", false).has("tamsel-job"));
  assert.deepEqual([...commandsTold("claude", true)], ["tamsel-meetings"]);
  assert.deepEqual([...commandsTold("opencode", true)], []);
});
