/** The system never says when the user has granted something in its settings, so it is asked again for a while. */
import type { CancelTimer, Clock } from "../base/clock.ts";

const POLL_MS = 1000;
const GIVE_UP_MS = 3 * 60_000;

export interface AccessWatch {
  /** Harmless while it runs already. */
  start(): void;
  stop(): void;
}

export function createAccessWatch(
  clock: Clock,
  isGranted: () => boolean | Promise<boolean>,
  granted: () => void,
): AccessWatch {
  let cancel: CancelTimer | undefined;
  let isAsking = false;

  function stop(): void {
    cancel?.();
    cancel = undefined;
  }

  function start(): void {
    if (cancel) return;
    const until = clock.now() + GIVE_UP_MS;
    cancel = clock.every(POLL_MS, async () => {
      if (clock.now() > until) return stop();
      if (isAsking) return;
      isAsking = true;
      const answer = await Promise.resolve(isGranted()).catch(() => false);
      isAsking = false;
      if (!answer || !cancel) return;
      stop();
      granted();
    });
  }

  return { start, stop };
}
