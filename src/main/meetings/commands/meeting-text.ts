/** A recorded meeting as an agent reads it. */

import {
  type Fields,
  fieldsOf,
  isFields,
  listOf,
  parseJson,
  textOf,
} from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";

const SHOWN_LINES = 300;

export interface MeetingFacts {
  id: string;
  title: string | null;
  started_at: number | null;
  duration_ms: number | null;
  status: string | null;
  error: string | null;
  user_notes: string | null;
  summary: string | null;
  far_speakers: number;
}

export interface NotesColumns {
  summary: string | null;
  sections_json: string | null;
  key_points_json: string | null;
  decisions_json: string | null;
  next_steps_json: string | null;
  done_json: string | null;
}

export interface LineColumns {
  t_start_ms: number | null;
  track: string | null;
  speaker: string | null;
  text: string | null;
  translation: string | null;
}

export interface Transcript {
  lines: LineColumns[];
  speakers: ReadonlyMap<string, string>;
}

export function lineOf(text: unknown): string {
  return oneLine(textOf(text));
}

export const titleOf = ({ title }: Pick<MeetingFacts, "title">): string =>
  lineOf(title) || "Untitled meeting";
export const shortId = ({ id }: Pick<MeetingFacts, "id">): string => id.slice(0, 8);

export function dateOf({ started_at }: Pick<MeetingFacts, "started_at">): string {
  if (!started_at || started_at < 0) return "unknown date";
  const form = {
    month: "short",
    day: "numeric",
    year: "numeric",
    hour: "numeric",
    minute: "2-digit",
  } as const;
  return lineOf(new Date(started_at).toLocaleString("en-US", form));
}

/** "Sep 9, 2026, 1:30 PM · 1 h 5 min · 3 speakers · ready" */
export function factsLine(meeting: MeetingFacts): string {
  const { far_speakers, status } = meeting;
  return [
    dateOf(meeting),
    durationOf(meeting),
    far_speakers > 0 ? `${far_speakers + 1} speakers` : "",
    lineOf(status) || "unknown",
  ]
    .filter(Boolean)
    .join(" · ");
}

/** Without a transcript, only what was noted. `notes` is null when nothing was ever written. */
export function meetingText(
  meeting: MeetingFacts,
  notes: NotesColumns | null,
  transcript: Transcript | null,
  { full = false } = {},
): string {
  const warning = warningOf(meeting);
  const text = [
    `# ${titleOf(meeting)}`,
    `${factsLine(meeting)} · id ${meeting.id}`,
    ...(warning ? ["", warning] : []),
    "",
    ...(notes
      ? notesLines(notes)
      : [
          `No insights have been generated for this meeting yet. ${
            transcript ? "The transcript follows." : "Run without --notes to read the transcript."
          }`,
          "",
        ]),
    ...(lineOf(meeting.user_notes) ? ["## Your notes", textOf(meeting.user_notes).trim(), ""] : []),
    ...(transcript ? transcriptLines(meeting.id, transcript, full) : []),
  ];
  return text.join("\n").trimEnd();
}

/** "[01:05] Dana: We ship on Friday." */
export function transcriptLine(line: LineColumns, speakers: ReadonlyMap<string, string>): string {
  const label = textOf(line.speaker).trim();
  const speaker = line.track === "mic" ? "You" : (speakers.get(label) ?? (label || "Other participant"));
  return `[${timeStamp(line.t_start_ms)}] ${speaker}: ${lineOf(line.translation) || lineOf(line.text)}`;
}

function transcriptLines(id: string, { lines, speakers }: Transcript, full: boolean): string[] {
  if (lines.length === 0) return ["## Transcript", "No transcript lines yet."];
  const shown = full ? lines : lines.slice(0, SHOWN_LINES);
  const rest = lines.length - shown.length;
  return [
    `## Transcript (${lines.length} ${lines.length === 1 ? "line" : "lines"})`,
    ...shown.map((line) => transcriptLine(line, speakers)),
    ...(rest > 0
      ? [
          `[Transcript continues: ${rest} more lines. Run "tamsel-meetings show ${id} --full" for all of it, or "tamsel-meetings search <words>" to find a moment.]`,
        ]
      : []),
  ];
}

function notesLines(notes: NotesColumns): string[] {
  const done = new Set(listIn(notes.done_json).filter((text) => typeof text === "string"));
  const actions = listIn(notes.next_steps_json).flatMap((step) => {
    const { task, owner } = typeof step === "string" ? { task: step, owner: "" } : fieldsOf(step);
    const words = lineOf(task);
    if (!words) return [];
    return `- [${done.has(words) ? "x" : " "}] ${words}${lineOf(owner) ? ` · ${lineOf(owner)}` : ""}`;
  });
  const sections = listIn(notes.sections_json)
    .filter(isFields)
    .map(({ title, bullets }) => ({ title: lineOf(title), points: pointLines(listOf(bullets)) }))
    .filter(({ title, points }) => title || points.length > 0);
  const summary = lineOf(notes.summary);
  const part = (heading: string, lines: string[]) =>
    lines.length > 0 ? [`## ${heading}`, ...lines, ""] : [];

  return [
    ...part("Summary", summary ? [summary] : []),
    ...part("Action items", actions),
    ...part("Key decisions", pointLines(listIn(notes.decisions_json))),
    ...part("Key points", pointLines(listIn(notes.key_points_json))),
    ...sections.flatMap(({ title, points }) => [`## ${title || "Notes"}`, ...points, ""]),
  ];
}

/** Depth is bounded because the column may hold anything. */
function pointLines(points: readonly unknown[], depth = 0): string[] {
  if (depth > 20) return [];
  return points.flatMap((point) => {
    if (typeof point === "string") return `${"  ".repeat(depth)}- ${lineOf(point)}`;
    const { text, children }: Fields = fieldsOf(point);
    const words = lineOf(text);
    return words ? [`${"  ".repeat(depth)}- ${words}`, ...pointLines(listOf(children), depth + 1)] : [];
  });
}

function listIn(column: string | null): readonly unknown[] {
  return listOf(parseJson(column ?? ""));
}

function warningOf({ status, error }: MeetingFacts): string {
  switch (status) {
    case "recording":
      return "Warning: this meeting is still recording. The transcript below is partial and there are no insights yet.";
    case "processing":
      return "Warning: this meeting is still being processed. The transcript may be incomplete and there are no insights yet.";
    case "failed":
      return `Warning: this recording failed${lineOf(error) ? ` (${lineOf(error)})` : ""}. Whatever was captured follows.`;
    default:
      return "";
  }
}

function durationOf({ duration_ms }: MeetingFacts): string {
  if (!duration_ms || duration_ms < 0) return "";
  const minutes = Math.round(duration_ms / 60_000);
  if (minutes === 0) return "under a minute";
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60];
  return [hours && `${hours} h`, rest && `${rest} min`].filter(Boolean).join(" ");
}

function timeStamp(ms: number | null): string {
  const seconds = Math.floor(Math.max(0, ms ?? 0) / 1000);
  const [hours, minutes, rest] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  return [...(hours ? [hours] : []), ...[minutes, rest].map((part) => String(part).padStart(2, "0"))].join(
    ":",
  );
}
