/** What the backend program answers and reports, as the main process and the pages read it. */

import type { Rect } from "./geometry.ts";

/**
 * The answer to every backend request. Status 0 means the backend was out of reach, and `error` says why.
 * A refusal carries its reason in `data`, as a `BackendRefusal`.
 */
export interface BackendResult<Data = unknown> {
  status: number;
  data?: Data;
  error?: string;
}

export interface BackendRefusal {
  detail: string;
}

export interface BackendRequest {
  method: string;
  path: string;
  body?: unknown;
  timeoutMs?: number;
}

export type BackendEvent =
  | BackendStatusEvent
  | DictationEvent
  | MeetingEvent
  | AgentNudge
  | { type: "mic_level_adjusted"; reason: string; from: number; to: number }
  | { type: "mic_level_paused"; detail: string }
  | { type: "model_progress"; done?: boolean; error?: string }
  | { type: "transcription_complete" }
  | { type: "diagnostic_ready" }
  | MainProcessEvent
  | UnlistedEvent;

/** Made by the main process from the state of the backend's process. */
export type BackendStatusEvent =
  | { type: "backend_ready" }
  | { type: "backend_offline" }
  | { type: "backend_starting"; message: string }
  | { type: "backend_recovering"; message: string };

export type DictationState = "idle" | "recording" | "locked" | "transcribing" | "model_loading";

export type DictationEvent =
  | { type: "state"; state: DictationState }
  | { type: "level"; value: number }
  | { type: "mic_silence"; active: boolean }
  | { type: "transcript_partial"; text: string }
  | ({ type: "dictation" } & DictationRow)
  | { type: "no_target"; text: string; words: number; duration_sec: number; reason: NoTargetReason }
  | {
      type: "dictionary_learned";
      terms?: string[];
      term?: string;
      ids?: number[];
      /** False: nothing is to be shown. */
      showNotice?: boolean;
      field_rect?: Rect;
    }
  /** With `windowsDictation`, the message is a sentence to show. */
  | { type: "error"; reason?: string; message?: string; windowsDictation?: boolean }
  | HotkeyCapture;

export type NoTargetReason = "delivery_timeout" | "permissions" | "failed";

/** The key pressed while a new dictation key is recorded; `id` is what the recording was started with. */
export interface HotkeyCapture {
  type: "hotkey_capture";
  id: string;
  keycode?: number;
  error?: string;
}

/** One dictation, as History lists it. */
export interface DictationRow {
  id: number;
  created_at: string;
  raw: string;
  formatted: string;
  duration_sec: number;
  words: number;
  used_llm: boolean | number;
  formatter_route: "llm" | "fast" | "none" | "agy";
  route_reason: string;
  format_ms: number;
  fast_candidate: string;
  llm_output: string;
  total_ms: number | null;
  release_to_paste_ms: number | null;
  screen_context_status: string;
  screen_context_candidates: number;
}

export type MeetingEvent =
  | MeetingSighting
  | { type: "meeting_started" | "meeting_stopped" | "meeting_ready"; meeting_id: string; call_id?: string }
  | {
      type: "meeting_failed";
      meeting_id: string;
      call_id?: string;
      /** "capture": the recording itself broke off. */
      stage?: string;
      detail?: string;
    }
  /** The unfinished line of one track: "mic", or the call's own sound. */
  | { type: "meeting_partial"; track: string; text: string }
  | { type: "meeting_line"; meeting_id: string }
  | { type: "meeting_problem" | "meeting_detection_unavailable" | "meeting_names_failed"; detail?: string }
  | { type: "meeting_capture_finalized" }
  | { type: "meeting_insights_ready"; meeting_id: string }
  | { type: "meeting_insights_failed"; meeting_id: string; detail?: string }
  | { type: "meeting_names_ready"; meeting_id: string; count: number };

/** A call the backend has noticed and that could be recorded. */
export interface MeetingSighting {
  type: "meeting_detected";
  id: string;
  app: string;
  label: string;
  /**
   * x, y, width and height of the call's window on the screen. Missing when the backend only saw that an app
   * uses the microphone.
   */
  bounds?: [x: number, y: number, width: number, height: number];
  mic_key?: string;
}

/** An agent that finished or waits for the user. The app's own chats and schedules raise it too. */
export interface AgentNudge {
  type: "agent_nudge";
  source?: string;
  target_id?: string;
  reason?: "finished" | "question" | "approval" | "tool_permission" | "confirmation" | "yes_no";
  outcome?: "done" | "needs-you" | "failed" | "missed";
  title?: string;
  app_name?: string;
  window_title?: string;
  reminder?: boolean;
  popup?: boolean;
  sound?: boolean;
  window_bounds?: [x: number, y: number, width: number, height: number];
  task?: string;
  bundle_id?: string;
}

/** Events the main process keeps to itself. */
export type MainProcessEvent =
  | { type: "runtime_state"; phase: string }
  | FocusRectEvent
  | { type: "agent_run_request"; request_id: string; kind?: string; prompt?: string }
  | {
      type: "product_analytics";
      name: string;
      props?: Record<string, unknown>;
      insert_id?: string;
      occurred_at?: number;
    };

/** Where the text cursor is. An older backend sends the bare rectangle instead of the named ones. */
export interface FocusRectEvent extends Partial<Rect> {
  type: "focus_rect";
  focused?: boolean;
  field?: Rect;
  window?: Rect;
}

/**
 * An event of a type that this app doesn't know yet. Pages receive it all the same. One made-up word stands
 * for all such types, since `string` would keep the compiler from telling the known events apart by `type`.
 */
export interface UnlistedEvent {
  type: "unlisted";
}

/** Whether there are nudges at all, whether they show a card, and whether they play a sound. */
export interface NotificationSwitches {
  enabled: boolean;
  popup: boolean;
  sound: boolean;
}
