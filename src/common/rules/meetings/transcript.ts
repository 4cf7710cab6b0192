/** A call's lines as a conversation: who speaks, and where one speaker's turn ends. */
import type { MeetingDetail, MeetingParticipant, TranscriptLine } from "../../contract/records/meetings.ts";
import { numberOf, textOf } from "../loose-json.ts";
import { meetingDuration } from "./formats.ts";

export const YOU = "You";
const UNKNOWN_VOICE = "Other participant";
const SAME_TURN_WITHIN_MS = 15_000;
const COLOURS = 6;

/** Lines of one speaker that follow each other closely. Times are from the recording's start. */
export interface MeetingTurn {
  label: string;
  /** The user's own side. */
  mic: boolean;
  name: string;
  start: number;
  end: number;
  lines: { start: number; text: string }[];
}

type Voices = Pick<MeetingDetail, "participants" | "speakers">;

export function meetingTurns(lines: readonly TranscriptLine[], data: Voices): MeetingTurn[] {
  const others = labelledParticipants(data);
  const onlyOther = others.length === 1 ? others[0]!.label : "";
  const turns: MeetingTurn[] = [];
  for (const line of lines) {
    const text = wordsOf(line);
    if (!text) continue;
    const mic = line.track === "mic";
    const label = mic ? YOU : line.speaker || onlyOther || UNKNOWN_VOICE;
    const start = numberOf(line.t_start_ms);
    const end = Math.max(start, numberOf(line.t_end_ms));
    const last = turns.at(-1);
    if (last?.label === label && last.mic === mic && start - last.end < SAME_TURN_WITHIN_MS) {
      last.lines.push({ start, text });
      last.end = Math.max(last.end, end);
    } else {
      const name = mic ? YOU : nameOf(label, data);
      turns.push({ label, mic, name, start, end, lines: [{ start, text }] });
    }
  }
  return turns;
}

/** One line of text for each line that holds words. */
export function transcriptText(data: Pick<MeetingDetail, "transcript"> & Voices): string {
  return (data.transcript ?? [])
    .flatMap((line) => {
      const text = wordsOf(line);
      const speaker = line.track === "mic" ? YOU : line.speaker ? nameOf(line.speaker, data) : UNKNOWN_VOICE;
      return text ? `[${meetingDuration(line.t_start_ms)}] ${speaker}: ${text}` : [];
    })
    .join("\n");
}

export function labelledParticipants({ participants }: Pick<MeetingDetail, "participants">) {
  return (participants ?? []).filter(({ label }) => label);
}

export interface SpeakerDisplay {
  name: string;
  /** The user has given or confirmed it. */
  named: boolean;
  /** The app's own guess. */
  inferred: boolean;
}

export function speakerDisplay({ label, display_name, named, source }: MeetingParticipant): SpeakerDisplay {
  const inferred = source === "inferred" && Boolean(display_name);
  return {
    name: display_name || label || "Speaker",
    named: named === true && Boolean(display_name) && source !== "inferred",
    inferred,
  };
}

/** Which of the six speaker colours a voice has, everywhere and in every meeting. */
export function speakerSlot(label: string): number {
  let sum = 0;
  for (let at = 0; at < label.length; at++) sum += label.charCodeAt(at);
  return sum % COLOURS;
}

function wordsOf({ text, translation }: TranscriptLine): string {
  return textOf(translation).trim() || textOf(text).trim();
}

/**
 * A label is whatever the backend has called a voice. It may be a word such as "constructor", which every
 * object has as a member.
 */
function nameOf(label: string, { speakers }: Voices): string {
  return (speakers && Object.hasOwn(speakers, label) && speakers[label]) || label;
}
