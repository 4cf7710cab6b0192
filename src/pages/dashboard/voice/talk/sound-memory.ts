/** The last seconds of a microphone, at 16 kHz in one channel. */
export const RATE = 16_000;

const KEPT_SECONDS = 30;
const FRAME = (RATE * 30) / 1000;
/**
 * A frame at either end counts as quiet if it is below this share of the loudest frame, or below this level.
 */
const QUIET_SHARE = 0.1;
const QUIET_LEVEL = 0.004;
const SAMPLES_PER_MS = RATE / 1000;

export class SoundMemory {
  readonly #samples = new Int16Array(KEPT_SECONDS * RATE);
  /** The number of samples that were ever added. */
  #count = 0;
  #level = 0;

  add(batch: Float32Array): void {
    for (const value of batch)
      this.#samples[this.#count++ % this.#samples.length] = Math.max(-1, Math.min(1, value)) * 0x7fff;
    this.#level = Math.min(levelOf(batch, 1), 1);
  }

  nowMs = () => this.#count / SAMPLES_PER_MS;
  level = () => this.#level;

  /** What was said between two moments, without the quiet before and after it. */
  clip(fromMs: number, toMs: number): Int16Array {
    const oldest = Math.max(0, this.#count - this.#samples.length);
    const first = Math.max(Math.round(fromMs * SAMPLES_PER_MS), oldest);
    const last = Math.min(Math.round(toMs * SAMPLES_PER_MS), this.#count);
    const sound = Int16Array.from(
      { length: Math.max(0, last - first) },
      (_, at) => this.#samples[(first + at) % this.#samples.length]!,
    );
    return withoutQuietEnds(sound);
  }
}

function withoutQuietEnds(sound: Int16Array): Int16Array {
  const levels = Array.from({ length: Math.ceil(sound.length / FRAME) }, (_, at) =>
    levelOf(sound.subarray(at * FRAME, (at + 1) * FRAME), 0x7fff),
  );
  const least = Math.max(Math.max(...levels, 0) * QUIET_SHARE, QUIET_LEVEL);
  const isLoud = (level: number) => level >= least;
  const first = levels.findIndex(isLoud);
  if (first < 0) return sound.subarray(0, 0);
  return sound.subarray(first * FRAME, (levels.findLastIndex(isLoud) + 1) * FRAME);
}

function levelOf(samples: ArrayLike<number>, full: number): number {
  let sum = 0;
  for (let at = 0; at < samples.length; at++) sum += (samples[at]! / full) ** 2;
  return Math.sqrt(sum / (samples.length || 1));
}
