/** Sound whose pitch tells whether it arrived whole. */

/** 16-bit samples of a sine. */
export function tone(ms: number, { hertz = 440, rate = 16_000 } = {}): Buffer {
  const samples = Int16Array.from({ length: (ms * rate) / 1000 }, (_, at) =>
    Math.round(Math.sin((2 * Math.PI * hertz * at) / rate) * 12_000),
  );
  return Buffer.from(samples.buffer);
}
