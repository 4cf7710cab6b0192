/** How Claude words a request that its service has refused, as version 2.1.358 does. */
import { Failure, print } from "./player.ts";
import type { Refusal } from "./script.ts";

const MAX_RETRIES = 2;

interface ApiError {
  text: string;
  error: string;
  status?: number;
  type?: string;
  /** The cause that Claude names when it tries again. Without one it doesn't. */
  retried?: string;
}

const API_ERRORS: Record<Refusal | "no-login", ApiError> = {
  overloaded: {
    text: "API Error: 529 Overloaded. This is a server-side issue, usually temporary — try again in a moment.",
    error: "server_error",
    status: 529,
    type: "overloaded_error",
    retried: "overloaded",
  },
  "too-many-requests": {
    text: "API Error: Request rejected (429) · This request would exceed your organization's rate limit.",
    error: "rate_limit",
    status: 429,
    type: "rate_limit_error",
    retried: "rate_limit",
  },
  "bad-key": {
    text: "Invalid API key · Fix external API key",
    error: "authentication_failed",
    status: 401,
    type: "authentication_error",
    retried: "authentication_failed",
  },
  "usage-limit": {
    text: "You've hit your 5-hour limit · resets 2:39pm (UTC)",
    error: "rate_limit",
    status: 429,
    type: "rate_limit_error",
  },
  "no-login": { text: "Not logged in · Please run /login", error: "authentication_failed" },
};

/**
 * Prints what comes before the failure, and returns the failure. `switchModel` returns whether there is a
 * backup model.
 */
export function refused(refusal: keyof typeof API_ERRORS, switchModel: () => boolean): Failure {
  const { text, retried, status } = API_ERRORS[refusal];
  const retry = () => {
    for (let attempt = 1; retried && attempt <= MAX_RETRIES; attempt++) printRetry(retried, status, attempt);
  };
  retry();
  if (refusal === "overloaded" && switchModel()) retry();
  if (refusal === "usage-limit") {
    const resetsAt = Math.round(Date.now() / 1000) + 3600;
    print({
      type: "rate_limit_event",
      rate_limit_info: { status: "rejected", rateLimitType: "five_hour", resetsAt },
    });
  }
  return new Failure(text);
}

export function printRetry(
  error: string,
  error_status: number | undefined,
  attempt: number,
  max_retries = MAX_RETRIES,
): void {
  print({
    type: "system",
    subtype: "api_retry",
    error,
    error_status,
    retry_delay_ms: 1000,
    attempt,
    max_retries,
  });
}

/**
 * Claude tells each failure twice. This prints it in the form of an answer, and returns the fields that tell
 * it in the turn's result.
 */
export function reportFailure({ message: text }: Failure): object {
  const {
    error = "unknown",
    status,
    type,
  } = Object.values(API_ERRORS).find((known) => known.text === text) ?? {};
  const facts = { api_error_status: status, api_error_type: type };
  const message = { model: "<synthetic>", content: [{ type: "text", text }] };
  print({ type: "assistant", message, error, is_api_error_message: true, ...facts });
  return { is_error: true, result: text, ...facts };
}
