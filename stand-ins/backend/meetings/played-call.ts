/** A call that the stand-in hears because a scenario says so. */
import type { BackendEvent, MeetingSighting } from "../../../src/common/contract/records/backend.ts";
import type { MeetingDetail, TranscriptLine } from "../../../src/common/contract/records/meetings.ts";

export interface PlayedCall extends Pick<MeetingSighting, "app" | "label" | "bounds"> {
  /**
   * How long after the scenario is read the call is noticed. Without this, it is heard only by a recording
   * that the user starts.
   */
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

/**
 * Sends a line's words as they are spoken, and hands over the whole line at its end. Returns what ends the playing: a
 * line that is being spoken is kept as far as it came.
 */
export function playLines(
  lines: readonly PlayedLine[],
  emit: (event: BackendEvent) => void,
  heard: (line: TranscriptLine) => void,
): () => void {
  const timers: NodeJS.Timeout[] = [];
  const spoken = new Map<PlayedLine, TranscriptLine>();
  const at = (ms: number, run: () => void) => timers.push(setTimeout(run, ms));

  function end(line: PlayedLine): void {
    const said = spoken.get(line);
    if (!said) return;
    spoken.delete(line);
    emit({ type: "meeting_partial", track: said.track, text: "" });
    heard(said);
  }

  for (const line of lines) {
    const { speaker, atMs, lastsMs, text, translation } = line;
    const track = speaker === "You" ? "mic" : "sys";
    const words = text.split(" ");
    const steps = Math.max(1, Math.min(words.length, Math.floor(lastsMs / WORD_STEP_MS)));
    for (let step = 1; step <= steps; step++)
      at(atMs + ((step - 1) / steps) * lastsMs, () => {
        const soFar = words.slice(0, Math.ceil((words.length * step) / steps)).join(" ");
        spoken.set(line, {
          t_start_ms: atMs,
          t_end_ms: atMs + (step / steps) * lastsMs,
          track,
          speaker: track === "mic" ? "" : speaker,
          text: soFar,
          ...(translation && step === steps && { translation }),
        });
        emit({ type: "meeting_partial", track, text: soFar });
      });
    at(atMs + lastsMs, () => end(line));
  }
  return () => {
    timers.forEach(clearTimeout);
    for (const line of [...spoken.keys()]) end(line);
  };
}
