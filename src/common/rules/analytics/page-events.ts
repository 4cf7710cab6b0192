import type { ProductEvent } from "./events.ts";

/** The events that a page may raise. All others are the main process's own to tell. */
const PAGE_EVENTS = [
  "screen_viewed",
  "feature_exposed",
  "settings_section_viewed",
  "whats_new_viewed",
  "usage_details_viewed",
  "workspace_layout_changed",
  "audio_player_changed",
  "notification_action_completed",
  "onboarding_started",
  "onboarding_step_viewed",
  "onboarding_step_completed",
  "dictation_chosen",
  "dictation_skipped",
  "permission_requested",
  "permission_granted",
  "permission_denied",
  "dictation_setup_blocked",
  "model_download_started",
  "model_download_completed",
  "model_download_failed",
  "model_download_retried",
  "project_created",
  "project_opened",
  "project_changed",
  "agent_message_queued",
  "agent_queue_changed",
  "agent_message_steered",
  "agent_mode_changed",
  "agent_question_answered",
  "agent_provider_limit_action_completed",
  "preview_opened",
  "preview_action_completed",
  "local_memory_viewed",
  "dictation_history_viewed",
  "dictation_history_searched",
  "dictation_history_action_completed",
  "file_transcription_action_completed",
  "meeting_opened",
  "meeting_tab_viewed",
  "meeting_action_completed",
  "calendar_viewed",
  "calendar_action_completed",
  "connector_catalog_viewed",
  "wren_talk_failed",
  "help_opened",
  "help_searched",
  "help_article_opened",
  "support_ticket_viewed",
] as const satisfies readonly ProductEvent[];

export type PageEvent = (typeof PAGE_EVENTS)[number];

const NAMES: ReadonlySet<unknown> = new Set(PAGE_EVENTS);

export function isPageEvent(name: unknown): name is PageEvent {
  return NAMES.has(name);
}
