/** The proxy of a company's network, as npm takes it from the user's variables. */
import { once } from "node:events";
import type * as Http from "node:http";
import type { AgentOptions, Agent as HttpAgent } from "node:http";
import type * as Https from "node:https";
import type { WebProxy } from "../../platform/web-view.ts";
import { codeOf } from "./files/whole-file.ts";
import { onFirstUse } from "./first-use.ts";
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

/** How Node refuses a certificate whose signer it doesn't know. It has sent nothing by then. */
const UNKNOWN_SIGNER = /^(SELF_SIGNED|DEPTH_ZERO_SELF_SIGNED|UNABLE_TO_(GET_ISSUER|VERIFY))_/;
/** On a thread of its own, since a Mac that a company looks after can take ten seconds for this. */
const READ_TRUSTED = `
  const { getCACertificates } = process.getBuiltinModule("node:tls");
  const trusted = new Set([...getCACertificates("default"), ...getCACertificates("system")]);
  process.getBuiltinModule("node:worker_threads").parentPort.postMessage([...trusted]);`;

/** From then on, this process trusts whom the computer trusts. */
const { load: trustAsTheComputer } = onFirstUse(async () => {
  const { Worker } = process.getBuiltinModule("node:worker_threads");
  const [trusted] = await once(new Worker(READ_TRUSTED, { eval: true }), "message");
  process.getBuiltinModule("node:tls").setDefaultCACertificates(trusted);
});

/**
 * `fetch`, also where a company reads its network's traffic and signs for every address. The computer trusts it, but
 * Node has a list of its own.
 */
export async function fetchAnywhere(...request: Parameters<typeof fetch>): Promise<Response> {
  try {
    return await fetch(...request);
  } catch (error) {
    if (!UNKNOWN_SIGNER.test(codeOf((error as Error).cause))) throw error;
    await trustAsTheComputer();
    return fetch(...request);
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
