/**
 * The app's own MCP servers for a turn: the preview's browser, and a bridge for each account that the chat has turned
 * on. A turn's environment names them only while their sockets listen. The app's own passes get none.
 */
import type { Environment } from "../../base/system.ts";

export interface McpServer {
  name: string;
  command: string;
  args: string[];
  /** Stands on the CLI's command line, which other users of the computer can read. */
  env: Record<string, string>;
  /** Variables of the CLI's own that the server needs too: secrets go this way. */
  inherits: string[];
}

interface ServerOptions {
  lean?: boolean;
  env: Environment;
}

export function browserServerFor({ lean, env }: ServerOptions): McpServer | undefined {
  const { TAMSEL_BROWSER_MCP, TAMSEL_BROWSER_SOCK, TAMSEL_BROWSER_CHAT } = env;
  if (lean || !TAMSEL_BROWSER_MCP || !TAMSEL_BROWSER_SOCK || !TAMSEL_BROWSER_CHAT) return undefined;
  return {
    name: "tamsel_browser",
    command: process.execPath,
    args: [TAMSEL_BROWSER_MCP],
    env: { TAMSEL_BROWSER_SOCK, TAMSEL_BROWSER_CHAT },
    inherits: ["TAMSEL_BROWSER_KEY"],
  };
}

export function mcpServersFor({ lean, env }: ServerOptions): McpServer[] {
  const {
    TAMSEL_MCP_BRIDGE,
    TAMSEL_MCP_SERVERS,
    TAMSEL_MCP_SOCK,
    TAMSEL_MCP_CHAT,
    TAMSEL_MCP_PROJECT = "",
  } = env;
  if (lean || !TAMSEL_MCP_BRIDGE || !TAMSEL_MCP_SERVERS || !TAMSEL_MCP_SOCK || !TAMSEL_MCP_CHAT) return [];
  const names = TAMSEL_MCP_SERVERS.split(",").map((name) => name.trim());
  // A connected server must never take the place of one of the app's own.
  const allowed = names.filter((name) => isBareName(name) && !/^tamsel_/i.test(name));
  return allowed.map((name) => ({
    name,
    command: process.execPath,
    args: [TAMSEL_MCP_BRIDGE, name],
    env: { TAMSEL_MCP_SOCK, TAMSEL_MCP_PROJECT, TAMSEL_MCP_CHAT },
    inherits: ["TAMSEL_MCP_KEY"],
  }));
}

export function claudeServerWords(options: ServerOptions): string[] {
  const browser = browserServerFor(options);
  // Behind Claude's tool search, the browser would cost each of its tasks a round trip.
  const servers = [...(browser ? [{ ...browser, alwaysLoad: true }] : []), ...mcpServersFor(options)];
  // Claude hands a server all of its own variables.
  const entries = servers.map(({ name, inherits, ...server }) => [name, { type: "stdio", ...server }]);
  return entries.length > 0
    ? ["--mcp-config", JSON.stringify({ mcpServers: Object.fromEntries(entries) })]
    : [];
}

function isBareName(name: string): boolean {
  return /^[\w-]+$/.test(name);
}
