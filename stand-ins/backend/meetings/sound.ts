/** Sound for a played call: each speaker hums at a pitch of their own while they would be speaking. */
import { writeFileSync } from "node:fs";
import type { TranscriptLine } from "../../../src/contract/records/meetings.ts";

const RATE = 8000;
const HEADER_BYTES = 44;

/** A mono WAV file with 16 bits a sample. */
export function writeHum(file: string, lines: readonly TranscriptLine[], durationMs: number): void {
  const count = Math.ceil((durationMs / 1000) * RATE);
  const samples = new Int16Array(count);
  for (const { t_start_ms, t_end_ms = t_start_ms, track, speaker } of lines) {
    const pitch = track === "mic" ? 150 : 190 + 25 * ((speaker ?? "").length % 5);
    const end = Math.min(count, Math.floor((t_end_ms / 1000) * RATE));
    for (let at = Math.floor((t_start_ms / 1000) * RATE); at < end; at++) {
      const seconds = at / RATE;
      const syllable = Math.sin(Math.PI * ((seconds * 4) % 1));
      samples[at] = 5000 * syllable * Math.sin(2 * Math.PI * pitch * seconds);
    }
  }
  const data = Buffer.from(samples.buffer);
  const header = Buffer.alloc(HEADER_BYTES);
  header.write("RIFF", 0);
  header.writeUInt32LE(HEADER_BYTES - 8 + data.length, 4);
  header.write("WAVEfmt ", 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(RATE, 24);
  header.writeUInt32LE(RATE * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write("data", 36);
  header.writeUInt32LE(data.length, 40);
  writeFileSync(file, Buffer.concat([header, data]));
}
