/** The time and the timers, passed in so that a test can advance them: see `test/clock.ts`. */
export interface Clock {
  now(): number;
  /**
   * For pauses and time limits in memory: a clock that nobody sets back or ahead. It tells no time of day, and means nothing
   * to the next start.
   */
  steady(): number;
  after(ms: number, run: () => void): CancelTimer;
  /** A repeating timer never keeps the process alive. */
  every(ms: number, run: () => void): CancelTimer;
}

/** Harmless when the timer has run or was cancelled before. */
export type CancelTimer = () => void;

export const systemClock: Clock = {
  now: () => Date.now(),
  steady: () => performance.timeOrigin + performance.now(),
  after(ms, run) {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  },
  every(ms, run) {
    const timer = setInterval(run, ms).unref();
    return () => clearInterval(timer);
  },
};

/** Whether `at` is less than `ms` ago. A time in the future isn't: the clock was set back since. */
export function isRecent({ now }: Pick<Clock, "now">, at: number, ms: number): boolean {
  const ago = now() - at;
  return ago >= 0 && ago < ms;
}

export function sleep(clock: Clock, ms: number): Promise<void> {
  return new Promise((resolve) => clock.after(ms, resolve));
}

/** The work's result, or `late` when the time is up first. The work itself goes on. */
export function within<Value, Late>(
  clock: Clock,
  ms: number,
  work: Promise<Value>,
  late: Late,
): Promise<Value | Late> {
  return new Promise((resolve, reject) => {
    const cancel = clock.after(ms, () => resolve(late));
    work.finally(cancel).then(resolve, reject);
  });
}
