import assert from "node:assert/strict";
import { test } from "node:test";
import { threadInstructions } from "./instructions.ts";

test("an agent is told only of commands that it can run", () => {
  const commandsTold = (cli: "claude" | "opencode", onlyReads: boolean) => {
    const names = onlyReads ? ["tamsel-meetings"] : ["tamsel-meetings", "tamsel-plan"];
    const commands = names.map((name) => ({ name, told: name, wrapperComment: [] }));
    return new Set(threadInstructions({ cli, onlyReads, root: "/jobs", commands }).match(/tamsel-\w+/g));
  };
  assert.ok(commandsTold("opencode", false).has("tamsel-job"));
  assert.deepEqual([...commandsTold("claude", true)], ["tamsel-meetings"]);
  assert.deepEqual([...commandsTold("opencode", true)], []);
});
