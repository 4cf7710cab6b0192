/**
 * Keeps the backend told whether one of the app's own text fields has the caret. The system names the app's window
 * wrongly, so the backend can't find out by itself, and would put the words on the card.
 */
import type { CancelTimer, Clock } from "../../base/clock.ts";

const RETRY_MS = [250, 500, 1000];

export interface FocusSync {
  update(isFocused: boolean): void;
  /** A backend that has just started knows nothing, and hears the latest value even when that is false. */
  setReady(isReady: boolean): void;
  stop(): void;
}

/** `send` resolves with true when the backend has taken the value. */
export function createFocusSync(clock: Clock, send: (isFocused: boolean) => Promise<boolean>): FocusSync {
  let wanted = false;
  /** Null when it can't be known, as after a failure: the value may have arrived, and only its answer was lost. */
  let known: boolean | null = null;
  let isReady = false;
  /** The number of the backend that runs now. An answer from an earlier one is void. */
  let generation = 0;
  let isSending = false;
  let failures = 0;
  let cancelRetry: CancelTimer | undefined;

  async function flush(): Promise<void> {
    if (!isReady || isSending || known === wanted) return;
    const [value, sentTo] = [wanted, generation];
    isSending = true;
    const isTaken = await send(value).catch(() => false);
    if (sentTo !== generation) return;
    isSending = false;
    known = isTaken ? value : null;
    if (isTaken || wanted !== value) {
      failures = 0;
      return flush();
    }
    const delay = RETRY_MS[failures++];
    if (delay) cancelRetry = clock.after(delay, () => void flush());
  }

  function startAnew(): void {
    cancelRetry?.();
    failures = 0;
    void flush();
  }

  return {
    update(isFocused) {
      wanted = isFocused;
      startAnew();
    },
    setReady(now) {
      if (!now) {
        generation++;
        isSending = false;
        known = null;
      }
      isReady = now;
      startAnew();
    },
    stop() {
      cancelRetry?.();
      isReady = false;
      generation++;
    },
  };
}
