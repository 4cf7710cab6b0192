import type { CancelTimer, Clock } from "../../base/clock.ts";

/** Waking the process costs more than a look at a job, so all turns that wait look at the same moment. */
export function sharedTimer(clock: Clock, everyMs: number): (run: () => void) => CancelTimer {
  const runs = new Set<() => void>();
  let cancel: CancelTimer | undefined;
  return (run) => {
    runs.add(run);
    cancel ??= clock.every(everyMs, () => {
      for (const each of runs) each();
    });
    return () => {
      runs.delete(run);
      if (runs.size > 0) return;
      cancel?.();
      cancel = undefined;
    };
  };
}
