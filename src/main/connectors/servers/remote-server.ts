/** Speaks with remote MCP servers. The client library is large, so this file is read on first use. */
import {
  extractWWWAuthenticateParams,
  type OAuthClientProvider,
  type OAuthDiscoveryState,
  refreshAuthorization,
  selectClientAuthMethod,
  UnauthorizedError,
} from "@modelcontextprotocol/sdk/client/auth.js";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import {
  OAuthError,
  ServerError,
  TemporarilyUnavailableError,
  TooManyRequestsError,
} from "@modelcontextprotocol/sdk/server/auth/errors.js";
import type { OAuthClientInformationMixed, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";
import type { FetchLike, Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import {
  ErrorCode,
  ListToolsResultSchema,
  McpError,
  ResultSchema,
  ToolSchema,
} from "@modelcontextprotocol/sdk/types.js";
import { fieldsOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { PlainError } from "../../../common/rules/plain-error.ts";
import { fetchAnywhere } from "../../base/network-proxy.ts";
import { LostSession, RefusedCall, SignedOutError, TooFewRights } from "../failures.ts";
import type { ConnectorTool } from "../store.ts";
import { listenForRedirect } from "./redirect-listener.ts";
import { isSafe } from "./server-address.ts";

const CALL_MS = 60_000;
/** Some tools draw a picture or look through many pages. It must end before `ANSWER_MS` in `index.ts` is over. */
const TOOL_MS = 120_000;
const CLOSE_MS = 2000;
/** A server that never ends its list must not fill the memory. */
const MOST_PAGES = 50;
const ABOUT_US = { name: "tamsel", version: "1" };
/**
 * Tools without the description of their results, which nothing here needs. The library's own `listTools` refuses the
 * whole list when it can't check the results of one tool, or when they are no record.
 */
const TOOL_LIST = ListToolsResultSchema.extend({ tools: ToolSchema.omit({ outputSchema: true }).array() });
/** With these codes the library tells that no answer came. Any other is in the server's own answer. */
const WITHOUT_ANSWER: readonly number[] = [ErrorCode.ConnectionClosed, ErrorCode.RequestTimeout];

/** The right to renew a sign-in. Servers of the OpenID kind give it only to an app that asks for it. */
const RENEWAL = "offline_access";

/** Everything that a later call or a renewal needs. All of it is secret. */
export interface Credentials {
  client: OAuthClientInformationMixed;
  tokens: OAuthTokens;
  discovery: OAuthDiscoveryState;
}

export interface SignInParts {
  address: string;
  /** Rights to ask for in addition to those that the server names itself. */
  scopes: string[];
  openExternal(url: string): Promise<void>;
  signal: AbortSignal;
}

/** Has the user sign in in their browser, unless the server asks for no sign-in. */
export async function signIn({
  address,
  scopes,
  openExternal,
  signal,
}: SignInParts): Promise<{ credentials?: Credentials; tools: ConnectorTool[] }> {
  const redirect = await listenForRedirect();
  const held: Partial<Credentials> = {};
  let verifier = "";
  const provider: OAuthClientProvider = {
    redirectUrl: redirect.url,
    clientMetadata: {
      client_name: "Tamsel",
      redirect_uris: [redirect.url],
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      token_endpoint_auth_method: "none",
    },
    state: () => redirect.state,
    clientInformation: () => held.client,
    saveClientInformation: (client) => void Object.assign(held, { client }),
    tokens: () => held.tokens,
    saveTokens: (tokens) => void Object.assign(held, { tokens }),
    discoveryState: () => held.discovery,
    saveDiscoveryState: (discovery) => void Object.assign(held, { discovery }),
    codeVerifier: () => verifier,
    saveCodeVerifier(text) {
      verifier = text;
    },
    async redirectToAuthorization(url) {
      signal.throwIfAborted();
      if (!isSafe(url, new URL(address))) throw new PlainError(UNSAFE);
      const rights = new Set([...withRenewal(url.searchParams.get("scope")), ...scopes]);
      if (rights.size > 0) url.searchParams.set("scope", [...rights].join(" "));
      // Without the user's consent, these servers leave that right out.
      if (rights.has(RENEWAL)) url.searchParams.set("prompt", "consent");
      await openExternal(url.href);
    },
  };
  /** If the server names no rights, it chooses them itself. Then this one alone would take their place. */
  function withRenewal(scope: unknown): string[] {
    const named = textOf(scope).split(" ").filter(Boolean);
    const isOffered = held.discovery?.authorizationServerMetadata?.scopes_supported?.includes(RENEWAL);
    return named.length > 0 && isOffered ? [...named, RENEWAL] : named;
  }
  let lastStatus = 0;
  const send: FetchLike = async (url, init) => {
    const answer = await safeFetch(address, signal)(url, init);
    lastStatus = answer.status;
    return answer;
  };
  /** The library registers the app only for the rights that the server itself names. */
  const sendWithRenewal: FetchLike = (url, init) => {
    const registration = held.discovery?.authorizationServerMetadata?.registration_endpoint;
    if (String(url) !== URL.parse(registration ?? "")?.href) return send(url, init);
    const { scope, ...app } = fieldsOf(parseJson(String(init?.body)));
    const rights = withRenewal(scope).join(" ") || undefined;
    return send(url, { ...init, body: JSON.stringify({ ...app, scope: rights }) });
  };
  const open = () =>
    new StreamableHTTPClientTransport(new URL(address), { authProvider: provider, fetch: sendWithRenewal });

  try {
    const transport = open();
    const tools = await readTools(transport, signal).catch((error) => {
      if (!(error instanceof UnauthorizedError)) throw error;
    });
    if (tools) return { tools };
    await transport.finishAuth(await unlessAborted(redirect.code, signal));
    return { tools: await readTools(open(), signal), credentials: held as Credentials };
  } catch (error) {
    if (held.tokens) revokeTokens(address, held as Credentials).catch(() => {});
    const { authorizationServerMetadata: offers } = held.discovery ?? {};
    // Some servers take only apps that they know, and others want a key in place of a sign-in. From 429 on, they are busy.
    const isTurnedAway = error instanceof OAuthError && !held.client && lastStatus < 429;
    if (isTurnedAway || (offers && !offers.registration_endpoint))
      throw new PlainError("This server lets no new apps sign in, so Tamsel can't connect to it.");
    throw error;
  } finally {
    redirect.close();
  }
}

async function readTools(
  transport: StreamableHTTPClientTransport,
  signal: AbortSignal,
): Promise<ConnectorTool[]> {
  const client = new Client(ABOUT_US);
  const options = { signal, timeout: CALL_MS };
  try {
    await client.connect(transport as Transport, options);
    if (!client.getServerCapabilities()?.tools) return [];
    const tools: ConnectorTool[] = [];
    let cursor: string | undefined;
    for (let page = 0; page < MOST_PAGES; page++) {
      const request = { method: "tools/list", params: { cursor } };
      const answer = await client.request(request, TOOL_LIST, options);
      tools.push(...answer.tools.map(asKept));
      cursor = answer.nextCursor;
      if (!cursor) break;
    }
    return tools;
  } finally {
    await end(client, transport);
  }
}

/** Only what an agent needs of a tool. Pictures and the shape of results would soon fill the store. */
function asKept({ name, title, description, inputSchema, annotations }: ConnectorTool): ConnectorTool {
  return { name, title, description, inputSchema, annotations };
}

/** How a session signs its requests. */
export interface Signing {
  /** Empty for a server that asks for no sign-in. */
  token(): string;
  /** Answers a new token for one that the server refused. Throws a `SignedOutError` when there is none. */
  renew(refused: string): Promise<string>;
}

export type ServerSession = Awaited<ReturnType<typeof openSession>>;

export function currentTools(address: string, signing: Signing): Promise<ConnectorTool[]> {
  return readTools(signedTransport(address, signing), AbortSignal.timeout(CALL_MS));
}

function signedTransport(address: string, signing: Signing): StreamableHTTPClientTransport {
  const send = safeFetch(address);
  const signed: FetchLike = async (url, init) => {
    const sendWith = async (token: string) => {
      const headers = new Headers(init?.headers);
      if (token) headers.set("authorization", `Bearer ${token}`);
      const answer = await send(url, { ...init, headers });
      const { error, scope = "" } = extractWWWAuthenticateParams(answer);
      if (answer.status !== 403 || error !== "insufficient_scope") return answer;
      await answer.body?.cancel();
      throw new TooFewRights(scope.split(" ").filter(Boolean));
    };
    const token = signing.token();
    const answer = await sendWith(token);
    if (answer.status !== 401) return answer;
    await answer.body?.cancel();
    // The server refused the token before it did anything, so nothing happens twice.
    const second = await sendWith(await signing.renew(token));
    if (second.status === 401) throw new SignedOutError("the server refuses a new token too");
    return second;
  };
  return new StreamableHTTPClientTransport(new URL(address), { fetch: signed });
}

export async function openSession(address: string, signing: Signing) {
  const transport = signedTransport(address, signing);
  const client = new Client(ABOUT_US);
  await client.connect(transport as Transport, { timeout: CALL_MS });

  return {
    /** The server's own answer. Claude refuses one whose data is a bare list, so that gets a name. */
    async call(name: string, args: Record<string, unknown>): Promise<object> {
      const request = { method: "tools/call", params: { name, arguments: args } };
      try {
        const answer = await client.request(request, ResultSchema, { timeout: TOOL_MS });
        const { structuredContent: data } = answer;
        return Array.isArray(data) ? { ...answer, structuredContent: { result: data } } : answer;
      } catch (error) {
        if (error instanceof McpError && !WITHOUT_ANSWER.includes(error.code))
          throw new RefusedCall(error.message, { cause: error });
        if (transport.sessionId && error instanceof StreamableHTTPError && isForSession(error))
          throw new LostSession("the server refuses the session", { cause: error });
        throw error;
      }
    },
    close: () => end(client, transport),
  };
}

/** Whether the server refuses a session that it doesn't know. By rights it says 404, but many say 400. */
function isForSession({ code, message }: StreamableHTTPError): boolean {
  return code === 404 || (code === 400 && /session/i.test(message));
}

/** Throws a `SignedOutError` when the server refuses, and anything else when it could not be asked. */
export async function renewTokens(address: string, credentials: Credentials): Promise<Credentials> {
  const { client, tokens, discovery } = credentials;
  if (!tokens.refresh_token) throw new SignedOutError("the server gave nothing to renew the sign-in with");
  try {
    const renewed = await refreshAuthorization(discovery.authorizationServerUrl, {
      metadata: discovery.authorizationServerMetadata,
      clientInformation: client,
      refreshToken: tokens.refresh_token,
      resource: discovery.resourceMetadata?.resource,
      fetchFn: safeFetch(address),
    });
    return { ...credentials, tokens: renewed };
  } catch (error) {
    const isBusy = [ServerError, TemporarilyUnavailableError, TooManyRequestsError].some(
      (kind) => error instanceof kind,
    );
    if (error instanceof OAuthError && !isBusy) throw new SignedOutError("refused", { cause: error });
    throw error;
  }
}

/** Ends the access at the server. False where it offers no way to. */
export async function revokeTokens(address: string, credentials: Credentials): Promise<boolean> {
  const { client, tokens, discovery } = credentials;
  const metadata = discovery.authorizationServerMetadata;
  const endpoint = metadata && "revocation_endpoint" in metadata && metadata.revocation_endpoint;
  if (!endpoint) return false;
  const method = selectClientAuthMethod(client, metadata.token_endpoint_auth_methods_supported ?? []);
  const secret = client.client_secret ?? "";
  const basic = Buffer.from(`${encodeURIComponent(client.client_id)}:${encodeURIComponent(secret)}`);
  for (const [kind, token] of Object.entries({
    refresh_token: tokens.refresh_token,
    access_token: tokens.access_token,
  })) {
    if (!token) continue;
    const body = new URLSearchParams({ token, token_type_hint: kind });
    if (method !== "client_secret_basic") body.set("client_id", client.client_id);
    if (method === "client_secret_post") body.set("client_secret", secret);
    const headers =
      method === "client_secret_basic" ? { authorization: `Basic ${basic.toString("base64")}` } : {};
    const signal = AbortSignal.timeout(CALL_MS);
    const answer = await safeFetch(address, signal)(endpoint, { method: "POST", headers, body });
    await answer.body?.cancel();
    if (!answer.ok) throw new Error(`the server answered ${answer.status}`);
  }
  return true;
}

const UNSAFE = "This server's sign-in is not encrypted, so Tamsel does not use it.";

/** Used for every request to a server, and to the service that signs its users in. */
function safeFetch(address: string, signal?: AbortSignal): FetchLike {
  return async (url, init) => {
    if (!isSafe(new URL(url), new URL(address))) throw new PlainError(UNSAFE);
    const signals = [signal, init?.signal].filter((one) => one instanceof AbortSignal);
    const redirect = init?.redirect ?? "error";
    return fetchAnywhere(url, { ...init, redirect, signal: AbortSignal.any(signals) });
  };
}

/** Tells the server that the session is over, so that it can let go of it. Doesn't wait long for that. */
async function end(client: Client, transport: StreamableHTTPClientTransport): Promise<void> {
  const told = transport.terminateSession().catch(() => {});
  await Promise.race([told, new Promise((resolve) => setTimeout(resolve, CLOSE_MS).unref())]);
  await client.close().catch(() => {});
}

function unlessAborted<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  const aborted = new Promise<never>((_, reject) =>
    signal.addEventListener("abort", () => reject(signal.reason), { once: true }),
  );
  signal.throwIfAborted();
  return Promise.race([work, aborted]);
}
