import { bridgeObject, lasting, packed, push } from "./operations.ts";
import type { BackendEvent, BackendRequest, BackendResult } from "./records/backend.ts";

/** The way to the backend program. It answers with a `BackendResult` whatever happens. */
export const zpBackend = bridgeObject(
  "zpBackend",
  ["dashboard", "onboarding", "card", "menubar", "overlay"],
  {
    request: packed(
      (method: string, path: string, body?: unknown, timeoutMs?: number): BackendRequest => ({
        method,
        path,
        body,
        timeoutMs,
      }),
    ).answers<BackendResult>(),
    onEvent: lasting(push<BackendEvent>()),
  },
);
