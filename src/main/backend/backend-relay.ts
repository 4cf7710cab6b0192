/**
 * The pages' way to the backend program. One route needs more than passing on: the dictation key is only ever switched
 * on for a user who may dictate.
 */

import { zpBackend } from "../../common/contract/backend.ts";
import type { BackendResult } from "../../common/contract/records/backend.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import { messageOf, type PageRegistry } from "../base/page-registry.ts";
import type { BackendRequester } from "./backend-rpc.ts";
import type { DictationGate, PauseReason } from "./dictation-gate.ts";

export interface BackendRelayParts {
  request: BackendRequester;
  /** Windows only: answers the routes of the local dictation store, and null for any other. */
  dictationStore?:
    | ((method: string, path: string, body: unknown) => Promise<BackendResult | null>)
    | undefined;
  dictationGate(): Promise<Pick<DictationGate, "allowed" | "reason">>;
  /** Tells the backend to ignore the dictation key. Never rejects. */
  pauseDictationKey(reason: PauseReason): Promise<unknown>;
}

export function registerBackendRelay(registry: PageRegistry, parts: BackendRelayParts): void {
  const relay = createBackendRelay(parts);
  registry.handle(zpBackend.members.request, (_sender, call) => relay(call));
}

export type BackendRelay = (call: unknown) => Promise<BackendResult>;

const off = ["0", "false", "no", "off"];
const inactive: BackendResult = { status: 200, data: { active: false } };

export function createBackendRelay(parts: BackendRelayParts): BackendRelay {
  return async (call) => {
    const { method: givenMethod, path, body, timeoutMs: givenTimeout } = fieldsOf(call);
    const address = typeof path === "string" ? apiAddress(path) : null;
    if (typeof path !== "string" || !address) return { status: 0, error: "bad path" };

    const method = typeof givenMethod === "string" && givenMethod ? givenMethod.toUpperCase() : "GET";
    const timeoutMs = typeof givenTimeout === "number" && givenTimeout > 0 ? givenTimeout : undefined;
    try {
      const stored = await parts.dictationStore?.(method, path, body);
      if (stored) return stored;

      if (address.route === "/api/active") {
        if (method === "POST") return await switchDictationKey(address, body, timeoutMs);
        if (method === "GET") {
          const gate = await parts.dictationGate();
          if (!gate.allowed) {
            void parts.pauseDictationKey(gate.reason);
            return inactive;
          }
        }
      }

      return await parts.request(method, path, body, timeoutMs);
    } catch (error) {
      return { status: 0, error: messageOf(error) };
    }
  };

  async function switchDictationKey(
    address: { query: URLSearchParams },
    body: unknown,
    timeoutMs?: number,
  ): Promise<BackendResult> {
    const gate = await parts.dictationGate();
    const asked = address.query.get("active") ?? "true";
    const on = gate.allowed && !off.includes(asked.trim().toLowerCase());
    const sent = on ? body : { ...fieldsOf(body), reason: gate.reason };
    const result = await parts.request("POST", `/api/active?active=${on}`, sent, timeoutMs);
    return on || result.status === 200 ? result : inactive;
  }
}

/**
 * The route as the backend will read it, or null when it leads out of "/api/": "/api/../x" begins well and ends
 * elsewhere, and "/api/%61ctive" is another way to write a route with a gate.
 */
function apiAddress(path: string): { route: string; query: URLSearchParams } | null {
  const address = path.startsWith("/api/") ? URL.parse(path, "http://backend") : null;
  if (!address) return null;
  try {
    const route = decodeURIComponent(address.pathname);
    return route.startsWith("/api/") && !route.includes("/../")
      ? { route, query: address.searchParams }
      : null;
  } catch {
    return null;
  }
}
