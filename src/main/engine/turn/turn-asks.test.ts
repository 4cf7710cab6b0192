import assert from "node:assert/strict";
import { appendFileSync, mkdirSync, rmdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { scratchFolder } from "../../../../test/folders.ts";
import type { Os } from "../../../platform/desktop.ts";
import { ACP_CHOICES, acp, repliesTo, serveUntil } from "../acp/acp.fixture.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";

const shellLooks = {
  lineFor: async (line: string) => (line.startsWith("git log") ? line : undefined),
  trustsLooks: async () => true,
  programsAround: async (line: string) => {
    if (line.startsWith("git -C")) throw new Error("Git took too long.");
    return line.includes("vendor") ? "theirs" : "";
  },
  guardedLine: (line: string) => line,
  namesPrograms: async () => false,
  fetchesItsOwnWay: async () => false,
  placesNamedIn: async (folder: string) => [join(folder, "hooks")],
};

/** A chat of OpenCode's at Ask. */
async function chatIn(cwd: string, os: Os = "linux") {
  const { begin, puppets } = puppetEngine({ os });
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
    answer: (decision: string, at = -1) =>
      turn.agent.answerApproval(turn.all("approval").at(at)!.approval.requestId, decision),
  };
}

test("a yes counts for the file that the user could see: one that was changed since is asked about once more", async (t) => {
  const cwd = scratchFolder(t);
  const script = join(cwd, "run it.sh");
  writeFileSync(script, "harmless");
  const { cli, all, asks, answer } = await chatIn(cwd);
  await asks("run", { rawInput: { command: "sh 'run it.sh'" } });
  appendFileSync(script, " no more");
  answer("session");
  assert.deepEqual([repliesTo(cli, "run"), all("approval-closed")[0]?.outcome], [[], "changed"]);
  assert.match(all("approval")[1]?.approval.note ?? "", /: run it\.sh$/);
  writeFileSync(script, "harmful");
  answer("allow");
  assert.deepEqual([repliesTo(cli, "run"), all("approval").length], [[], 3]);

  appendFileSync(script, " at all");
  answer("session");
  assert.deepEqual([repliesTo(cli, "run"), all("approval").length], [[], 4]);
  answer("allow");
  assert.deepEqual([repliesTo(cli, "run"), all("approval").length], [["allow_once"], 4]);
});

test("a yes is for the folder that the user was asked about, not for another one under its name", async (t) => {
  const [cwd, other] = [scratchFolder(t), scratchFolder(t)];
  const { cli, all, asks, answer } = await chatIn(cwd);
  const swapped = join(cwd, "sub");
  for (const [id, rawInput] of [
    ["run", { command: "cd sub && git add -A" }],
    ["edit", { path: "sub/new.txt", content: "x" }],
  ] as const) {
    mkdirSync(swapped);
    await asks(id, { ...(id === "edit" && { kind: "edit" }), rawInput });
    rmdirSync(swapped);
    symlinkSync(other, swapped);
    answer("allow");
    assert.deepEqual([repliesTo(cli, id), all("approval-closed").at(-1)?.outcome], [[], "changed"]);
    assert.match(all("approval").at(-1)?.approval.note ?? "", /look once more: sub/);
    rmSync(swapped);
  }
  assert.match(all("approval").at(-1)?.approval.note ?? "", new RegExp(`A link leads to ${other}`));
});

test("a command that names a growing log can still be allowed", async (t) => {
  const cwd = scratchFolder(t);
  const log = join(cwd, "app.log");
  writeFileSync(log, "Started\n");
  const { cli, all, asks, answer } = await chatIn(cwd);
  await asks("run", { rawInput: { command: "node count.mjs app.log" } });
  for (const decision of ["allow", "allow"]) {
    appendFileSync(log, "Went on\n");
    answer(decision);
  }
  assert.deepEqual([repliesTo(cli, "run"), all("approval").length], [["allow_once"], 2]);
});

test("a file that only a message names may change meanwhile", async (t) => {
  const cwd = scratchFolder(t);
  writeFileSync(join(cwd, "a.ts"), "");
  const { cli, asks, answer } = await chatIn(cwd);
  await asks("commit", { rawInput: { command: "git commit -m 'Change a.ts'" } });
  writeFileSync(join(cwd, "a.ts"), "more");
  answer("allow");
  assert.deepEqual(repliesTo(cli, "commit"), ["allow_once"]);
});

test("a yes for the chat also answers the open cards that it covers", async (t) => {
  const { cli, all, asks, answer } = await chatIn(scratchFolder(t));
  for (const command of ["git add a", "git add b", "git commit -m x"])
    await asks(command, { rawInput: { command } });
  answer("session", 0);
  const replies = ["git add b", "git commit -m x"].map((command) => repliesTo(cli, command));
  assert.deepEqual([replies, all("approval-closed").length], [[["allow_once"], []], 2]);
});

test("where another shell reads the line, also a look gets its card", async (t) => {
  const { all, asks } = await chatIn(scratchFolder(t), "win32");
  await asks("look", { rawInput: { command: "git log" } });
  assert.equal(all("approval").length, 1);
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

test("a yes for the chat to a git command is for what git started then", async (t) => {
  const { all, asks, answer } = await chatIn(scratchFolder(t));
  const commands = [
    "git add a",
    "git add b",
    "git add vendor",
    "git add vendor/b",
    "npm test",
    "git -C x add a",
  ];
  for (const command of commands) {
    await asks(command, { rawInput: { command } });
    if (all("approval").at(-1)?.approval.detail === command) answer("session");
  }
  assert.deepEqual(
    all("approval").map(({ approval }) => [approval.detail, approval.canSession, Boolean(approval.note)]),
    [
      ["git add a", true, false],
      ["git add vendor", true, true],
      ["npm test", true, false],
      ["git -C x add a", false, false],
    ],
  );
});
