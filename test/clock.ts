import { setImmediate } from "node:timers/promises";
import type { Clock } from "../src/main/base/clock.ts";

export interface TurnedClock extends Clock {
  /** Lets time pass. Timers run in their order, and what each sets off settles before the next one runs. */
  turn(ms: number): Promise<void>;
  /** How many timers wait. */
  waiting(): number;
}

interface Timer {
  at: number;
  period?: number;
  run(): void;
}

/** A clock that stands still until the test turns it. */
export function turnedClock(start = Date.UTC(2026, 0, 5, 9)): TurnedClock {
  const timers = new Set<Timer>();
  let now = start;

  function add(timer: Timer) {
    timers.add(timer);
    return () => void timers.delete(timer);
  }

  function nextUpTo(end: number): Timer | undefined {
    let next: Timer | undefined;
    for (const timer of timers) if (timer.at <= end && (!next || timer.at < next.at)) next = timer;
    return next;
  }

  return {
    now: () => now,
    steady: () => now,
    after: (ms, run) => add({ at: now + Math.max(0, ms), run }),
    every: (ms, run) => add({ at: now + ms, period: ms, run }),
    waiting: () => timers.size,
    async turn(ms) {
      const end = now + ms;
      await setImmediate();
      for (let timer = nextUpTo(end); timer; timer = nextUpTo(end)) {
        now = timer.at;
        if (timer.period) timer.at += timer.period;
        else timers.delete(timer);
        timer.run();
        await setImmediate();
      }
      now = end;
    },
  };
}
