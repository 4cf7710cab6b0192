import assert from "node:assert/strict";
import { test } from "node:test";
import { parse } from "smol-toml";
import { AGENT_CLIS } from "../../../common/rules/clis/agent-clis.ts";
import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import { createAgentModels } from "../../clis/catalog/index.ts";
import { ASK_RATHER_THAN_ASSUME } from "../../clis/modes/index.ts";
import { CLI_ENGINES } from "../cli-engines.ts";
import { MAY_BE_REPLACED } from "./standing-prompt.ts";
import { type ArgvOptions, buildTurnArgv } from "./turn-argv.ts";

const models = createAgentModels();
const FULL = { trustsProject: true, fullPermissions: true };
const USUAL = { ...FULL, effort: "high", sessionId: " S ", extraDirs: ["D", ""], prompt: "P" };
const BROWSER = {
  TAMSEL_BROWSER_SOCK: "/b.sock",
  TAMSEL_BROWSER_CHAT: "c1",
  TAMSEL_BROWSER_MCP: "/browser.js",
};
const BRIDGES = {
  TAMSEL_MCP_SOCK: "/m.sock",
  TAMSEL_MCP_BRIDGE: "/bridge.js",
  TAMSEL_MCP_CHAT: "c1",
  TAMSEL_MCP_SERVERS: " notes ,Tamsel_browser,two words,docs",
};

function wordsFor(choiceId: string, options: ArgvOptions): string[] {
  const choice = models.findChoice(choiceId)!;
  return buildTurnArgv(CLI_ENGINES[choice.cli].argv, { choice, models, home: "/nobody" }, options).args;
}

/** The settings that a Codex run lays over the user's. */
function codexSettings(options: ArgvOptions): Fields {
  const words = wordsFor("codex:M", options);
  const settings = words.flatMap((word, at) => (words[at - 1] === "-c" ? [parse(word)] : []));
  return JSON.parse(JSON.stringify(Object.assign({}, ...settings)));
}

const lineFor = (choiceId: string, options: ArgvOptions) =>
  wordsFor(choiceId, options).join(" ").replace(ASK_RATHER_THAN_ASSUME, "STANDING");

test("the whole line of each CLI", () => {
  const cases: [string, ArgvOptions, string][] = [
    [
      "claude:M",
      { ...USUAL, kept: true, fallbackModel: "F" },
      `-p --output-format stream-json --verbose --include-partial-messages --model M --disallowedTools ScheduleWakeup,CronCreate,AskUserQuestion,EnterPlanMode,ExitPlanMode --effort high --fallback-model F --append-system-prompt STANDING\n\n${MAY_BE_REPLACED} --forward-subagent-text --strict-mcp-config --input-format stream-json --replay-user-messages --resume S --permission-prompt-tool stdio --dangerously-skip-permissions --add-dir D`,
    ],
    [
      "codex:M",
      USUAL,
      'exec --json -m M --skip-git-repo-check -c model_reasoning_effort="high" -c service_tier="default" --dangerously-bypass-approvals-and-sandbox --add-dir D resume S -',
    ],
    [
      "codex:M",
      { sessionId: "S", cwd: "/p" },
      'exec --json -m M --skip-git-repo-check -c service_tier="default" -c projects={"/p"={"trust_level"="untrusted"},"/"={"trust_level"="untrusted"}} -c permissions={"tamsel"={"extends"=":read-only"}} -c default_permissions="tamsel" -c features.shell_snapshot=false -c allow_login_shell=false -c approval_policy="never" resume S -',
    ],
    [
      "codex:M",
      { ...USUAL, kept: true },
      'app-server -c approval_policy="never" -c sandbox_mode="danger-full-access"',
    ],
    [
      "codex:M",
      { kept: true, approval: "ask", cwd: "/", extraDirs: ["A"] },
      'app-server -c approval_policy="on-request" -c projects={"/"={"trust_level"="untrusted"}} -c permissions={"tamsel"={"extends"=":read-only"}} -c default_permissions=":read-only" -c features.shell_snapshot=false -c allow_login_shell=false -c web_search="disabled" -c apps={"_default"={"default_tools_approval_mode"="prompt"}}',
    ],
    [
      "agy:gemini-3.8-flash-medium",
      { ...USUAL, timeoutMs: 0, kept: true },
      "-p= --input-format stream-json --output-format stream-json --model gemini-3.8-flash-high --print-timeout 168h --effort high --conversation S --dangerously-skip-permissions --add-dir D",
    ],
    [
      "agy:M-medium",
      { prompt: "P" },
      "-p=P --output-format stream-json --model M-medium --print-timeout 1785s",
    ],
    [
      "grok:M",
      USUAL,
      "--prompt-file /dev/stdin --output-format streaming-json -m M --reasoning-effort high --rules STANDING -r S --always-approve",
    ],
    [
      "grok:M",
      { lean: true, promptFile: "F" },
      "--prompt-file F --output-format streaming-json -m M --reasoning-effort low --always-approve --sandbox workspace --no-subagents --no-plan",
    ],
    [
      "muse:M",
      { ...USUAL, promptFile: "F" },
      "exec --json --model M --reasoning-effort high --session-id S --approval-mode never --disable-sandbox --prompt-file F",
    ],
    ["kimi:M", USUAL, "-p P --output-format stream-json -m M -S S --auto --add-dir D"],
    ["opencode:a/M", USUAL, "run --format json --model a/M --dir /nobody --session S --auto"],
    [
      "opencode:a/M",
      { lean: true },
      "run --format json --model a/M --dir /nobody --title Tamsel --agent build",
    ],
    // A one-shot run can't ask, and must not take that for a yes.
    ["kimi:M", { prompt: "P", approval: "ask" }, "-p P --output-format stream-json -m M --plan"],
    [
      "grok:M",
      { approval: "ask" },
      "--prompt-file /dev/stdin --output-format streaming-json -m M --sandbox workspace",
    ],
    ["cursor:M", { extraDirs: ["D"], approval: "auto" }, "--trust --add-dir D --auto-review acp"],
  ];
  for (const [choiceId, options, line] of cases) assert.equal(lineFor(choiceId, options), line);
});

