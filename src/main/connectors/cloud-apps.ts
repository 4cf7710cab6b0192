/** The apps that the cloud service connects. Their tokens stay there: this computer only ever asks for a tool's result. */

import type { ConnectorApp } from "../../common/contract/connectors.ts";
import { fieldsOf, listOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import type { Environment } from "../base/system.ts";
import { type Cloud, type CloudFetch, createCloudFetch, statusOf } from "../cloud/index.ts";
import { SIGN_IN, SignedOutError } from "./failures.ts";
import type { ConnectorTool } from "./store.ts";

const ROUTES = "/connectors/composio/";
const CALL_MS = 60_000;
/** What the cloud answers when an account has to sign in again. */
const SIGNED_OUT_STATUS = 409;

export interface RemoteConnection {
  status: string;
  displayName: string;
  scopes: string[];
}

export type CloudApps = ReturnType<typeof createCloudApps>;

export function createCloudApps({ cloud, env }: { cloud: Pick<Cloud, "auth" | "config">; env: Environment }) {
  const baseUrl = connectorBase(cloud.config, env);
  const cloudFetch = createCloudFetch({ ...cloud.config.api, baseUrl });

  /** Sends a call again only when its token was refused, and then once: a mail must not go out twice. */
  async function ask(...[method, route, call]: Parameters<CloudFetch>) {
    const send = (token: string) => cloudFetch(method, ROUTES + route, { ...call, token });
    const session = await cloud.auth.getValidSession();
    if (!session) throw new PlainError(SIGN_IN);
    try {
      return await send(session.accessToken);
    } catch (error) {
      if (statusOf(error) !== 401) throw error;
      const renewed = await cloud.auth.refreshSession();
      // The session was ended on another computer, or with its account.
      if (!renewed) throw new PlainError(SIGN_IN);
      if (renewed.accessToken === session.accessToken) throw error;
      return send(renewed.accessToken);
    }
  }

  const routeOf = (id: string, rest = "") => `connections/${encodeURIComponent(id)}${rest}`;

  return {
    async catalogue(): Promise<{ version: string; apps: ConnectorApp[] }> {
      const { version, apps } = await ask("GET", "catalog");
      const named = recordsOf(apps).map(({ id, name, description }) => ({
        id: textOf(id),
        name: textOf(name),
        description: textOf(description),
      }));
      return { version: textOf(version), apps: named.filter(({ id, name }) => id && name) };
    },

    /**
     * `url` is the page on which the user signs in. `abandon` gives the connection back, also when the user has signed
     * out of Tamsel meanwhile.
     */
    async connect(
      app: string,
      signal: AbortSignal,
    ): Promise<{ id: string; url: string; abandon(): Promise<unknown> }> {
      const { id, url } = await ask("POST", "connections", { body: { app }, signal });
      const session = await cloud.auth.getValidSession();
      const abandon = () =>
        cloudFetch("DELETE", ROUTES + routeOf(textOf(id)), { token: session?.accessToken });
      if (!id || !mayOpen(textOf(url), baseUrl)) throw new Error("the cloud named no page for the sign-in");
      return { id: textOf(id), url: textOf(url), abandon };
    },

    async connection(id: string, signal: AbortSignal): Promise<RemoteConnection> {
      const { status, identity, scopes } = await ask("GET", routeOf(id), { signal });
      return {
        status: textOf(status),
        displayName: textOf(fieldsOf(identity).displayName),
        scopes: listOf(scopes).map(textOf),
      };
    },

    async disconnect(id: string): Promise<void> {
      await ask("DELETE", routeOf(id));
    },

    async tools(id: string): Promise<ConnectorTool[]> {
      const { tools } = await ask("GET", routeOf(id, "/tools"));
      return recordsOf(tools).map((tool) => ({ ...tool, name: textOf(tool.name) }));
    },

    async execute(id: string, tool: string, args: object): Promise<unknown> {
      const call = { body: { tool, arguments: args }, signal: AbortSignal.timeout(CALL_MS) };
      try {
        const { result } = await ask("POST", routeOf(id, "/execute"), { ...call, timeoutMs: CALL_MS });
        return result;
      } catch (cause) {
        throw statusOf(cause) === SIGNED_OUT_STATUS ? new SignedOutError("signed out", { cause }) : cause;
      }
    },
  };
}

/** A development build may have its connector calls answered by a program on this computer. */
export function connectorBase({ env: kind, api }: Cloud["config"], env: Environment): string {
  const wanted = env.TAMSEL_CONNECTORS_BACKEND ?? "";
  return kind === "dev" && /^http:\/\/127\.0\.0\.1:\d+$/.test(wanted) ? wanted : api.baseUrl;
}

function mayOpen(url: string, baseUrl: string): boolean {
  return (
    url.startsWith("https://") ||
    (url.startsWith("http://127.0.0.1:") && baseUrl.startsWith("http://127.0.0.1:"))
  );
}
