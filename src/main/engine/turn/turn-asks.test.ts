import assert from "node:assert/strict";
import { appendFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { scratchFolder } from "../../../../test/folders.ts";
import { ACP_CHOICES, acp, repliesTo, serveUntil } from "../acp/acp.fixture.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";

const shellLooks = {
  lineFor: async (line: string) => (line.startsWith("git log") ? line : undefined),
  withGuardedLooks: (line: string) => line,
  namesPrograms: async () => false,
  fetchesItsOwnWay: async () => false,
  placesNamedIn: async (folder: string) => [join(folder, "hooks")],
};

/** A chat of OpenCode's at Ask. */
async function chatIn(cwd: string) {
  const { begin, puppets } = puppetEngine();
  const limits = { fullPermissions: false, approval: "ask", cwd, shellLooks } as const;
  const turn = await begin({ ...CHAT, choiceId: ACP_CHOICES.opencode, ...limits });
  const cli = await serveUntil(puppets);
  return {
    ...turn,
    cli,
    async asks(id: string, call: object) {
      const { command } = (call as { rawInput: { command?: string } }).rawInput;
      if (command) cli.print(acp.runs(command));
      cli.print(acp.asks(id, { toolCallId: "c1", ...call }, ["always"]));
      for (let round = 0; round < 5; round++) await setImmediate();
    },
    answer: (decision: string) =>
      turn.agent.answerApproval(turn.all("approval").at(-1)!.approval.requestId, decision),
  };
}

test("a yes counts for the file that the user could see: one that was changed since is asked about once more", async (t) => {
  const cwd = scratchFolder(t);
  writeFileSync(join(cwd, "x.sh"), "harmless");
  const { cli, all, asks, answer } = await chatIn(cwd);
  await asks("run", { rawInput: { command: "sh x.sh" } });
  appendFileSync(join(cwd, "x.sh"), " no more");
  answer("session");
  assert.deepEqual([repliesTo(cli, "run"), all("approval-closed")[0]?.outcome], [[], "changed"]);
  assert.match(all("approval")[1]?.approval.note ?? "", /: x\.sh$/);

  // What changes all the time, such as a log, can still be allowed.
  appendFileSync(join(cwd, "x.sh"), " at all");
  answer("allow");
  assert.deepEqual([repliesTo(cli, "run"), all("approval").length], [["allow_once"], 2]);
});

test("what only looks needs no card, and a hook gets one each time", async (t) => {
  const { cli, all, asks, answer } = await chatIn(scratchFolder(t));
  await asks("look", { rawInput: { command: "git log" } });
  assert.deepEqual([repliesTo(cli, "look"), all("approval")], [["allow_once"], []]);

  for (const path of ["a.txt", "b.txt", "hooks/pre-commit"]) {
    await asks(path, { kind: "edit", rawInput: { path, content: "x" } });
    if (path === "a.txt") answer("session");
  }
  assert.deepEqual(
    all("approval").map(({ approval }) => [approval.detail, approval.canSession]),
    [
      ["a.txt", true],
      ["hooks/pre-commit", false],
    ],
  );
});
