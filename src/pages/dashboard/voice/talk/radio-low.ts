/**
 * Lowers the radio and a podcast while somebody talks, and raises them again when it has been quiet for a
 * while.
 */
import type { TalkContext } from "./context.ts";

const DOWN_MS = 600;
const UP_MS = 3000;
const QUIET_MS = 8000;
/** After a cough or another sound without words, they come back sooner. */
const NOISE_MS = 2000;

export interface RadioLow {
  /** Called when somebody talks, or makes a sound that may turn out to be words. */
  talkGoing(bySound: boolean): void;
  /** Called after each event. If nobody talks, the wait for quiet begins. */
  maybeOver(): void;
  /** Called when the sound held no words. */
  wasNoise(): void;
  /** Called when the sound held words. */
  wasWords(): void;
  up(): void;
}

export function createRadioLow(talk: TalkContext): RadioLow {
  let isLow = false;
  /** Whether only a sound has lowered them so far, of which nobody knows yet whether it holds words. */
  let lowForSound = false;
  let stopWait: (() => void) | null = null;

  function stopWaiting(): void {
    stopWait?.();
    stopWait = null;
  }

  const isTalking = () => talk.flags.listening || talk.flags.speaking || talk.flags.responding;

  function waitForQuiet(ms: number): void {
    if (!isLow || isTalking()) return;
    // Every event asks for the long wait. A wait that is already running must not become longer by that.
    if (stopWait && ms === QUIET_MS) return;
    stopWaiting();
    stopWait = talk.parts.clock.after(ms, () => {
      stopWait = null;
      if (!isTalking()) up();
    });
  }

  function up(): void {
    stopWaiting();
    lowForSound = false;
    if (!isLow) return;
    isLow = false;
    talk.host()?.radioLow(false, UP_MS);
  }

  return {
    talkGoing(bySound) {
      stopWaiting();
      if (!bySound) lowForSound = false;
      if (isLow) return;
      isLow = true;
      lowForSound = bySound;
      talk.host()?.radioLow(true, DOWN_MS);
    },
    maybeOver: () => waitForQuiet(QUIET_MS),
    wasNoise() {
      if (lowForSound) waitForQuiet(NOISE_MS);
    },
    wasWords() {
      lowForSound = false;
    },
    up,
  };
}
