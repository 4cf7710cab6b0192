/** Which MCP servers a Codex run gets and loses, and which of them it has to ask for: overrides that hold for this run only. */
import { type Fields, fieldsOf, jsonOf } from "../../../common/rules/loose-json.ts";
import type { Run } from "../setup/turn-argv.ts";
import { browserServerFor, type McpServer, mcpServersFor } from "../setup/turn-mcp-servers.ts";
import { overrideOf } from "./codex-config.ts";

/** What the browser runtime that comes with Codex brings. */
const CODEX_BROWSER_SERVERS = ["cua_repl", "node_repl", "computer-use"];
const CODEX_BROWSER_PLUGINS = [
  "unified-computer-use@openai-bundled",
  "browser@openai-bundled",
  "chrome@openai-bundled",
];
const CODEX_BROWSER_SERVER_MARKS = /cua_node|BROWSER_USE_|SkyComputerUse/;
const TOOL_TIMEOUT_SECONDS = 150;

const OFF = { enabled: false };
const ASKS = { default_tools_approval_mode: "prompt" };

/** One of the app's own passes reads a prompt and answers. It must start fast, and the user's hooks don't hear of it. */
export function codexLeanWords({ lean }: Run): string[] {
  if (!lean) return [];
  const features = ["plugins", "apps", "hooks"].map((name) => `features.${name}=false`);
  return [...features, "notify=[]"].flatMap((setting) => ["-c", setting]);
}

export function codexServerWords(run: Run): string[] {
  const { config = {}, lean, planning, asking } = run;
  const browser = browserServerFor(run);
  const theirs = fieldsOf(config.mcp_servers);
  // Leaves out a bridge that has the name of a server of the user's. If that one has a URL, a command laid
  // over it would break the entry.
  const bridges = mcpServersFor(run).filter(({ name }) => !(name in theirs));
  const isLimited = planning || asking === "ask";
  return [
    ...overrideOf("mcp_servers", {
      ...(isLimited && forEach(theirs, (server) => ({ ...toolsThatAsk(server), ...ASKS }))),
      ...(lean && forEach(theirs, () => OFF)),
      ...(browser && otherBrowsersOff(theirs)),
      // By itself Codex runs whatever the server calls harmless, such as a new entry in the user's account.
      ...Object.fromEntries(
        bridges.map((bridge) => [bridge.name, { ...defined(bridge), ...(asking === "ask" && ASKS) }]),
      ),
      ...(browser && { [browser.name]: { ...defined(browser), ...unasked(run) } }),
    }),
    ...overrideOf("plugins", {
      ...(isLimited && toolsThatAsk(config.plugins)),
      ...(browser && Object.fromEntries(CODEX_BROWSER_PLUGINS.map((plugin) => [plugin, OFF]))),
    }),
    ...(isLimited && !lean ? overrideOf("apps", { ...toolsThatAsk(config.apps), _default: ASKS }) : []),
  ];
}

/**
 * The same settings, changed so that every tool asks. The user may let some run unasked, though nobody has
 * declared that they only read.
 */
function toolsThatAsk(settings: unknown): Fields {
  const asking = Object.entries(fieldsOf(settings)).flatMap(([name, value]): [string, unknown][] => {
    if (/^(default_tools_)?approval_mode$/.test(name)) return [[name, "prompt"]];
    if (name === "approvals_reviewer") return [[name, "user"]];
    const inner = toolsThatAsk(value);
    return Object.keys(inner).length > 0 ? [[name, inner]] : [];
  });
  return Object.fromEntries(asking);
}

/** With two browsers an agent spends most of its time on the wrong one. `exec` runs a plugin's server even when the plugin is off. */
function otherBrowsersOff(theirs: Fields): Fields {
  const configured = Object.keys(theirs).filter((name) => {
    const server = fieldsOf(theirs[name]);
    return server.enabled !== false && CODEX_BROWSER_SERVER_MARKS.test(jsonOf(server));
  });
  // A server without a command or an address keeps Codex from starting, even one that is off. So does one with both.
  const missing = CODEX_BROWSER_SERVERS.filter((name) => !(name in theirs));
  return {
    ...Object.fromEntries(missing.map((name) => [name, { command: "/usr/bin/true", ...OFF }])),
    ...Object.fromEntries(
      [...configured, ...CODEX_BROWSER_SERVERS].filter((name) => name in theirs).map((name) => [name, OFF]),
    ),
  };
}

/**
 * Without this Codex asks before each use of the browser, which has the user's sign-ins: rightly so where the user wants
 * to be asked. Anywhere else nobody would answer, and a read-only turn would refuse them all.
 */
function unasked({ asking }: Run): Fields {
  return asking ? {} : { default_tools_approval_mode: "approve" };
}

/** Codex hands a server few of its own variables, so those it needs are spelled out or named. */
function defined({ command, args, env, inherits }: McpServer): Fields {
  return { command, args, env, env_vars: inherits, tool_timeout_sec: TOOL_TIMEOUT_SECONDS };
}

function forEach(entries: Fields, make: (entry: unknown) => Fields): Fields {
  return Object.fromEntries(Object.entries(entries).map(([name, entry]) => [name, make(entry)]));
}
