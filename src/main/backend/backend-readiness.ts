import type { CancelTimer, Clock } from "../base/clock.ts";

export const HEALTH_TIMEOUT_S = 90;

/** Starts one probe a second until one succeeds or too many have failed. A slow probe doesn't delay the next. */
export function pollHealth(
  clock: Clock,
  probe: () => Promise<boolean>,
  done: (isUp: boolean) => void,
): CancelTimer {
  let attemptsLeft = HEALTH_TIMEOUT_S;
  let isOver = false;

  const cancelTimer = clock.every(1000, async () => {
    const isUp = await probe();
    if (isOver || (!isUp && --attemptsLeft > 0)) return;
    stop();
    done(isUp);
  });

  function stop(): void {
    isOver = true;
    cancelTimer();
  }
  return stop;
}
