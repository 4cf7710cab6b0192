/**
 * Serves the phone page to browsers of this computer, without the relay. It listens on 127.0.0.1 alone, and answers
 * no page but its own.
 */
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { RemotePairing, RemoteStatus } from "../../../common/contract/remote.ts";
import { type Fields, isFields, parseJson } from "../../../common/rules/loose-json.ts";
import type { Analytics } from "../../base/analytics.ts";
import type { Clock } from "../../base/clock.ts";
import type { PhoneRequests } from "../phone/phone-requests.ts";
import { LOCAL_HISTORY_CHARS } from "../phone/public-chat.ts";
import { RemoteRefusal } from "../refusal.ts";
import { createPairing, type PhoneSession } from "./pairing.ts";

const LONGEST_BODY = 32_768;
/** How long pages are told that sharing has ended. A tab that nobody looks at asks only once a minute. */
const FAREWELL_MS = 65_000;

/** What the page is made of, as the build leaves it. */
const FILES: Record<string, { file: string; type: string }> = {
  "/": { file: "phone/phone.html", type: "text/html" },
  "/app.js": { file: "phone/start.js", type: "text/javascript" },
  "/style.css": { file: "phone/phone.css", type: "text/css" },
  "/mark.svg": { file: "icon.svg", type: "image/svg+xml" },
};

const HEADERS = {
  "cache-control": "no-store",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
  "content-security-policy":
    "default-src 'self'; script-src 'self'; style-src 'self'; img-src 'self' data:; connect-src 'self'; frame-ancestors 'none'; base-uri 'none'; form-action 'self'",
};

export interface LoopbackParts {
  requests: PhoneRequests;
  /** The folder of the built pages. */
  pagesFolder: string;
  /** "Mac", "PC" or "computer", as sentences call it. */
  computer: string;
  clock: Clock;
  track: Analytics["track"];
  /** Aborted when sharing ends. */
  ended: AbortSignal;
}

export interface LoopbackTransport {
  status(): Partial<RemoteStatus>;
  /** The link for the next browser. Nothing once it is used or has expired. */
  pairing(): Pick<RemotePairing, "url">;
  /** Makes a new link, and ends the one before. */
  renew(): void;
  /** Ends the service. For a minute more it tells open pages that sharing has ended, and nothing else. */
  close(): void;
}

interface Reply {
  status?: number;
  json: object;
  headers?: Record<string, string>;
}

