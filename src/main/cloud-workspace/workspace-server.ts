/** Runs inside a cloud workspace, never in the desktop app: one command or one agent turn at a time, asked on loopback. */
import { timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, realpathSync } from "node:fs";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { parseJson } from "../../common/rules/loose-json.ts";
import { redactor } from "../clis/variables/index.ts";
import { EventLog } from "./event-log.ts";
import { readAtMost } from "./inputs.ts";
import { type RunParts, runRequest } from "./request-run.ts";
import {
  type CloudRequest,
  type CloudRequestRecord,
  checkedConfig,
  fingerprint,
  HttpRefusal,
  normalizeRequest,
  type StopReason,
} from "./requests.ts";
import { lockWorker } from "./worker-lock.ts";

const MAX_BODY_BYTES = 96 * 1024;
const MAX_RECORDS = 1000;
const PAGE_EVENTS = 50;

type Reply = [status: number, body: object];

export class CloudWorker {
  readonly #parts: Omit<RunParts, "stopped">;
  readonly #unlock: () => void;
  readonly #server = createServer(async (request, response) => {
    const [status, body] = await this.#route(request).catch(refusalOf);
    response.writeHead(status, { "content-type": "application/json", "cache-control": "no-store" });
    response.end(JSON.stringify(body));
  });
  #running: { id: string; stop: AbortController; over: Promise<void> } | undefined;
  #closed: Promise<void> | undefined;

  constructor(given: unknown, scriptOf: RunParts["scriptOf"]) {
    const checked = checkedConfig(given);
    const config = { ...checked, root: realpathSync(checked.root) };
    const keys = Object.entries(config.agentEnv ?? {}).filter(([name]) =>
      /KEY|TOKEN|PASSWORD|SECRET/i.test(name),
    );
    const redact = redactor([config.token, ...keys.map(([, value]) => value)], {
      mask: "[hidden]",
      minLength: 4,
    });
    mkdirSync(config.stateDir, { recursive: true, mode: 0o700 });
    this.#unlock = lockWorker(config.stateDir);
    try {
      this.#parts = { config, redact, scriptOf, log: new EventLog(config, redact) };
      const error = "The cloud worker restarted before this request finished.";
      for (const record of this.#parts.log.records.values())
        if (record.status === "running") this.#finish(record, "interrupted", { error });
    } catch (error) {
      this.#unlock();
      throw error;
    }
  }

  /** Answers the port. */
  async listen(): Promise<number> {
    await once(this.#server.listen(this.#parts.config.port, "127.0.0.1"), "listening");
    this.#parts.log.append({ kind: "worker-started" });
    return (this.#server.address() as AddressInfo).port;
  }

  close(): Promise<void> {
    this.#closed ??= this.#shutDown();
    return this.#closed;
  }

  async #shutDown(): Promise<void> {
    this.#server.close().closeAllConnections();
    this.#running?.stop.abort("interrupted" satisfies StopReason);
    await this.#running?.over;
    this.#parts.log.close();
    this.#unlock();
  }

  async #route(request: IncomingMessage): Promise<Reply> {
    const { config, log } = this.#parts;
    const [shown, wanted] = [
      Buffer.from(request.headers.authorization ?? ""),
      Buffer.from(`Bearer ${config.token}`),
    ];
    if (shown.length !== wanted.length || !timingSafeEqual(shown, wanted))
      throw new HttpRefusal(401, "Unauthorized.");

    const { pathname, searchParams } = new URL(request.url ?? "", "http://127.0.0.1");
    const route = `${request.method} ${pathname}`;
    if (route === "GET /health")
      return [200, { workspaceId: config.workspaceId, running: this.#running ? 1 : 0, version: 1 }];
    if (route === "GET /events") return [200, this.#eventsAfter(searchParams.get("after") ?? "0")];
    if (route === "POST /requests") return this.#accept(await bodyOf(request));

    const [, read, cancelled] =
      /^(?:GET \/requests\/([\w-]{1,80})|POST \/requests\/([\w-]{1,80})\/cancel)$/.exec(route) ?? [];
    const id = read ?? cancelled;
    if (!id) throw new HttpRefusal(404, "Cloud route not found.");
    const record = log.records.get(id);
    if (!record) throw new HttpRefusal(404, "Cloud request not found.");
    if (cancelled && this.#running?.id === id) this.#running.stop.abort("stopped" satisfies StopReason);
    return [200, { request: record }];
  }

  #eventsAfter(cursor: string) {
    const all = this.#parts.log.events;
    const after = Number(cursor);
    if (!/^\d+$/.test(cursor) || after > all.length)
      throw new HttpRefusal(400, "Invalid cloud event cursor.");
    const events = all.slice(after, after + PAGE_EVENTS);
    return { events, cursor: after + events.length, hasMore: after + events.length < all.length };
  }

  #accept(body: unknown): Reply {
    const { log } = this.#parts;
    if (this.#closed) throw new HttpRefusal(503, "The cloud worker is stopping.");
    const request = normalizeRequest(body);
    const { id, chatId, kind } = request;
    const known = log.records.get(id);
    // A post that is repeated is always safe, whatever the worker is doing.
    if (known?.fingerprint === fingerprint(request)) return [200, { duplicate: true, request: known }];
    if (known) throw new HttpRefusal(409, "This request ID was already used for different work.");
    this.#assertCanRun(request);

    const choice = request.kind === "turn" && { choiceId: request.choiceId };
    const record: CloudRequestRecord = {
      id,
      chatId,
      kind,
      fingerprint: fingerprint(request),
      ...choice,
      status: "running",
      startedAt: Date.now(),
    };
    log.append({ kind: "request-accepted", request: record });
    const stop = new AbortController();
    this.#running = { id, stop, over: this.#run(request, record, stop) };
    return [202, { duplicate: false, request: record }];
  }

  #assertCanRun(request: CloudRequest): void {
    const { config, log } = this.#parts;
    if (log.records.size >= MAX_RECORDS)
      throw new HttpRefusal(
        429,
        "This workspace reached its request limit. Archive it before starting more work.",
      );
    if (this.#running)
      throw new HttpRefusal(409, "This cloud workspace is still working. Stop it or wait for it to finish.");
    if (request.kind !== "turn") return;
    if (!config.enabledAgents?.includes(request.choiceId.split(":")[0]!))
      throw new HttpRefusal(409, "Connect this agent for cloud use before starting a chat.");
    const session = log.sessions.get(request.chatId);
    if (session && session.choiceId !== request.choiceId)
      throw new HttpRefusal(409, "Start a new cloud chat to use a different model.");
  }

  /** The first reason to stop is the request's status, however its work then ends. */
  async #run(request: CloudRequest, record: CloudRequestRecord, stop: AbortController): Promise<void> {
    const limit = setTimeout(
      () => stop.abort("timed_out" satisfies StopReason),
      this.#parts.config.maxRuntimeMs,
    );
    const { ok, result } = await runRequest({ ...this.#parts, stopped: stop.signal }, request).catch(
      (error: Error) => ({
        ok: false,
        result: { error: error.message || "Cloud work failed." },
      }),
    );
    clearTimeout(limit);
    this.#running = undefined;
    this.#finish(record, stop.signal.reason ?? (ok ? "succeeded" : "failed"), result);
  }

  #finish(record: CloudRequestRecord, status: CloudRequestRecord["status"], result: object): void {
    this.#parts.log.append({
      kind: "request-finished",
      request: { ...record, status, finishedAt: Date.now(), result },
    });
  }
}

async function bodyOf(request: IncomingMessage): Promise<unknown> {
  const text = await readAtMost(request, MAX_BODY_BYTES);
  if (text === null) throw new HttpRefusal(413, "Cloud request is too large.");
  const body = parseJson(text);
  if (body === undefined) throw new HttpRefusal(400, "Send valid JSON.");
  return body;
}

function refusalOf(error: unknown): Reply {
  return error instanceof HttpRefusal
    ? [error.status, { error: error.message }]
    : [500, { error: "Cloud request failed." }];
}
