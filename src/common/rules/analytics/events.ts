/**
 * Every product event that exists, with the properties it may carry beside the common ones. To add an event,
 * write its line here: the compiler then knows its name. What isn't listed here never leaves the computer.
 */

/** All events, by the feature that they belong to. */
const EVENTS_OF = {
  app: {
    app_launched: "launch_reason osVersion architecture",
    app_first_launch: "appVersion os osVersion",
    app_opened: "",
    app_session_started: "",
    app_session_summary: "active_ms interaction_count core_action_count checkpoint_index end_reason",
    app_click: "control element context interactive",
    app_error: "fatal",
    app_recovery_completed: "component",
    screen_viewed: "screen previous_screen",
    feature_exposed: "feature_id eligibility",
    settings_section_viewed: "section",
    setting_changed: "setting_key value_enum enabled",
    notification_presented: "notification_kind channel",
    notification_action_completed: "notification_kind channel operation",
    whats_new_viewed: "",
    usage_details_viewed: "report_kind",
    workspace_layout_changed: "operation pane_count enabled",
    audio_player_changed: "operation station_category",
  },
  account: {
    signup_started: "method",
    signup_code_sent: "method",
    signup_failed: "method",
    signin_started: "method",
    signin_completed: "method is_new_account",
    signin_failed: "method",
    password_reset_requested: "method",
    password_reset_completed: "method",
    signout_completed: "",
    account_delete_requested: "",
    account_delete_completed: "",
    account_delete_failed: "",
  },
  onboarding: {
    onboarding_started: "flow_version",
    onboarding_step_viewed: "step step_index flow_version",
    onboarding_step_completed: "step flow_version",
    onboarding_completed: "dictation notifications",
    dictation_chosen: "",
    dictation_skipped: "",
    permission_requested: "which",
    permission_granted: "which",
    permission_denied: "which status",
    dictation_setup_blocked: "",
    model_download_started: "model_role cached attempt_count",
    model_download_completed: "model_role cached sizeMB durationSec gpu",
    model_download_failed: "model_role attempt_count",
    model_download_retried: "model_role attempt_count",
  },
  updates: {
    app_update_available: "version_to update_channel",
    app_update_download_started: "version_to",
    app_update_download_completed: "version_to",
    app_update_install_started: "version_to",
    app_update_installed: "version_from version_to",
    app_update_failed: "version_to",
  },
  agents: {
    agent_cli_install_started: "",
    agent_cli_install_completed: "version_to",
    agent_cli_install_failed: "version_to",
    agent_cli_update_completed: "version_from version_to",
    agent_cli_update_failed: "version_from version_to",
    agent_login_started: "",
    agent_login_failed: "",
    agent_logout_completed: "",
    agent_profile_changed: "operation",
    agent_account_added: "profile_count",
    agent_turn_submitted: "attachment_count auto",
    agent_turn_started: "attachment_count auto",
    agent_first_output_received: "attachment_count auto time_to_first_output_ms",
    agent_tool_completed: "tool_category success",
    agent_skill_used: "skill_category",
    agent_turn_retried: "attachment_count auto attempt_count",
    agent_provider_limit_reached: "attachment_count auto reason recoverable",
    agent_provider_limit_action_completed: "operation success",
    ...turnEndings(),
    agent_model_changed: "role auto",
    agent_mode_changed: "previous_mode",
    agent_auto_model_decided: "role success changed reason",
    agent_message_queued: "queue_depth",
    agent_message_steered: "queue_depth",
    agent_queue_changed: "operation queue_depth",
    agent_question_answered: "question_type",
    agent_review_started: "auto",
    agent_review_completed: "verdict issue_count",
    agent_review_failed: "cancelled",
    agent_plan_changed: "operation step_count completed_count",
    agent_repeat_changed: "operation schedule_count",
    agent_repeat_run_started: "",
    agent_repeat_run_completed: "success",
    chat_created: "",
    chat_opened: "is_resumed",
    chat_changed: "operation",
    agent_chat_rewound: "operation",
    agent_context_changed: "operation context_kind",
    agent_attachment_added: "attachment_type file_type size_bucket attachment_count",
    agent_chat_exported: "",
    files_changed_viewed: "",
    terminal_opened: "operation",
    terminal_session_summary: "active_ms checkpoint_index",
  },
  projects: {
    project_created: "operation project_count uses_worktree",
    project_changed: "operation project_count uses_worktree",
    project_opened: "",
    project_environment_changed: "operation secret",
    worktree_create_started: "",
    worktree_created: "",
    worktree_create_failed: "",
  },
  memory: {
    shared_memory_retrieved: "result_count",
    shared_memory_opened: "item_count",
    shared_memory_changed: "operation memory_kind item_count",
    shared_memory_index_completed: "item_count success",
    local_memory_viewed: "",
    local_memory_searched: "result_count",
    local_memory_question_completed: "success",
  },
  jobs: {
    job_started: "job_kind keep_running",
    job_ready: "job_kind",
    job_completed: "job_kind verify_passed",
    job_failed: "job_kind",
    job_cancelled: "job_kind reason",
  },
  preview: {
    preview_opened: "preview_type",
    preview_action_completed: "operation file_type preview_type",
    browser_automation_completed: "operation success",
  },
  dictation: {
    dictation_started: "input_mode language",
    dictation_paste_completed:
      "words release_to_paste_ms delivery_status delivery_method target_app_category",
    dictation_completed: "words durationSec input_mode language processing_kind",
    dictation_correction_detected: "edited_word_count source_kind",
    dictation_empty_or_failed: "reason words durationSec",
    dictation_cancelled: "reason durationSec",
    first_dictation_completed: "",
    dictation_enabled: "",
    dictation_disabled: "",
    dictation_recovery_shown: "reason words",
    dictation_recovery_used: "operation words success",
    dictation_history_viewed: "operation",
    dictation_history_searched: "result_count",
    dictation_history_action_completed: "operation item_count",
    global_dictionary_changed: "operation item_count source_kind",
    file_transcription_started: "file_type size_bucket",
    file_transcription_completed: "file_type words",
    file_transcription_failed: "file_type",
    file_transcription_cancelled: "file_type",
    file_transcription_action_completed: "operation item_count",
  },
  meetings: {
    meeting_opened: "has_transcript has_insights",
    meeting_tab_viewed: "tab",
    meeting_action_completed: "operation export_format item_count",
    meeting_record_prompt_decided: "decision",
    meeting_transcription_completed: "words",
    meeting_recording_completed: "durationSec",
    meeting_recording_failed: "reason",
    meeting_insights_completed: "success",
    meeting_agent_read_completed: "operation",
    calendar_viewed: "item_count",
    calendar_action_completed: "operation success",
  },
  connectors: {
    connector_catalog_viewed: "item_count",
    connector_connection_started: "provider_id auth_type",
    connector_connected: "provider_id auth_type connection_count",
    connector_connection_failed: "provider_id auth_type cancelled",
    connector_changed: "operation connection_count",
    connector_access_changed: "scope operation connection_count",
    connector_tool_started: "provider_id operation_kind",
    connector_tool_completed: "provider_id operation_kind",
    connector_tool_failed: "provider_id operation_kind",
    connector_tool_retried: "provider_id operation_kind attempt_count",
  },
  wren: {
    wren_talk_started: "wren_model wren_voice",
    wren_talk_ended: "action_count answer_count cost_usd reason",
    wren_talk_failed: "",
    wren_action_completed: "wren_action success",
  },
  remote: {
    remote_access_enabled: "",
    remote_access_failed: "",
    remote_access_changed: "operation",
    remote_session_connected: "browser_category",
    remote_pairing_requested: "browser_category",
    remote_pairing_decided: "decision",
    remote_action_completed: "operation",
    remote_session_summary: "interaction_count checkpoint_index",
  },
  support: {
    help_opened: "",
    help_searched: "result_count",
    help_article_opened: "article_category",
    support_ticket_viewed: "status",
    support_ticket_created: "priority category attached",
    support_ticket_failed: "",
    support_logs_sent: "files bytes",
  },
} as const;

