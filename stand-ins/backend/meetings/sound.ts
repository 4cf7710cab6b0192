/** Sound for a played call: each speaker hums at a pitch of their own while they would be speaking. */
import { writeFileSync } from "node:fs";
import type { TranscriptLine } from "../../../src/common/contract/records/meetings.ts";
import { wavFile } from "../../../src/main/base/files/wav-file.ts";

const RATE = 8000;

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
  writeFileSync(file, wavFile(Buffer.from(samples.buffer), RATE));
}
