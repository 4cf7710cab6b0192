/** The bytes of a sound file, from samples of 16 bits in one channel. */
export function wavFile(samples: Buffer, rate: number): Buffer {
  const words = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
  const halves = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer);
  const chunk = (name: string, ...parts: Buffer[]) => {
    const content = Buffer.concat(parts);
    return Buffer.concat([Buffer.from(name), words(content.length), content]);
  };
  const format = chunk("fmt ", halves(1, 1), words(rate, rate * 2), halves(2, 16));
  return chunk("RIFF", Buffer.from("WAVE"), format, chunk("data", samples));
}
