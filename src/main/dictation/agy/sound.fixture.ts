/** Sound whose pitch tells whether it arrived whole. */

/** 16-bit samples of a sine. */
export function tone(ms: number, { hertz = 440, rate = 16_000 } = {}): Buffer {
  const samples = Int16Array.from({ length: (ms * rate) / 1000 }, (_, at) =>
    Math.round(Math.sin((2 * Math.PI * hertz * at) / rate) * 12_000),
  );
  return Buffer.from(samples.buffer);
}

/** A tone as a file that a browser can play in the place of a microphone. It begins again at its end. */
export function toneFile(ms: number, rate = 48_000): Buffer {
  const pcm = tone(ms, { rate });
  const head = Buffer.from("RIFF....WAVEfmt ....\x01\0\x01\0........\x02\0\x10\0data....", "latin1");
  for (const [at, value] of [
    [4, 36 + pcm.length],
    [16, 16],
    [24, rate],
    [28, rate * 2],
    [40, pcm.length],
  ] as const)
    head.writeUInt32LE(value, at);
  return Buffer.concat([head, pcm]);
}
