/** One request and its answer. Node's `fetch` can't end a connection for being idle, which a slow upload needs. */
import type { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { freshAgent } from "../base/network-proxy.ts";

export interface Exchange {
  method: string;
  headers: Record<string, string | number>;
  /** A stream is opened only once the request is under way, and closed however it ends. */
  body?: Uint8Array | (() => Readable);
  /** When no data moves for this long, the exchange fails with a `TimeoutError` of that text. */
  idle: { ms: number; text: string };
  signal?: AbortSignal;
}

interface Reply {
  ok: boolean;
  status: number;
  body: string;
}

/** The other side answered, with a status that is no success. */
export class HttpError extends Error {
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export class TimeoutError extends Error {}

/** Resolves for every status. */
export async function exchange(
  url: string,
  { method, headers, body, idle, signal }: Exchange,
): Promise<Reply> {
  if (signal?.aborted) throw abortError();
  const { promise, resolve, reject } = Promise.withResolvers<Reply>();

  // Importing these two would cost every launch some 35 ms.
  const client = url.startsWith("http:")
    ? process.getBuiltinModule("node:http")
    : process.getBuiltinModule("node:https");
  // Calls are minutes apart: a kept connection would be found dead after every sleep or change of network.
  const options = { method, headers, timeout: idle.ms, agent: freshAgent(client) };
  const request = client.request(url, options, (response) => {
    const status = response.statusCode ?? 0;
    text(response).then((body) => resolve({ ok: status >= 200 && status < 300, status, body }), reject);
  });
  const abort = () => reject(abortError());
  request.on("error", reject).on("timeout", () => reject(new TimeoutError(idle.text)));
  signal?.addEventListener("abort", abort);

  const stream = typeof body === "function" ? body() : null;
  if (stream) stream.on("error", reject).pipe(request);
  else request.end(body);

  return promise.finally(() => {
    signal?.removeEventListener("abort", abort);
    request.destroy();
    stream?.destroy();
  });
}

/** Callers know a cancellation by its name, and don't try again. */
export function abortError(): Error {
  return Object.assign(new Error("request aborted"), { name: "AbortError" });
}

/** The status of the answer, or 0 for a failure without one. */
export function statusOf(error: unknown): number {
  return error instanceof HttpError ? error.status : 0;
}