test("a read-only run gets its CLI's read-only switch, and neither the bypass nor approvals", () => {
  const readOnly = /--(permission-mode|mode|agent) plan|--plan|read-only|--disable-write/;
  const bypass = /danger|--force|--auto\b|--disable-sandbox|on-request/;
  for (const cli of AGENT_CLIS) {
    for (const why of [{ mode: "planner" }, { readOnly: true, kept: true }]) {
      const words = wordsFor(`${cli}:M`, { ...FULL, approval: "ask", ...why });
      const flags = words.filter((word) => !word.includes("\n")).join(" ");
      // Kept processes with a command line like this are told through their protocol.
      if (!/\bacp$|--no-leader stdio$/.test(flags)) assert.match(flags, readOnly, cli);
      assert.doesNotMatch(flags, bypass, cli);
      assert.ok(!words.join().includes(ASK_RATHER_THAN_ASSUME));
    }
  }
});

test("Claude's words that depend on the run", () => {
  const modePaths = { stateDir: "STATE", mapPath: "map", proofDir: "proof" };
  const cases: [ArgvOptions, has: string, lacks: string][] = [
    [{ kept: true, approval: "ask" }, "--permission-prompt-tool stdio --permission-mode default", "danger"],
    [{ kept: true, approval: "auto" }, "--permission-prompt-tool stdio --permission-mode auto", "danger"],
    [{ approval: "ask", effort: "unheard-of" }, "ExitPlanMode --forward", "--permission-prompt-tool"],
    [{ approval: "ask" }, "--tools Read,", ",Bash,"],
    [{ mode: "planner", kept: true }, "--permission-mode plan", "--tools"],
    [{ kept: false, approval: "auto" }, "--permission-mode default", "auto"],
    [{ readOnly: true, noTools: true }, "--permission-mode default --tools  --", "plan"],
    [{ mode: "planner", modePaths, cwd: "HERE" }, "--add-dir STATE --add-dir HERE", "danger"],
    [{ extraDirs: ["D", "--dangerously-skip-permissions"] }, "--add-dir D", "danger"],
    [{ mode: "planner", modePaths, extraDirs: ["STATE"] }, "--add-dir STATE", "STATE --add-dir"],
    [
      { lean: true, noTools: true, fallbackModel: "F" },
      "--tools  --setting-sources user",
      "--fallback-model",
    ],
    [{ lean: true, env: { ...BROWSER, ...BRIDGES } }, "--strict-mcp-config", " --mcp-config"],
    [{ env: { ...BROWSER, TAMSEL_BROWSER_MCP: "" } }, "--strict-mcp-config", " --mcp-config"],
  ];
  for (const [options, has, lacks] of cases) {
    const line = lineFor("claude:M", options);
    assert.ok(line.includes(has) && !line.includes(lacks), JSON.stringify(options));
  }
});

