/** Sound as agy takes it: one channel, 16,000 samples a second, each a 16-bit integer, the low byte first. */

export const BYTES_PER_SECOND = 32_000;

const FLOAT_BYTES = 4;

/** From the 32-bit floats that a page records. Throws for bytes that are no whole samples or hold no sound. */
export function floatToPcm(floats: Uint8Array): Buffer {
  if (floats.length % FLOAT_BYTES !== 0) throw new Error("Audio must contain complete float32 samples.");
  const samples = new DataView(floats.buffer, floats.byteOffset, floats.length);
  const pcm = Buffer.alloc(floats.length / 2);
  for (let at = 0; at < floats.length; at += FLOAT_BYTES) {
    const sample = samples.getFloat32(at, true);
    if (!Number.isFinite(sample)) throw new Error("Audio contains an invalid sample.");
    pcm.writeInt16LE(Math.round(Math.min(1, Math.max(-1, sample)) * 32_767), at / 2);
  }
  return pcm;
}
