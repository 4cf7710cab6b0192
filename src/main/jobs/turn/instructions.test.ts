import assert from "node:assert/strict";
import { test } from "node:test";
import { threadInstructions } from "./instructions.ts";

test("an agent is told only of commands that it can run", () => {
  const commandsTold = (cli: "claude" | "opencode", readOnly: boolean) =>
    new Set(
      threadInstructions({ cli, readOnly, root: "/jobs", hasCommand: () => true }).match(/tamsel-\w+/g),
    );
  assert.ok(commandsTold("opencode", false).has("tamsel-job"));
  const planner = commandsTold("claude", true);
  assert.deepEqual(
    ["tamsel-meetings", "tamsel-plan", "tamsel-job"].map((name) => planner.has(name)),
    [true, false, false],
  );
  assert.deepEqual([...commandsTold("opencode", true)], []);
});
