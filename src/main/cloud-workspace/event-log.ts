/** A workspace's whole history, one event a line. Its records and sessions come back from it at every start. */
import {
  appendFileSync,
  closeSync,
  fsyncSync,
  openSync,
  readFileSync,
  statSync,
  truncateSync,
} from "node:fs";
import { join } from "node:path";
import type { Redactor } from "../clis/variables/index.ts";
import type { AgentEvent } from "../engine/index.ts";
import type { CloudRequestRecord, CloudWorkerConfig } from "./requests.ts";

const MAX_FILE_BYTES = 32 * 1024 * 1024;
const DEFAULT_OUTPUT_BYTES = 16 * 1024 * 1024;
const LIMIT_REACHED = "Cloud output reached its saved-output limit. Request status is still recorded.";
/** The worker reads these fields itself. They are not masked: a short secret could stand in one by chance. */
const OWN_FIELDS = new Set(["kind", "id", "requestId", "chatId", "status", "fingerprint", "stream"]);

export type CloudNews =
  | { kind: "worker-started" }
  | { kind: "request-accepted" | "request-finished"; request: CloudRequestRecord }
  | { kind: "output"; requestId: string; stream: "stdout" | "stderr"; text: string }
  | { kind: "agent"; requestId: string; event: AgentEvent }
  | { kind: "output-limit"; message: string };

export type CloudEvent = CloudNews & { workspaceId: string; seq: number; at: number };

export class EventLog {
  readonly events: CloudEvent[] = [];
  readonly records = new Map<string, CloudRequestRecord>();
  /** Each chat's session. */
  readonly sessions = new Map<string, { choiceId?: string; sessionId: string }>();
  readonly #config: CloudWorkerConfig;
  readonly #redact: Redactor;
  readonly #file: number;
  #outputBytes = 0;
  #hasSaidLimit = false;

  constructor(config: CloudWorkerConfig, redact: Redactor) {
    const path = join(config.stateDir, "events.ndjson");
    this.#config = config;
    this.#redact = redact;
    this.#recover(path);
    this.#file = openSync(path, "a", 0o600);
  }

  /** The event is on disk when this returns, unless it is output beyond the limit. */
  append(given: CloudNews): void {
    const { workspaceId, maxOutputBytes = DEFAULT_OUTPUT_BYTES } = this.#config;
    const news = this.#redact.deep(given, OWN_FIELDS);
    if (isOutput(news) && this.#outputBytes + Buffer.byteLength(JSON.stringify(news)) > maxOutputBytes) {
      if (!this.#hasSaidLimit) this.append({ kind: "output-limit", message: LIMIT_REACHED });
      return;
    }
    const event = { ...news, workspaceId, seq: this.events.length + 1, at: Date.now() };
    const line = JSON.stringify(event);
    appendFileSync(this.#file, `${line}\n`);
    fsyncSync(this.#file);
    this.#observe(event, line);
  }

  close(): void {
    closeSync(this.#file);
  }

  #recover(path: string): void {
    const size = statSync(path, { throwIfNoEntry: false })?.size;
    if (!size) return;
    if (size > MAX_FILE_BYTES)
      throw new Error("Cloud event storage needs archiving before this worker can restart.");
    const saved = readFileSync(path);
    const wholeBytes = saved.lastIndexOf("\n") + 1;
    for (const line of saved.toString("utf8", 0, wholeBytes).split("\n").slice(0, -1)) {
      const event: CloudEvent = JSON.parse(line);
      if (event.seq !== this.events.length + 1 || event.workspaceId !== this.#config.workspaceId)
        throw new Error("Cloud event storage is invalid.");
      this.#observe(event, line);
    }
    // A kill may have cut the last line short.
    truncateSync(path, wholeBytes);
  }

  #observe(event: CloudEvent, line: string): void {
    this.events.push(event);
    if (isOutput(event)) this.#outputBytes += Buffer.byteLength(line);
    if (event.kind === "output-limit") this.#hasSaidLimit = true;
    if ("request" in event) this.records.set(event.request.id, event.request);
    if (event.kind !== "agent" || event.event.kind !== "session") return;
    const record = this.records.get(event.requestId);
    if (record)
      this.sessions.set(record.chatId, { choiceId: record.choiceId, sessionId: event.event.sessionId });
  }
}

function isOutput(news: CloudNews): boolean {
  return news.kind === "output" || (news.kind === "agent" && news.event.kind !== "session");
}
