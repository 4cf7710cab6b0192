import { request } from "./operations.ts";

export const memoryUsageOperations = {
  memoryUsage: request<[], MemoryUsage & { memoryPressure: "normal" | "warning" | "critical" }>(),
};

export type MemoryUsage =
  | {
      ok: true;
      totalBytes: number;
      appBytes: number;
      /** The memory of all agents that the app has started. */
      agentBytes: number;
      measure: "footprint" | "resident";
      processCount: number;
    }
  | { ok: false };
