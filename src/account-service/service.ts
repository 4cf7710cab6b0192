/** A cloud service for one computer. It listens on loopback, inside the process that starts it. */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { buffer } from "node:stream/consumers";
import { type Fields, fieldsOf, parseJson } from "../common/rules/loose-json.ts";
import { type Clock, systemClock } from "../main/base/clock.ts";
import { messageOf } from "../main/base/page-registry.ts";
import type { Environment } from "../main/base/system.ts";
import { cloudVariables } from "../main/cloud/config.ts";
import { type Accounts, openAccounts } from "./accounts.ts";
import { ALLOW_PATH, APPS_PATH, type Apps, type AppsPlace } from "./apps.ts";
import { type Reply, refuse } from "./replies.ts";
import { createRoutes } from "./routes.ts";

export interface Call {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  content: Buffer;
  body: Fields;
}

export interface ServiceOptions {
  /** The file for the accounts, and beside it their connected apps. Without it, both are kept in memory. */
  file?: string;
  clock?: Clock;
  /** Opens the apps that accounts can connect. Without it, there are none. */
  openApps?(place: AppsPlace): Apps;
  /** Shows the user the code for a new password, as no e-mail is sent. */
  sendCode(email: string, code: string): void;
  /** Stands between a call and the service, for tests. Null cuts the connection. */
  network?(call: Call, serve: () => Reply): Promise<Reply | null>;
  /** Whether the path was signed for an upload, so that its content counts without the key. For tests. */
  takesUpload?(path: string): boolean;
}

export interface CloudService {
  readonly accounts: Accounts;
  readonly url: string;
  /** The variables that point an app with this environment at the service. */
  variablesFor(env: Environment): Record<string, string>;
  close(): void;
}

export async function startCloudService(options: ServiceOptions): Promise<CloudService> {
  const { file = "", clock = systemClock, sendCode, network = async (_, serve) => serve() } = options;
  // New at every start, and known to the app alone: no page in a browser can call the service.
  const apiKey = randomBytes(20).toString("hex");
  const accounts = openAccounts(file, clock);
  const appsFile = file && join(dirname(file), "local-apps.json");
  const apps = options.openApps?.({ file: appsFile, clock, url: () => url });
  const routes = createRoutes({ accounts, clock, sendCode, apps });

  function serve({ method, path, query, headers, body }: Call): Reply {
    if (apps && path === ALLOW_PATH) return apps.allow(query);
    if (headers["x-api-key"] !== apiKey) return refuse(403, "Forbidden");
    const accessToken = headers.authorization?.replace(/^Bearer /, "") ?? "";
    try {
      if (apps && path.startsWith(APPS_PATH)) {
        const user = accounts.userOf(accessToken);
        return user ? apps.answer(method, path, body, user) : refuse(401, "Unauthorized");
      }
      return routes[`${method} ${path}`]?.(body, accessToken) ?? refuse(404, "Not found");
    } catch (error) {
      return refuse(500, `The service on this computer failed: ${messageOf(error)}`);
    }
  }

  /**
   * Reads only the body of an invited call: any web page can send one of any size here, and it would fill the
   * memory of the app.
   */
  async function readCall(request: IncomingMessage): Promise<Call> {
    const { method = "GET", url = "/", headers } = request;
    const { pathname: path, searchParams: query } = new URL(url, "http://localhost");
    const isInvited = headers["x-api-key"] === apiKey || options.takesUpload?.(path);
    const content = isInvited ? await buffer(request) : Buffer.alloc(0);
    return { method, path, query, headers, content, body: fieldsOf(parseJson(content.toString())) };
  }

  // Not an `import`, which would also load Node's whole web client while the user waits for the window.
  const server = process.getBuiltinModule("node:http").createServer(async (request, response) => {
    const reply = await readCall(request).then(
      (call) => network(call, () => serve(call)),
      () => null,
    );
    if (!reply) return void response.destroy();
    const { status, body } = reply;
    const isPage = typeof body === "string";
    response.writeHead(status, { "content-type": isPage ? "text/html" : "application/json" });
    response.end(isPage ? body : JSON.stringify(body));
  });
  await once(server.listen(0, "127.0.0.1").unref(), "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    accounts,
    url,
    variablesFor(env) {
      const names = cloudVariables(env);
      return { [names.baseUrl]: url, [names.apiKey]: apiKey, [names.isLocal]: "1" };
    },
    close: () => server.close().closeAllConnections(),
  };
}
