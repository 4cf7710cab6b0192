import { request } from "./operations.ts";

export const memoryUsageOperations = {
  memoryUsage: request<[], MemoryUsage & { memoryPressure: "normal" | "warning" | "critical" }>(),
};

export type MemoryUsage =
  | {
      ok: true;
      totalBytes: number;
      appBytes: number;
      /** What the agents the app started take. */
      agentBytes: number;
      measure: "footprint" | "resident";
      processCount: number;
    }
  | { ok: false };
