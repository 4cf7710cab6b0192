import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import test from "node:test";
import {
  agyPrintTimeout,
  buildCoderCommand,
  buildReviewerArgv,
  type CoderOptions,
  leanClaudeSettings,
  type ReviewerOptions,
} from "./agent-command-lines.ts";
import { createAgentModels } from "./agent-models.ts";

const models = createAgentModels();
models.useList("kimi", [{ model: "k3", alias: "kimi-code/k3" }]);
const computer = { os: "darwin", home: "/home", env: {} } as const;

test("a terminal's agent starts with its model, and with full permissions only when they are given", () => {
  const cases: [choiceId: string, options: Partial<CoderOptions>, line: string][] = [
    [
      "claude:m[1m]",
      { agentName: " Jo's ", fullPermissions: true },
      "claude --model 'm[1m]' --name 'Jo'\\''s' --dangerously-skip-permissions",
    ],
    ["claude:m", { agentName: " ", memoryText: "notes" }, "claude --model 'm'"],
    [
      "claude:m",
      { os: "win32", agentName: "Ada's “5\"” tést" },
      `claude --model 'm' --name 'Ada''s “5\\"” tést'`,
    ],
    ["claude:m", { agentName: "a\x15rm -rf ~\r" }, "claude --model 'm' --name 'a rm -rf ~'"],
    ["codex:m", { agentName: "Jo", memoryText: " \n" }, "codex -m 'm'"],
    ["kimi:k3", {}, "kimi -m 'kimi-code/k3' --yolo"],
    ["kimi:k3", { fullPermissions: true }, "kimi -m 'kimi-code/k3' --auto"],
    ["agy:flash-medium", { effort: "max" }, "agy --model 'flash-high'"],
    ["opencode:a/b", {}, "opencode"],
    ["cursor:auto", { fullPermissions: true }, "cursor-agent --model 'auto' --force"],
    ["nothing", {}, ""],
  ];
  for (const [choiceId, options, line] of cases)
    assert.equal(buildCoderCommand(models, choiceId, { ...computer, ...options }), line);
});

test("Codex's memory is cut, then escaped into one typed line", () => {
  const wordFor = (memoryText: string) =>
    execFileSync("/bin/sh", [
      "-c",
      `codex() { for word; do :; done; printf %s "$word"; }; ${buildCoderCommand(models, "codex:m", { ...computer, memoryText })}`,
    ]).toString();
  assert.equal(wordFor('a\r\n\t"it\'s"\\\x03'), String.raw`developer_instructions="a\n\t\"it's\"\\\u0003"`);
  assert.equal(wordFor('"'.repeat(30_000)), `developer_instructions="${'\\"'.repeat(24_000)}"`);
});

test("a reviewer runs in its CLI's read-only form, and knows how its prompt arrives", () => {
  const read = "Read /p and carry out the review it describes. Reply with the review only.";
  const grok = "--output-format plain -m m --always-approve --sandbox read-only";
  const cases: [choiceId: string, options: Partial<ReviewerOptions>, line: string, readsFile: boolean][] = [
    ["claude:m", { effort: "high" }, "claude -p --model m", false],
    ["codex:m", {}, "codex exec -m m -", false],
    ["opencode:a/b", {}, "opencode run --format default --model a/b --agent plan", false],
    [
      "grok:m",
      { lean: true },
      `grok --prompt-file /dev/stdin ${grok} --reasoning-effort low --no-subagents --no-plan`,
      false,
    ],
    ["grok:m", { os: "win32", effort: "max" }, `grok --prompt-file /p ${grok}`, false],
    [
      "muse:m",
      { effort: "max" },
      "muse exec --prompt-file /p --model m --approval-mode never --disable-write --disable-shell --no-session-log --reasoning-effort max",
      true,
    ],
    ["kimi:k3", {}, `kimi -p ${read} --output-format text -m kimi-code/k3 --plan`, true],
    [
      "agy:m",
      { effort: "max", timeoutMs: 600_000 },
      `agy -p=${read} --model m-high --print-timeout 585s`,
      true,
    ],
    ["cursor:m", {}, `cursor-agent --print --output-format text --model m --mode plan --trust ${read}`, true],
  ];
  for (const [choiceId, options, line, readsFile] of cases) {
    const run = buildReviewerArgv(models, choiceId, { ...computer, promptFile: "/p", ...options });
    assert.deepEqual(
      [[run?.command, ...(run?.args ?? [])].join(" "), run?.promptFile === "/p"],
      [line, readsFile],
    );
    assert.equal(run?.env?.GROK_MEMORY, choiceId.startsWith("grok") ? "0" : undefined);
    assert.equal(buildReviewerArgv(models, choiceId, computer) === null, readsFile);
  }
});

test("a lean Claude run has no tools, and none of the project's settings", () => {
  const run = buildReviewerArgv(models, "claude:m", { os: "linux", home: "/home", env: {}, lean: true });
  assert.match(run?.args.join(" ") ?? "", /--tools {2}--setting-sources user/);
});

test("a lean pass leaves out the personal notes of the login and of the home, each once", () => {
  const excluded = (CLAUDE_CONFIG_DIR: string) =>
    leanClaudeSettings({ CLAUDE_CONFIG_DIR }, "/home").claudeMdExcludes;
  assert.deepEqual(excluded(" /login "), ["/login/CLAUDE.md", "/home/.claude/CLAUDE.md"]);
  assert.deepEqual(excluded("/home/.claude/"), ["/home/.claude/CLAUDE.md"]);
});

test("agy's own limit has a floor, and no limit gives it none", () => {
  assert.deepEqual([20_000, 30_001, 0, -1, Number.NaN, undefined].map(agyPrintTimeout), [
    "10s",
    "16s",
    "",
    "",
    "",
    "",
  ]);
});