/** What any event may carry. */
const COMMON =
  "schema_version app_version platform release_environment source surface trigger feature operation_id entry_point " +
  "project_ref chat_ref cli model_id mode effort duration_ms stage error_code";

type Features = typeof EVENTS_OF;
export type FeatureName = keyof Features;
export type ProductEvent = { [Feature in FeatureName]: keyof Features[Feature] }[FeatureName];

interface EventRule {
  feature: string;
  allowed: ReadonlySet<string>;
}

const RULES = new Map<string, EventRule>(
  Object.entries(EVENTS_OF).flatMap(([feature, events]) =>
    Object.entries(events).map(([name, own]): [string, EventRule] => [
      name,
      { feature, allowed: new Set(`${COMMON} ${own}`.split(" ")) },
    ]),
  ),
);

export const FEATURES: ReadonlySet<string> = new Set(Object.keys(EVENTS_OF));

export function eventRule(name: string): EventRule | undefined {
  return RULES.get(name);
}

export function isProductEvent(name: unknown): name is ProductEvent {
  return typeof name === "string" && RULES.has(name);
}

/** The three events for the end of a turn carry the same counts. */
function turnEndings() {
  const counts =
    "attachment_count auto has_output tool_call_count input_tokens output_tokens cache_read_tokens cost_known cost_usd";
  return { agent_turn_completed: counts, agent_turn_failed: counts, agent_turn_cancelled: counts };
}
