import type { Fields } from "../../common/rules/loose-json.ts";
import { messageOf } from "../base/page-registry.ts";
import type { Log } from "../base/reporting.ts";
import type { CloudFetch } from "./cloud-fetch.ts";
import { HttpError, TimeoutError } from "./exchange.ts";

/** Longer than other calls: the cloud sends mail and checks passwords, and a user is waiting. */
const IDLE_MS = 15_000;

export const UNREACHABLE = "Could not reach the sign-in service. Check your connection and try again.";

/** For a refusal without a sentence of its own, as from a server that is down behind its proxy. */
const OUT_OF_ORDER = "The sign-in service has a problem. Try again in a few minutes.";

/** A call of sign-in. What it rejects with is a sentence for the user: the cloud's own, or one of ours. */
export type ApiPost = (path: string, body: object) => Promise<Fields>;

export function createApiPost(cloudFetch: CloudFetch, log: Log): ApiPost {
  return (path, body) =>
    cloudFetch("POST", path, { body, timeoutMs: IDLE_MS }).catch((error) => {
      const isRefusal = error instanceof HttpError;
      if (isRefusal && !error.message.startsWith("HTTP ")) throw error;
      log(`[auth] ${path} failed: ${messageOf(error)}`);
      if (isRefusal) throw new HttpError(OUT_OF_ORDER, error.status);
      throw new Error(error instanceof TimeoutError ? "Account request timed out. Try again." : UNREACHABLE);
    });
}
