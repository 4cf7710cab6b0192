/**
 * The private pipe to the backend program: one JSON object a line. Requests go to its standard input; answers, events
 * and heartbeats come on descriptor 3, so nothing it prints can disturb them.
 */
import type { Readable, Writable } from "node:stream";
import type { BackendEvent, BackendResult } from "../../common/contract/records/backend.ts";
import { fieldsOf, parseJson } from "../../common/rules/loose-json.ts";
import type { Listen } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { Clock } from "../base/clock.ts";
import { eachLine } from "../base/files/lines.ts";
import { messageOf } from "../base/page-registry.ts";

const DEFAULT_TIMEOUT_MS = 15_000;

/** Always answered, and never by a rejection: status 0 says that the backend was out of reach. */
export type BackendRequester = (
  method: string,
  path: string,
  body?: unknown,
  timeoutMs?: number,
) => Promise<BackendResult>;

/** Lives as long as one child process. Once closed, it stays closed. */
export interface BackendClient {
  request: BackendRequester;
  readonly onEvent: Listen<[event: BackendEvent]>;
  readonly onHeartbeat: Listen<[]>;
  /** Answers every request that waits. The streams are left to their owner. */
  close(): void;
}

export function createBackendClient(
  requests: Writable | null,
  answers: Readable | null,
  clock: Clock,
): BackendClient {
  const waiting = new Map<unknown, (result: BackendResult) => void>();
  const events = new Signal<[BackendEvent]>();
  const heartbeats = new Signal();
  let nextId = 1;
  let isClosed = false;

  // A write to a child that has just died fails after the call has returned; unheard, that would end the app.
  requests?.on("error", (error) => closeWith(error.message || "backend pipe write failed"));
  answers?.on("error", () => {}).on("close", () => closeWith("backend pipe closed"));
  if (answers) eachLine(answers, hear);

  const request: BackendRequester = (method, path, body, timeoutMs = DEFAULT_TIMEOUT_MS) => {
    if (isClosed || !requests?.writable) return Promise.resolve(unreachableAnswer("backend not available"));
    const id = nextId++;
    return new Promise((resolve) => {
      const cancelTimeout = clock.after(timeoutMs, () =>
        settle(unreachableAnswer("backend request timeout")),
      );
      function settle(result: BackendResult): void {
        waiting.delete(id);
        cancelTimeout();
        resolve(result);
      }
      waiting.set(id, settle);
      try {
        requests.write(`${JSON.stringify({ id, method: method || "GET", path, body: body ?? null })}\n`);
      } catch (error) {
        settle(unreachableAnswer(messageOf(error)));
      }
    });
  };

  function hear(line: string): void {
    const { t, id, event, ...answer } = fieldsOf(parseJson(line));
    if (t === "heartbeat") heartbeats.emit();
    else if (t === "event" && isEvent(event)) events.emit(event);
    else if (t === "res") waiting.get(id)?.(resultOf(answer));
  }

  function closeWith(reason: string): void {
    isClosed = true;
    for (const settle of [...waiting.values()]) settle(unreachableAnswer(reason));
  }

  return {
    request,
    onEvent: events.listen,
    onHeartbeat: heartbeats.listen,
    close: () => closeWith("client closed"),
  };
}

export function unreachableAnswer(error: string): BackendResult {
  return { status: 0, error };
}

function isEvent(value: unknown): value is BackendEvent {
  return typeof fieldsOf(value).type === "string";
}

function resultOf({ status, data, error }: Record<string, unknown>): BackendResult {
  return {
    status: typeof status === "number" ? status : 0,
    ...(data !== undefined && { data }),
    ...(typeof error === "string" && { error }),
  };
}
