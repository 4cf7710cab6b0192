/** Reads and writes of the backend program, failing with a text that a screen can show. */
import type { BackendResult } from "../../common/contract/records/backend.ts";

/** Thrown when the backend gives no reason for a failure. */
export class Unexplained extends Error {}

export async function getJSON(path: string): Promise<unknown> {
  const answer = await ask("GET", path);
  if (answer?.status === 200) return answer.data;
  throw unexplained(answer);
}

export async function apiSend(
  method: "POST" | "PUT" | "PATCH" | "DELETE",
  path: string,
  body?: unknown,
  /** For work that takes longer than an answer may usually take. */
  timeoutMs?: number,
): Promise<unknown> {
  const answer = await ask(method, path, body, timeoutMs);
  if (answer && answer.status >= 200 && answer.status < 300) return answer.data;
  const { detail } = (answer?.data ?? {}) as { detail?: unknown };
  throw typeof detail === "string" && detail ? new Error(detail) : unexplained(answer);
}

function ask(
  method: string,
  path: string,
  body?: unknown,
  timeoutMs?: number,
): Promise<BackendResult | null> {
  return window.zpBackend.request(method, path, body, timeoutMs).catch(() => null);
}

function unexplained(answer: BackendResult | null): Unexplained {
  return new Unexplained(
    answer?.status ? "The speech engine could not do that." : "The speech engine is not running right now.",
  );
}
