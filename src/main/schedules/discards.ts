/**
 * Schedules that the user has removed and may still get back. They are off at once. The time runs here, since the window
 * in which Undo stands may be closed.
 */

import { UNDO_MS } from "../../common/contract/schedules.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import type { AgentSchedules } from "./schedules.ts";

interface DiscardParts {
  clock: Clock;
  schedules: Pick<AgentSchedules, "list" | "action">;
  /** Runs the work, and reports its fault instead of throwing it. */
  attempt(work: () => unknown): void;
}

export function createDiscards({ clock, schedules, attempt }: DiscardParts) {
  const held = new Map<string, { wasOn: boolean; cancel: CancelTimer }>();

  const isOn = (id: string) => schedules.list().some((schedule) => schedule.id === id && schedule.enabled);

  function remove(id: string): void {
    held.get(id)?.cancel();
    held.delete(id);
    // If the user has turned the schedule on again, it stays.
    attempt(() => isOn(id) || schedules.action(id, "remove"));
  }

  return {
    discard(id: string): void {
      if (held.has(id)) return;
      const wasOn = isOn(id);
      schedules.action(id, "pause");
      held.set(id, { wasOn, cancel: clock.after(UNDO_MS, () => remove(id)) });
    },
    keep(id: string): void {
      const { wasOn, cancel } = held.get(id) ?? {};
      cancel?.();
      held.delete(id);
      if (wasOn) schedules.action(id, "resume");
    },
    /** Removes all of them now, because the app quits. */
    finish(): void {
      for (const id of held.keys()) remove(id);
    },
  };
}
