import { type Fields, fieldsOf, parseJson, textOf } from "../../common/rules/loose-json.ts";
import type { CloudConfig } from "./config.ts";
import { exchange, HttpError } from "./exchange.ts";

const IDLE_MS = 8000;

export interface CloudCall {
  /** The session's access token. Without one the call is anonymous. */
  token?: string;
  body?: object;
  signal?: AbortSignal;
  timeoutMs?: number;
}

/**
 * One call of the cloud's API, never repeated. A refusal rejects with an `HttpError` holding the cloud's own sentence;
 * an answer that is no JSON record counts as an empty one.
 */
export type CloudFetch = (
  method: "GET" | "POST" | "PATCH" | "DELETE",
  path: string,
  call?: CloudCall,
) => Promise<Fields>;

export function createCloudFetch({ baseUrl, apiKey }: CloudConfig["api"]): CloudFetch {
  return async (method, path, { token, body, signal, timeoutMs = IDLE_MS } = {}) => {
    if (!baseUrl) throw new Error("no cloud service is configured");
    const json = body && Buffer.from(JSON.stringify(body));
    const reply = await exchange(baseUrl + path, {
      method,
      headers: {
        "x-api-key": apiKey,
        ...(token && { authorization: `Bearer ${token}` }),
        ...(json && { "content-type": "application/json", "content-length": json.length }),
      },
      body: json,
      idle: { ms: timeoutMs, text: "cloud timeout" },
      signal,
    });
    const answer = fieldsOf(parseJson(reply.body));
    if (!reply.ok) throw new HttpError(textOf(answer.error) || `HTTP ${reply.status}`, reply.status);
    return answer;
  };
}
