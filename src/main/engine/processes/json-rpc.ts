/** JSON-RPC 2.0, one message a line. Requests go out as `entry.request({ method, params }, limitMs)`. */
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Dialect } from "./line-protocol.ts";

const METHOD_NOT_FOUND = -32601;

/** How the app names itself to a server. */
export const CLIENT_INFO = { name: "tamsel", title: "Tamsel", version: "1" };

/** `name` is what the CLI is called in the sentence about a request that failed. */
export function jsonRpcDialect(name: string): Dialect {
  return {
    request: (id, body) => ({ id, record: { jsonrpc: "2.0", id, ...body } }),
    answerIn(record) {
      const { id, method, result, error } = record;
      if (!hasId(record) || method) return undefined;
      return error ? { id, error: textOf(fieldsOf(error).message) } : { id, result };
    },
    isRequest: hasId,
    response: ({ id }, result) => ({ jsonrpc: "2.0", id, result }),
    refusal: ({ id }) => ({
      jsonrpc: "2.0",
      id,
      error: { code: METHOD_NOT_FOUND, message: "Tamsel does not answer this request." },
    }),
    failures: {
      unreachable: `Tamsel could not reach ${name}.`,
      refused: `${name} refused the request.`,
      stopped: `${name} stopped before it answered.`,
      late: ({ method }) => `${name} did not answer ${method} in time.`,
    },
  };
}

/** A message that gets no answer, for `entry.send`. */
export function notification(method: string, params?: Fields): Fields {
  return { jsonrpc: "2.0", method, params };
}

/**
 * For several requests that share one time limit: returns a function that tells what is left of it. That is
 * never 0, which would mean no limit.
 */
export function deadline(now: () => number, limitMs: number): () => number {
  const end = now() + limitMs;
  return () => Math.max(1, end - now());
}

/** 0 is an id like any other. */
function hasId({ id }: Fields): boolean {
  return id !== undefined && id !== null;
}