test("a quick pass on Fast names all its settings in one word, since Claude heeds only the last", () => {
  const [fast] = models.listChoices().filter(({ cli, fast }) => cli === "claude" && fast);
  const words = wordsFor(fast!.id, { lean: true, fast: true });
  const settings = words.flatMap((word, at) => (word === "--settings" ? [JSON.parse(words[at + 1]!)] : []));
  assert.partialDeepStrictEqual(settings, [{ fastMode: true, disableClaudeAiConnectors: true }]);
  assert.equal(settings.length, 1);
});

test("Claude gets the browser and the chat's bridges, and no bridge takes the name of the app's own", () => {
  const words = wordsFor("claude:M", { env: { ...BROWSER, ...BRIDGES } });
  const { mcpServers } = JSON.parse(words[words.indexOf("--mcp-config") + 1]!);
  assert.deepEqual(Object.keys(mcpServers), ["tamsel_browser", "notes", "docs"]);
  assert.equal(mcpServers.tamsel_browser.alwaysLoad, true);
  assert.deepEqual(mcpServers.notes, {
    type: "stdio",
    command: process.execPath,
    args: ["/bridge.js", "notes"],
    env: { TAMSEL_MCP_SOCK: "/m.sock", TAMSEL_MCP_PROJECT: "", TAMSEL_MCP_CHAT: "c1" },
  });
});

test("Codex keeps the user's servers, except other browsers beside the app's, and all of them in a pass", () => {
  const config = parse(`
    [mcp_servers.docs]
    url = "https://example.com"
    [mcp_servers."my.browser"]
    [mcp_servers.off]
    command = "cua_node"
    enabled = false
    [profiles.other]
    note = "cua_node"
    [mcp_servers."my.browser".env]
    BROWSER_USE_X = "1"`);
  const env = { ...BROWSER, ...BRIDGES, TAMSEL_MCP_SERVERS: "notes,docs" };
  const serversIn = (options: ArgvOptions) =>
    fieldsOf(codexSettings({ config, env, ...options }).mcp_servers);
  const off = { enabled: false };

  const chat = serversIn({ ...FULL });
  assert.deepEqual(Object.keys(chat).sort(), [
    "computer-use",
    "cua_repl",
    "my.browser",
    "node_repl",
    "notes",
    "tamsel_browser",
  ]);
  assert.deepEqual([chat["my.browser"], chat.cua_repl], [off, { command: "/usr/bin/true", ...off }]);
  assert.partialDeepStrictEqual(chat, {
    tamsel_browser: { default_tools_approval_mode: "approve" },
    notes: {
      args: ["/bridge.js", "notes"],
      env: { TAMSEL_MCP_SOCK: "/m.sock", TAMSEL_MCP_PROJECT: "", TAMSEL_MCP_CHAT: "c1" },
      env_vars: ["TAMSEL_MCP_KEY"],
    },
  });
  assert.deepEqual(serversIn({ lean: true }), { docs: off, "my.browser": off, off });
});

test("at Ask no tool of an account that is turned on runs unasked in Codex, whatever its server says of it", () => {
  const { mcp_servers } = codexSettings({ env: BRIDGES, approval: "ask", kept: true });
  assert.partialDeepStrictEqual(mcp_servers, { notes: { default_tools_approval_mode: "prompt" } });
});

test("below full access no tool of the user's servers, plugins and apps runs unasked in Codex", () => {
  const config = parse(`
    [mcp_servers.notes]
    command = "notes"
    default_tools_approval_mode = "approve"
    [mcp_servers.notes.tools.delete]
    approval_mode = "approve"
    [plugins."mail@store".mcp_servers.mail]
    default_tools_approval_mode = "approve"
    [apps.calendar]
    approvals_reviewer = "auto_review"`);
  const asks = { default_tools_approval_mode: "prompt" };
  for (const limit of [{ mode: "planner" }, { approval: "ask", kept: true }] as const)
    assert.partialDeepStrictEqual(codexSettings({ config, ...limit }), {
      mcp_servers: { notes: { ...asks, tools: { delete: { approval_mode: "prompt" } } } },
      plugins: { "mail@store": { mcp_servers: { mail: asks } } },
      apps: { calendar: { approvals_reviewer: "user" }, _default: asks },
    });
});
