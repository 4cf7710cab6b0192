/** What a failed health probe means. A restart costs half a minute of loading models, so it is the last resort. */
import type { BackendResult } from "../../common/contract/records/backend.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";

/** A heartbeat of exactly this age is still fresh. */
export const BACKEND_HEARTBEAT_STALE_MS = 12_000;

const ACTIVE_DICTATION_STATES = new Set(["recording", "locked", "transcribing"]);

export interface HealthFacts {
  processAlive: boolean;
  dictationState: string;
  /** Null when this child has never sent one. */
  heartbeatAgeMs: number | null;
}

export type HealthClass = "process_dead" | "dictation_active" | "backend_busy" | "heartbeat_stale";

export function classifyHealthFailure({
  processAlive,
  dictationState,
  heartbeatAgeMs,
}: HealthFacts): HealthClass {
  if (!processAlive) return "process_dead";
  if (ACTIVE_DICTATION_STATES.has(dictationState)) return "dictation_active";
  return heartbeatAgeMs !== null && heartbeatAgeMs <= BACKEND_HEARTBEAT_STALE_MS
    ? "backend_busy"
    : "heartbeat_stale";
}

/** The reason for which the backend itself asks to be restarted; null when it doesn't. */
export function requestedRestartReason({ data }: BackendResult): string | null {
  const { restartRequired, runtime } = fieldsOf(data);
  if (restartRequired !== true) return null;
  return String(fieldsOf(runtime).reason || "runtime requested restart").slice(0, 160);
}