export async function openLoopbackTransport(parts: LoopbackParts): Promise<LoopbackTransport> {
  const { requests, computer, clock, track, ended } = parts;
  const pairing = createPairing(clock);
  const server: Server = process
    .getBuiltinModule("node:http")
    .createServer({ requestTimeout: 15_000, headersTimeout: 10_000 }, (request, response) => {
      void answer(request, response);
    });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const origin = `http://${host}`;
  pairing.renew();

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (request.headers.host !== host) throw new RemoteRefusal("Host is not allowed.", 403);
      const { pathname, searchParams } = new URL(request.url ?? "/", origin);
      const file = request.method === "GET" && FILES[pathname];
      const typeface = request.method === "GET" && /^\/assets\/[\w.-]+\.woff2$/.test(pathname);
      if (typeface) {
        const content = await readFile(join(parts.pagesFolder, pathname));
        response.writeHead(200, { ...HEADERS, "content-type": "font/woff2" }).end(content);
      } else if (file) {
        const written = await readFile(join(parts.pagesFolder, file.file), "utf8");
        // The page can't know which kind of computer serves it.
        const content = written.replaceAll(/\b(your|the) Mac\b/g, `$1 ${computer}`);
        response.writeHead(200, { ...HEADERS, "content-type": file.type }).end(content);
      } else send(response, await route(request, pathname, searchParams));
    } catch (fault) {
      // A request that still waited when sharing ended has failed because of that.
      const error = ended.aborted ? sessionEnded() : fault;
      const known = error instanceof RemoteRefusal;
      const message = known
        ? error.message
        : `Remote request failed. Try again or check Tamsel on your ${computer}.`;
      const headers: Record<string, string> = request.complete ? {} : { connection: "close" };
      send(response, { status: known ? error.status : 500, json: { ok: false, error: message }, headers });
    }
  }

  async function route(request: IncomingMessage, path: string, query: URLSearchParams): Promise<Reply> {
    if (ended.aborted) throw sessionEnded();
    const called = `${request.method} ${path}`;
    if (called === "POST /api/pair") {
      checkOrigin(request);
      return pair(await bodyOf(request));
    }
    if (!path.startsWith("/api/")) throw new RemoteRefusal("Not found.", 404);

    const session = sessionOf(request);
    if (called === "GET /api/state") {
      const place = query.get("place") || query.get("workspace");
      const state = await requests.stateFor(query.get("chat") ?? "", LOCAL_HISTORY_CHARS, place);
      checkCurrent(request, session);
      return { json: { ok: true, ...state } };
    }
    if (called === "GET /api/request") {
      const outcome = requests.outcomeOf(session.id, query.get("id") ?? "");
      if (!outcome) throw new RemoteRefusal("Request not found.", 404);
      return { json: outcome };
    }
    if (called === "POST /api/command") {
      checkOrigin(request);
      const command = await bodyOf(request);
      checkCurrent(request, session);
      await requests.command(session.id, command);
      return { status: 202, json: { ok: true, requestId: command.requestId } };
    }
    throw new RemoteRefusal("Not found.", 404);
  }

  function pair({ token }: Fields): Reply {
    if (ended.aborted) throw sessionEnded();
    const session = pairing.pair(token);
    if (!session)
      throw new RemoteRefusal(
        `This link expired or was already used. Make a new one on your ${computer}.`,
        401,
      );
    track("remote_pairing_requested", { browser_category: "other" });
    track("remote_session_connected", { browser_category: "other" });
    return { json: { ok: true, session } };
  }

  /** The page sends its key with each call. As a cookie it would go to every port of this computer, whosever that is. */
  function sessionOf({ headers }: IncomingMessage): PhoneSession {
    const key = headers["x-tamsel-session"];
    const session = typeof key === "string" && pairing.sessionOf(key);
    if (!session) throw sessionEnded();
    return session;
  }

  const sessionEnded = () =>
    new RemoteRefusal(`Remote session ended. Open a new link from your ${computer}.`, 401);

  /** Sharing or the session may have ended while the request waited. */
  function checkCurrent(request: IncomingMessage, session: PhoneSession): void {
    if (ended.aborted || sessionOf(request) !== session) throw sessionEnded();
  }

  function checkOrigin({ headers }: IncomingMessage): void {
    if (headers.origin !== origin) throw new RemoteRefusal("Request origin is not allowed.", 403);
    if (!headers["content-type"]?.startsWith("application/json"))
      throw new RemoteRefusal("JSON is required.", 415);
  }

  async function bodyOf(request: IncomingMessage): Promise<Fields> {
    const pieces: Buffer[] = [];
    let size = 0;
    // Left open, so that a body that is too large can still be answered.
    for await (const piece of request.iterator({ destroyOnReturn: false })) {
      size += piece.length;
      if (size > LONGEST_BODY) throw new RemoteRefusal("Message is too large.", 413);
      pieces.push(piece);
    }
    const body = parseJson(Buffer.concat(pieces).toString("utf8"));
    if (!isFields(body)) throw new RemoteRefusal("Invalid request.");
    return body;
  }

  return {
    renew: pairing.renew,
    status: () => ({
      connected: true,
      clients: pairing.count(),
      origin,
      expires: pairing.expires(),
      pairingAvailable: pairing.secret() !== "",
    }),
    pairing() {
      const secret = pairing.secret();
      return secret ? { url: `${origin}/#pair=${secret}` } : {};
    },
    close() {
      server.unref();
      const stop = clock.every(FAREWELL_MS, () => {
        stop();
        server.closeAllConnections();
        server.close();
      });
    },
  };
}

function send(response: ServerResponse, { status = 200, json, headers }: Reply): void {
  if (response.destroyed) return;
  response.writeHead(status, { ...HEADERS, ...headers, "content-type": "application/json" });
  response.end(JSON.stringify(json));
}
