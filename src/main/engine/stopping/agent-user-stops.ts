import type { Clock } from "../../base/clock.ts";

const KEEP_MS = 6 * 3_600_000;
const MAX_ENTRIES = 500;

export type UserStops = ReturnType<typeof createUserStops>;

/**
 * Which background agents the user ended. A CLI says "stopped" of those and of ones it gave up on alike, and without
 * the mark a resumed turn would have their work done again.
 */
export function createUserStops(clock: Clock) {
  /** When each task was marked, oldest first. */
  const marks = new Map<string, number>();
  const expired = (at: number) => clock.steady() - at > KEEP_MS;

  return {
    /** Call this before the stop is sent: the CLI may report the agent's end before it answers. */
    markUserStop(taskId: string): void {
      if (!taskId) return;
      marks.delete(taskId);
      marks.set(taskId, clock.steady());
      for (const [id, at] of marks) if (expired(at) || marks.size > MAX_ENTRIES) marks.delete(id);
    },
    /** Call this when the stop has failed. */
    clearUserStop(taskId: string): void {
      marks.delete(taskId);
    },
    wasUserStop(taskId: string): boolean {
      const at = marks.get(taskId);
      if (at !== undefined && expired(at)) marks.delete(taskId);
      return marks.has(taskId);
    },
  };
}
