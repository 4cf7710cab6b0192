/** Which MCP servers a Codex run gets and loses, as overrides that hold for this run only. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Run } from "../setup/turn-argv.ts";
import { browserServerFor, isBareName, type McpServer, mcpServersFor } from "../setup/turn-mcp-servers.ts";

type Login = Pick<Run, "env" | "home">;

/** What the browser runtime that comes with Codex brings. */
export const CODEX_BROWSER_SERVERS = ["cua_repl", "node_repl", "computer-use"];
export const CODEX_BROWSER_PLUGINS = [
  "unified-computer-use@openai-bundled",
  "browser@openai-bundled",
  "chrome@openai-bundled",
];
export const CODEX_BROWSER_SERVER_MARKS = /cua_node|BROWSER_USE_|SkyComputerUse/;

const SERVER_HEADER = /^\s*\[\s*mcp_servers\s*\.\s*(?:"([^"]+)"|([\w-]+))\s*(?:\.[^\]]*)?\]\s*(?:#.*)?$/;
const TOOL_TIMEOUT_SECONDS = 150;

/** One of the app's own passes reads a prompt and answers, and must start fast. */
export function codexLeanWords(run: Run): string[] {
  if (!run.lean) return [];
  const servers = codexConfiguredServers(run).flatMap((name) => switchedOff(tomlString(name)));
  return overrides(["features.plugins=false", "features.apps=false", ...servers]);
}

export function codexServerWords(run: Run): string[] {
  const browser = browserServerFor(run);
  const bridges = mcpServersFor(run);
  // A command laid over a server of the user's that has a URL would break that entry.
  const usersOwn = bridges.length > 0 ? codexConfiguredServers(run) : [];
  return overrides([
    ...(browser ? [...defined(browser), ...otherBrowsersOff(run)] : []),
    ...bridges.filter(({ name }) => !usersOwn.includes(name)).flatMap(defined),
  ]);
}

/** The servers in the configuration of the run's login, which is read anew for every turn. */
export function codexConfiguredServers(login: Login): string[] {
  return [...serverBlocks(login).keys()];
}

/** Those of them that are a browser runtime, and switched on. */
export function codexBrowserServers(login: Login): string[] {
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
  const servers = new Set([...CODEX_BROWSER_SERVERS, ...codexBrowserServers(login)]);
  return [
    ...CODEX_BROWSER_PLUGINS.map((plugin) => `plugins.${tomlString(plugin)}.enabled=false`),
    ...[...servers].flatMap((name) => switchedOff(isBareName(name) ? name : tomlString(name))),
  ];
}

/** Codex hands a server few of its own variables, so those it needs are spelled out. */
function defined({ name, command, args, env }: McpServer): string[] {
  const variables = Object.entries(env).map(([variable, value]) => `${variable}=${tomlString(value)}`);
  return [
    `command=${tomlString(command)}`,
    `args=[${args.map(tomlString).join(",")}]`,
    `env={${variables.join(",")}}`,
    `tool_timeout_sec=${TOOL_TIMEOUT_SECONDS}`,
  ].map((setting) => `mcp_servers.${name}.${setting}`);
}

/** A server without a command keeps Codex from starting, even one that is off. */
function switchedOff(key: string): string[] {
  return [`mcp_servers.${key}.command="/usr/bin/true"`, `mcp_servers.${key}.enabled=false`];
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

function readConfig({ env, home }: Login): string {
  try {
    return readFileSync(join(env.CODEX_HOME?.trim() || join(home, ".codex"), "config.toml"), "utf8");
  } catch {
    return "";
  }
}
