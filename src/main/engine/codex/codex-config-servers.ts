/** Which MCP servers a Codex run gets and loses, as overrides that hold for this run only. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { codexHome } from "../../base/cli-logs/session-logs.ts";
import type { Run } from "../setup/turn-argv.ts";
import { browserServerFor, type McpServer, mcpServersFor } from "../setup/turn-mcp-servers.ts";

type Login = Pick<Run, "env" | "home">;

/** What the browser runtime that comes with Codex brings. */
const CODEX_BROWSER_SERVERS = ["cua_repl", "node_repl", "computer-use"];
const CODEX_BROWSER_PLUGINS = [
  "unified-computer-use@openai-bundled",
  "browser@openai-bundled",
  "chrome@openai-bundled",
];
const CODEX_BROWSER_SERVER_MARKS = /cua_node|BROWSER_USE_|SkyComputerUse/;

const SERVER_HEADER = /^\s*\[\s*mcp_servers\s*\.\s*(?:"([^"]+)"|([\w-]+))\s*(?:\.[^\]]*)?\]\s*(?:#.*)?$/;
const TOOL_TIMEOUT_SECONDS = 150;

/** One of the app's own passes reads a prompt and answers. It must start fast, and the user's hooks don't hear of it. */
export function codexLeanWords(run: Run): string[] {
  if (!run.lean) return [];
  const servers = codexConfiguredServers(run).flatMap(switchedOff);
  const features = ["plugins", "apps", "hooks"].map((name) => `features.${name}=false`);
  return overrides([...features, "notify=[]", ...servers]);
}

export function codexServerWords(run: Run): string[] {
  const browser = browserServerFor(run);
  const bridges = mcpServersFor(run);
  // A command laid over a server of the user's that has a URL would break that entry.
  const usersOwn = bridges.length > 0 ? codexConfiguredServers(run) : [];
  return overrides([
    ...(browser ? [...defined(browser), ...unasked(browser, run), ...otherBrowsersOff(run)] : []),
    ...bridges.filter(({ name }) => !usersOwn.includes(name)).flatMap(defined),
  ]);
}

/** The servers in the configuration of the run's login, which is read anew for every turn. */
function codexConfiguredServers(login: Login): string[] {
  return [...serverBlocks(login).keys()];
}

/** Those of them that are a browser runtime, and switched on. */
function codexBrowserServers(login: Login): string[] {
  return [...serverBlocks(login)]
    .filter(([, body]) => CODEX_BROWSER_SERVER_MARKS.test(body) && !/^\s*enabled\s*=\s*false\s*$/m.test(body))
    .map(([name]) => name);
}

/** JSON's escapes are those of a TOML basic string. */
export function tomlString(value: string): string {
  return JSON.stringify(value);
}

/** With two browsers an agent spends most of its time on the wrong one. `exec` runs a plugin's server even when the plugin is off. */
function otherBrowsersOff(login: Login): string[] {
  const configured = codexConfiguredServers(login);
  const servers = new Set([...CODEX_BROWSER_SERVERS, ...codexBrowserServers(login)]);
  return [
    ...CODEX_BROWSER_PLUGINS.map((plugin) => `plugins.${plugin}.enabled=false`),
    // A server without a command or an address keeps Codex from starting, even one that is off. So does one with both.
    ...[...servers].flatMap((name) => [
      ...(configured.includes(name) ? [] : [`mcp_servers.${name}.command="/usr/bin/true"`]),
      ...switchedOff(name),
    ]),
  ];
}

/**
 * Without this Codex asks before each use of the browser, which has the user's sign-ins: rightly so where the user wants
 * to be asked. Anywhere else nobody would answer, and a read-only turn would refuse them all.
 */
function unasked({ name }: McpServer, { asking }: Run): string[] {
  return asking ? [] : [`mcp_servers.${name}.default_tools_approval_mode="approve"`];
}

/** Codex hands a server few of its own variables, so those it needs are spelled out or named. */
function defined({ name, command, args, env, inherits }: McpServer): string[] {
  const variables = Object.entries(env).map(([variable, value]) => `${variable}=${tomlString(value)}`);
  return [
    `command=${tomlString(command)}`,
    `args=[${args.map(tomlString).join(",")}]`,
    `env={${variables.join(",")}}`,
    `env_vars=[${inherits.map(tomlString).join(",")}]`,
    `tool_timeout_sec=${TOOL_TIMEOUT_SECONDS}`,
  ].map((setting) => `mcp_servers.${name}.${setting}`);
}

/** Codex cuts a key at its dots and takes quotes for part of a name, so a name with a dot can't be written. */
function switchedOff(name: string): string[] {
  return /[.=]/.test(name) ? [] : [`mcp_servers.${name}.enabled=false`];
}

function overrides(settings: string[]): string[] {
  return settings.flatMap((setting) => ["-c", setting]);
}

/** Each server's text, with that of its sub-tables. */
function serverBlocks(login: Login): Map<string, string> {
  const blocks = new Map<string, string>();
  let name: string | undefined;
  for (const line of readConfig(login).split(/\r?\n/)) {
    const isHeader = line.trimStart().startsWith("[");
    if (isHeader) {
      const [, quoted, bare] = line.match(SERVER_HEADER) ?? [];
      name = quoted ?? bare;
    }
    if (name) blocks.set(name, (blocks.get(name) ?? "") + (isHeader ? "" : `${line}\n`));
  }
  return blocks;
}

function readConfig(login: Login): string {
  try {
    return readFileSync(join(codexHome(login.env, login.home), "config.toml"), "utf8");
  } catch {
    return "";
  }
}
