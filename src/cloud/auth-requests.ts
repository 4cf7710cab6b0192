import { messageOf } from "../base/page-registry.ts";
import type { Log } from "../base/reporting.ts";
import type { Fields } from "../rules/loose-json.ts";
import type { CloudFetch } from "./cloud-fetch.ts";
import { HttpError, TimeoutError } from "./exchange.ts";

/** Longer than other calls: the cloud sends mail and checks passwords, and a user is waiting. */
const IDLE_MS = 15_000;

export const UNREACHABLE = "Could not reach the sign-in service. Check your connection and try again.";

/** A call of sign-in. What it rejects with is a sentence for the user: the cloud's own, or one of ours. */
export type ApiPost = (path: string, body: object) => Promise<Fields>;

export function createApiPost(cloudFetch: CloudFetch, log: Log): ApiPost {
  return (path, body) =>
    cloudFetch("POST", path, { body, timeoutMs: IDLE_MS }).catch((error) => {
      if (error instanceof HttpError) throw error;
      log(`[auth] ${path} failed: ${messageOf(error)}`);
      throw new Error(error instanceof TimeoutError ? "Account request timed out. Try again." : UNREACHABLE);
    });
}
