/**
 * The microphone runs from the press of the key, since agy needs a second or more until it listens. What was said by
 * then is kept, and reaches agy first.
 */
import type { Clock } from "../../base/clock.ts";
import { BYTES_PER_SECOND } from "../agy/pcm.ts";

/** Records in a page, which hands the sound over in blocks. */
export interface Microphone {
  start(): void;
  stop(): void;
}

const MAX_KEPT_BYTES = 20 * BYTES_PER_SECOND;

export function createRecorder(microphone: Microphone, clock: Pick<Clock, "now">) {
  let startedAt: number | null = null;
  let kept: Buffer[] = [];
  let listener: ((pcm: Buffer) => void) | null = null;

  return {
    /** Null while it doesn't record. */
    startedAt: () => startedAt,

    begin(): void {
      if (startedAt !== null) return;
      startedAt = clock.now();
      microphone.start();
    },

    end(): void {
      if (startedAt === null) return;
      startedAt = null;
      kept = [];
      listener = null;
      microphone.stop();
    },

    hear(pcm: Buffer): void {
      if (startedAt === null) return;
      if (listener) {
        listener(pcm);
        return;
      }
      kept.push(pcm);
      const bytes = () => kept.reduce((sum, block) => sum + block.length, 0);
      while (kept.length > 1 && bytes() > MAX_KEPT_BYTES) kept.shift();
    },

    /** Gives what was kept, and from now on each block as it comes. */
    streamTo(take: (pcm: Buffer) => void): void {
      listener = take;
      for (const pcm of kept) take(pcm);
      kept = [];
    },
  };
}
