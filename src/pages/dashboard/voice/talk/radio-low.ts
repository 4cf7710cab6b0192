/** The radio and a podcast step down while somebody talks, and come back once it has been quiet for a while. */
import type { TalkContext } from "./context.ts";

const DOWN_MS = 600;
const UP_MS = 3000;
const QUIET_MS = 8000;
/** A cough lowers them for less long. */
const NOISE_MS = 2000;

export interface RadioLow {
  /** Somebody talks, or makes a sound that may turn out to be words. */
  talkGoing(bySound: boolean): void;
  /** Asked after each event: arms the wait for quiet when nobody talks. */
  maybeOver(): void;
  /** The sound was no words. */
  wasNoise(): void;
  /** It was. */
  wasWords(): void;
  up(): void;
}

export function createRadioLow(talk: TalkContext): RadioLow {
  let isLow = false;
  /** Only a sound that is not yet known to be words has lowered it. */
  let lowForSound = false;
  let stopWait: (() => void) | null = null;

  function stopWaiting(): void {
    stopWait?.();
    stopWait = null;
  }

  const isTalking = () => talk.flags.listening || talk.flags.speaking || talk.flags.responding;

  function waitForQuiet(ms: number): void {
    if (!isLow || isTalking()) return;
    // Every event asks for the long wait, and none of them may lengthen one that runs.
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
