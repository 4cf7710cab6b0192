/** Everything the backend reports passes here: the main process takes note first, then the pages hear it. */

import type { BackendEvent } from "../../common/contract/records/backend.ts";
import type { Listen } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { ErrorReports } from "../base/error-reports.ts";
import type { BackendNotices } from "./backend-notices.ts";

const DICTATION_RUNTIME_PHASES = new Set([
  "fn_detected",
  "hold_confirmed",
  "microphone_started",
  "microphone_failed",
  "fn_released",
]);

const MAIN_PROCESS_ONLY = new Set(["product_analytics", "agent_run_request", "focus_rect", "runtime_state"]);

/** What the backend is busy with, as far as its events have told. */
export interface BackendActivity {
  dictationState: string;
  meetingRecordingId: string | null;
  modelDownloadInProgress: boolean;
}

const AT_REST: BackendActivity = {
  dictationState: "idle",
  meetingRecordingId: null,
  modelDownloadInProgress: false,
};

export interface BackendEvents {
  broadcastBackendEvent(event: BackendEvent): void;
  activity(): Readonly<BackendActivity>;
  /** A backend that is gone will never report that its work has ended. */
  forgetActivity(): void;
  /** For the domains that act on an event. They hear it before any page does. */
  readonly onEvent: Listen<[event: BackendEvent]>;
}

export interface BackendEventParts {
  errors: Pick<ErrorReports, "breadcrumb">;
  notices: Pick<BackendNotices, "notifyRecordingInterrupted">;
  /** Whether a detected call may be offered for recording. */
  offersMeetings(): boolean;
  tellPages(event: BackendEvent): void;
}

export function createBackendEvents(parts: BackendEventParts): BackendEvents {
  const { breadcrumb } = parts.errors;
  const heard = new Signal<[BackendEvent]>();
  const activity = { ...AT_REST };

  function takeNote(event: BackendEvent): void {
    switch (event.type) {
      case "state":
        if (typeof event.state !== "string" || event.state === activity.dictationState) break;
        breadcrumb("dictation_state", { from: activity.dictationState, to: event.state });
        activity.dictationState = event.state;
        break;
      case "dictation":
        breadcrumb("dictation_completed");
        break;
      case "runtime_state":
        if (DICTATION_RUNTIME_PHASES.has(event.phase))
          breadcrumb("dictation_runtime", { phase: event.phase });
        break;
      case "meeting_started":
        activity.meetingRecordingId = event.meeting_id;
        break;
      case "meeting_stopped":
      case "meeting_failed":
        if (event.meeting_id === activity.meetingRecordingId) activity.meetingRecordingId = null;
        if (event.type === "meeting_failed" && event.stage === "capture")
          parts.notices.notifyRecordingInterrupted();
        break;
      case "model_progress":
        activity.modelDownloadInProgress = !event.done && !event.error;
        break;
    }
  }

  return {
    broadcastBackendEvent(event) {
      if (event.type === "meeting_detected" && !parts.offersMeetings()) return;
      takeNote(event);
      heard.emit(event);
      if (!MAIN_PROCESS_ONLY.has(event.type)) parts.tellPages(event);
    },
    activity: () => activity,
    forgetActivity: () => void Object.assign(activity, AT_REST),
    onEvent: heard.listen,
  };
}
