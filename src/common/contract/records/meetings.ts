/** Recorded meetings, as the backend program answers them. Older recordings lack some of the fields. */

/** One row of the list. A status that isn't known is a finished meeting's. */
export interface MeetingRow {
  id: string;
  title: string;
  summary?: string;
  status: MeetingStatus;
  /** Milliseconds since the epoch, or a date as text. */
  started_at: number | string;
  duration_ms: number;
  speaker_count?: number;
}

export type MeetingStatus = "recording" | "processing" | "failed" | "ready";

export interface MeetingDetail {
  meeting: Pick<MeetingRow, "id" | "title" | "status" | "started_at" | "duration_ms"> & {
    error?: string | null;
    user_notes?: string | null;
  };
  transcript?: TranscriptLine[];
  participants?: MeetingParticipant[];
  /** The name of each far-side voice, by its label. */
  speakers?: Record<string, string>;
  insights?: MeetingInsights | null;
  /** Paths of the sound files. `mix` holds both sides; older meetings have only the two tracks. */
  audio?: { mix?: string | null; mic?: string | null; sys?: string | null };
  capture?: {
    /** Whether the call's window was seen during the recording. */
    meeting_window?: boolean;
    name_reader_attached_at_ms?: number | null;
    name_reader_window?: string | null;
    meeting_window_title?: string | null;
  };
  /** How often a name was read off the call's window. */
  identity_observations?: number;
  calendar?: { meetUrl?: string; hangoutLink?: string; location?: string } | null;
}

/** One finished line, with times from the recording's start. */
export interface TranscriptLine {
  t_start_ms: number;
  t_end_ms?: number;
  /** "mic" is the user's own side; any other is the call's sound. */
  track: string;
  /** The label of a far-side voice. */
  speaker?: string | null;
  text: string;
  /** Shown in place of the text. */
  translation?: string | null;
}

/** A far-side voice. Its label stays the same across meetings. */
export interface MeetingParticipant {
  label: string;
  display_name?: string | null;
  named?: boolean;
  /** "inferred": worked out, and not yet confirmed by the user. */
  source?: string;
  /** The line that the name was heard in. */
  evidence?: string | null;
  earlier_meetings?: number;
}

export interface MeetingInsights {
  summary?: string;
  sections?: InsightSection[];
  /** Kept by older meetings, in place of sections. */
  decisions?: InsightPoint[];
  key_points?: InsightPoint[];
  next_steps?: (string | ActionItem)[];
  /** The texts of the tasks that are ticked. */
  done?: string[];
  /** When the user last changed it; 0 or missing when never. */
  edited_at?: number;
}

export interface InsightSection {
  title: string;
  bullets: InsightPoint[];
}

export type InsightPoint = string | { text: string; children?: string[] };

export interface ActionItem {
  task: string;
  owner?: string | null;
}

export interface MeetingSettings {
  /** Whether a call that starts is offered for recording. */
  detection?: "notify" | "off";
  setup_complete?: boolean;
  /** Why calls can't be noticed now. */
  detection_error?: string | null;
}

/** An upcoming meeting of a connected calendar. */
export interface CalendarMeeting {
  id: string;
  iCalUID: string;
  title: string;
  start: string;
  end: string | null;
  /** The video link, or empty. */
  meetUrl: string;
  accountEmail: string;
  /** Without the user and without rooms. */
  attendees: { name: string; email: string }[];
}
