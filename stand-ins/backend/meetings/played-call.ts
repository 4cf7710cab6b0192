/** A call that the stand-in hears because a scenario says so. */
import type { BackendEvent, MeetingSighting } from "../../../src/contract/records/backend.ts";
import type { MeetingDetail, TranscriptLine } from "../../../src/contract/records/meetings.ts";

export interface PlayedCall extends Pick<MeetingSighting, "app" | "label" | "bounds"> {
  /** It is noticed that long after the scenario is read. Without this, only a recording by hand hears it. */
  noticedAfterMs?: number;
  /** In the order of their times. After the last, the call is silent until somebody stops the recording. */
  lines: PlayedLine[];
  capture?: MeetingDetail["capture"];
}

export interface PlayedLine extends Pick<TranscriptLine, "text" | "translation"> {
  /** "You", or the label of a far-side voice. */
  speaker: string;
  /** From the start of the recording. */
  atMs: number;
  lastsMs: number;
}

const WORD_STEP_MS = 250;

/** Sends a line's words as they are spoken, and hands over the whole line at its end. Returns what ends the playing. */
export function playLines(
  lines: readonly PlayedLine[],
  emit: (event: BackendEvent) => void,
  heard: (line: TranscriptLine) => void,
): () => void {
  const timers: NodeJS.Timeout[] = [];
  const at = (ms: number, run: () => void) => timers.push(setTimeout(run, ms));
  for (const { speaker, atMs, lastsMs, text, translation } of lines) {
    const track = speaker === "You" ? "mic" : "sys";
    const words = text.split(" ");
    const steps = Math.max(1, Math.min(words.length, Math.floor(lastsMs / WORD_STEP_MS)));
    for (let step = 1; step <= steps; step++) {
      const spoken = words.slice(0, Math.ceil((words.length * step) / steps)).join(" ");
      at(atMs + ((step - 1) / steps) * lastsMs, () => emit({ type: "meeting_partial", track, text: spoken }));
    }
    at(atMs + lastsMs, () => {
      emit({ type: "meeting_partial", track, text: "" });
      heard({
        t_start_ms: atMs,
        t_end_ms: atMs + lastsMs,
        track,
        speaker: track === "mic" ? "" : speaker,
        text,
        ...(translation && { translation }),
      });
    });
  }
  return () => timers.forEach(clearTimeout);
}
