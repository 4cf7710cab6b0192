/** What the main process itself asks of the backend program. */
import type { BackendResult } from "../../common/contract/records/backend.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import type { BackendRequester } from "./backend-rpc.ts";
import type { PauseReason } from "./dictation-gate.ts";

const QUICK_MS = 1500;

export interface BackendCalls {
  /** A failed answer may carry the backend's own request to be restarted. */
  probeBackendHealth(): Promise<{ up: boolean; result: BackendResult }>;
  /** Rejects when the backend can't tell. That doesn't mean that a permission was denied. */
  backendPermissionStatus(): Promise<{ accessibility: boolean }>;
  setBackendActive(active: boolean, reason?: PauseReason): Promise<BackendResult>;
  /** Sending the key again ends a hold in progress. */
  setDictationKey(keycode: number): Promise<BackendResult>;
  /** The first start is what makes macOS ask for the Accessibility permission; a later one changes nothing. */
  startKeyListener(): Promise<BackendResult>;
  /** Opens the microphone's stream again, unless a recording runs. */
  refreshAudio(reason: "user" | "background"): Promise<BackendResult>;
  resumeModelDownload(): Promise<BackendResult>;
}

export function createBackendCalls(request: BackendRequester): BackendCalls {
  return {
    async probeBackendHealth() {
      const result = await request("GET", "/api/health", null, QUICK_MS);
      return { up: result.status === 200, result };
    },
    async backendPermissionStatus() {
      const { status, data } = await request("GET", "/api/permissions", null, QUICK_MS);
      const { accessibility } = fieldsOf(data);
      if (status !== 200 || typeof accessibility !== "boolean") {
        throw new Error("backend permission status unavailable");
      }
      return { accessibility };
    },
    setBackendActive: (active, reason = "paused") =>
      request("POST", `/api/active?active=${active}`, active ? null : { reason }, QUICK_MS),
    setDictationKey: (keycode) => request("POST", "/api/hotkey/trigger", { keycode }, QUICK_MS),
    startKeyListener: () => request("POST", "/api/hotkey/start", null, QUICK_MS),
    refreshAudio: (reason) => request("POST", "/api/audio/refresh", { reason }, 5000),
    resumeModelDownload: () => request("POST", "/api/model/download", null, 2000),
  };
}
