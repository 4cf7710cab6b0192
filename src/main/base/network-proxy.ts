/** The proxy of a company's network, as npm takes it from the user's variables. */
import type * as Http from "node:http";
import type { AgentOptions, Agent as HttpAgent } from "node:http";
import type * as Https from "node:https";
import type { WebProxy } from "../../platform/web-view.ts";
import { messageOf } from "./page-registry.ts";
import type { Log } from "./reporting.ts";
import type { Environment } from "./system.ts";

/** Never reached through the proxy: there the app speaks with itself and with the user's dev servers. */
const LOCAL = ["localhost", ".localhost", "127.0.0.1", "::1"];

/**
 * Sends this process's requests through the proxy from now on. Returns it for a browser; undefined if there
 * is none.
 */
export function useProxy(env: Environment, log: Log): WebProxy | undefined {
  const variable = (name: string) => (env[name] || env[name.toUpperCase()] || "").trim();
  const plain = withScheme(variable("http_proxy"));
  const secure = withScheme(variable("https_proxy")) || plain;
  if (!secure) return undefined;
  const exceptions = variable("no_proxy").split(/[\s,]+/);
  const noProxy = [...LOCAL, ...exceptions].filter(Boolean);
  try {
    const { setGlobalProxyFromEnv } = process.getBuiltinModule("node:http");
    setGlobalProxyFromEnv({ http_proxy: plain, https_proxy: secure, no_proxy: noProxy.join(",") });
    const { protocol, host, username, password } = new URL(secure);
    return {
      server: `${protocol}//${host}`,
      exceptions: noProxy,
      username: decodeURIComponent(username),
      password: decodeURIComponent(password),
    };
  } catch (error) {
    // The proxy's address may hold a password.
    log(`[proxy] not used: ${messageOf(error).replaceAll(secure, "…")}`);
    return undefined;
  }
}

/** For requests that keep no connection. Unlike `agent: false`, it knows of the proxy. */
export function freshAgent(client: typeof Http | typeof Https): HttpAgent {
  const { options } = client.globalAgent as { options?: AgentOptions };
  return new client.Agent({ proxyEnv: options?.proxyEnv });
}

function withScheme(address: string): string {
  return !address || address.includes("://") ? address : `http://${address}`;
}
