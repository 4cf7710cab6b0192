/** The two tones of a nudge, made from their notes. */
import { wavFile } from "../base/files/wav-file.ts";

const RATE = 24_000;
const RING_SECONDS = 0.55;
const VOLUME = 0.28;

/** Each note is [hertz, when it is struck in seconds]. Finished work settles downward, and a request rises. */
const TONES = {
  done: [
    [784, 0],
    [523.25, 0.12],
  ],
  request: [
    [659.25, 0],
    [659.25, 0.11],
    [987.77, 0.22],
  ],
} satisfies Record<string, [number, number][]>;

export type ToneKind = keyof typeof TONES;

export const soundKindForReason = (reason: unknown): ToneKind => (reason === "finished" ? "done" : "request");

/** The bytes of a WAV file. */
export function toneOf(kind: ToneKind): Buffer {
  const notes = TONES[kind];
  const samples = new Int16Array(Math.round((notes.at(-1)![1] + RING_SECONDS) * RATE)).map((_, at) => {
    const level = notes.reduce((sum, [hertz, struck]) => sum + bell(hertz, at / RATE - struck), 0);
    return level * VOLUME * 0x7fff;
  });
  return wavFile(Buffer.from(samples.buffer), RATE);
}

function bell(hertz: number, seconds: number): number {
  if (seconds < 0 || seconds > RING_SECONDS) return 0;
  const turn = 2 * Math.PI * hertz * seconds;
  // A note that began or ended at full strength would click.
  const strength = Math.min(1, seconds / 0.004) * (1 - seconds / RING_SECONDS) ** 3;
  return strength * (Math.sin(turn) + 0.2 * strength * Math.sin(2 * turn));
}
