/** A remote MCP server with a sign-in, made of the official library, whose tokens a test can spoil. */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { TestContext } from "node:test";
import {
  InvalidGrantError,
  InvalidScopeError,
  InvalidTokenError,
} from "@modelcontextprotocol/sdk/server/auth/errors.js";
import { requireBearerAuth } from "@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js";
import type { OAuthServerProvider } from "@modelcontextprotocol/sdk/server/auth/provider.js";
import {
  getOAuthProtectedResourceMetadataUrl,
  mcpAuthRouter,
} from "@modelcontextprotocol/sdk/server/auth/router.js";
import { createMcpExpressApp } from "@modelcontextprotocol/sdk/server/express.js";
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import type { OAuthClientInformationFull, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";
import {
  CallToolRequestSchema,
  ErrorCode,
  ListToolsRequestSchema,
  McpError,
} from "@modelcontextprotocol/sdk/types.js";

const TOOLS = ["take_note", "read_notes"].map((name) => ({
  name,
  description: `${name} of the notes`,
  inputSchema: { type: "object" as const },
  annotations: { readOnlyHint: name === "read_notes", destructiveHint: false, openWorldHint: false },
  // Like some well-known servers, this one describes results by a shape that isn't there, and some as a list.
  outputSchema:
    name === "read_notes"
      ? { type: "array" }
      : { type: "object", properties: { note: { $ref: "#/$defs/Note" } } },
}));

/** With `isOpenId` it gives a renewal token only to an app that has registered and asked for the right to one. */
export async function openNotesServer(
  t: Pick<TestContext, "after">,
  { takesNewApps = true, isOpenId = false } = {},
) {
  const app = createMcpExpressApp();
  const listening = app.listen(0, "127.0.0.1");
  t.after(() => listening.close().closeAllConnections());
  await once(listening, "listening");
  const origin = `http://localhost:${(listening.address() as AddressInfo).port}`;
  const address = new URL("/mcp", origin);

  const clients = new Map<string, OAuthClientInformationFull>();
  const challenges = new Map<string, string>();
  /** The scopes of the last sign-in. */
  let scopes: string[] = [];
  const valid = new Set<string>();
  const state = {
    tools: [...TOOLS],
    notes: [] as unknown[],
    /** Every token that was ever given out. */
    tokens: [] as string[],
    renewals: 0,
    revoked: [] as string[],
    /** How the server treats a renewal. */
    trouble: "" as "" | "refuses" | "is down",
    /** The scope that `take_note` needs. */
    needs: "",
    /** What `read_notes` waits for. */
    beforeReading: async () => {},
    /** Empty for a server without sessions. */
    session: "1",
    /** The status with which the next call is refused, as after a restart. */
    forgets: 0,
    /** Ends all access tokens, as an hour would. */
    endAccess: () => {
      for (const token of valid) if (token.startsWith("access")) valid.delete(token);
    },
  };

  function issue(): OAuthTokens {
    const [access_token, refresh_token] = [`access-${randomUUID()}`, `refresh-${randomUUID()}`];
    const isRenewed = !isOpenId || scopes.includes("offline_access");
    state.tokens.push(access_token, refresh_token);
    valid.add(access_token).add(refresh_token);
    return { access_token, ...(isRenewed && { refresh_token }), token_type: "Bearer", expires_in: 3600 };
  }

  function registerClient(client: object): OAuthClientInformationFull {
    const known = { ...client, client_id: randomUUID() } as OAuthClientInformationFull;
    clients.set(known.client_id, known);
    return known;
  }

  const provider: OAuthServerProvider = {
    clientsStore: { getClient: (id) => clients.get(id), ...(takesNewApps && { registerClient }) },
    async authorize(client, { codeChallenge, redirectUri, state: sent = "", scopes: asked = [] }, response) {
      if (isOpenId && !asked.every((scope) => client.scope?.split(" ").includes(scope)))
        throw new InvalidScopeError("the app is not registered for this");
      scopes = asked;
      const code = randomUUID();
      challenges.set(code, codeChallenge);
      response.redirect(`${redirectUri}?${new URLSearchParams({ code, state: sent })}`);
    },
    challengeForAuthorizationCode: async (_, code) => challenges.get(code) ?? "",
    exchangeAuthorizationCode: async () => issue(),
    async exchangeRefreshToken(_, token) {
      state.renewals += 1;
      if (state.trouble === "is down") throw new Error("down");
      // Like most servers, this one takes a renewal token only once.
      if (state.trouble || !valid.delete(token)) throw new InvalidGrantError("spent");
      return issue();
    },
    async verifyAccessToken(token) {
      if (!valid.has(token)) throw new InvalidTokenError("expired");
      return { token, clientId: "", scopes: ["notes"], expiresAt: Date.now() / 1000 + 60 };
    },
    async revokeToken(_, { token }) {
      valid.delete(token);
      state.revoked.push(token);
    },
  };

  const scopesSupported = isOpenId ? ["notes", "offline_access"] : undefined;
  app.use(
    mcpAuthRouter({ provider, issuerUrl: new URL(origin), resourceServerUrl: address, scopesSupported }),
  );
  const resourceMetadataUrl = getOAuthProtectedResourceMetadataUrl(address);
  const signedIn = requireBearerAuth({
    verifier: provider,
    resourceMetadataUrl,
    requiredScopes: isOpenId ? ["notes"] : [],
  });
  app.all("/mcp", signedIn, async (request: never, response: never) => {
    const { body, headers } = request as { body: unknown; headers: Record<string, string> };
    const { method, params } = (body ?? {}) as { method?: string; params?: { name?: string } };
    if (
      method === "tools/call" &&
      params?.name === "take_note" &&
      state.needs &&
      !scopes.includes(state.needs)
    ) {
      const challenge = `Bearer error="insufficient_scope", scope="${state.needs}"`;
      (response as ServerResponse).writeHead(403, { "www-authenticate": challenge }).end();
      return;
    }
    if (method === "tools/call" && state.forgets) {
      (response as ServerResponse).writeHead(state.forgets).end("Bad Request: No valid session ID provided");
      state.forgets = 0;
      return;
    }
    if (state.session) (response as ServerResponse).setHeader("mcp-session-id", state.session);
    const server = new Server({ name: "notes", version: "1" }, { capabilities: { tools: {} } });
    server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: state.tools }));
    // A handler that is set for calls may not answer with a list.
    server.fallbackRequestHandler = async (call) => {
      const { params } = CallToolRequestSchema.parse(call);
      // Like some servers, this one quotes a token in its refusal.
      if (params.arguments?.text === "")
        throw new McpError(ErrorCode.InvalidParams, `text is empty, ${headers.authorization}`);
      // The library sends this as an "internal error".
      if (params.arguments?.text === "crash") throw new Error("There is no notebook 7.");
      if (params.name === "read_notes") await state.beforeReading();
      if (params.name === "take_note") state.notes.push(params.arguments?.text);
      const text = JSON.stringify({ notes: state.notes, asked: headers.authorization });
      return { content: [{ type: "text", text }], structuredContent: [...state.notes] };
    };
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await server.connect(transport as never);
    await transport.handleRequest(request, response, body);
  });

  return Object.assign(state, { address: address.href });
}
