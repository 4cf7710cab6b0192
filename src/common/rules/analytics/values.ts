/**
 * What the value of a property may be. Names, counts and kinds pass; a sentence, a path or a name that somebody chose
 * never does, whoever hands it over.
 */
import { type Fields, fieldsOf } from "../loose-json.ts";
import { eventRule, FEATURES } from "./events.ts";

const MOST_PROPERTIES = 24;
const LONGEST_TEXT = 80;

const WREN_VOICES = "marin cedar alloy ash ballad coral echo sage shimmer verse";
const WREN_MODELS = "gpt-realtime-mini gpt-realtime-2.1-mini gpt-realtime-2.1";
const SCREENS = "home agents dictation meetings connectors settings help memory";

/** A text under one of these names is kept only when it is one of the words. */
const WORDS: Record<string, string> = {
  // The analytics service knows no other desktop, so "macos" stands for all of them.
  platform: "macos web server",
  release_environment: "production development test",
  source: "desktop_app dictation_backend cloud_backend web remote",
  surface: "dashboard onboarding tray overlay cli phone web server preview settings card menubar",
  trigger: "user phone schedule background_continuation agent server check",
  cli: "claude codex agy grok muse kimi opencode",
  method: "email google",
  mode: "build planner plan engineer concise default signup login reset sso",
  previous_mode: "build planner",
  role: "coder reviewer",
  effort: "none minimal low medium high xhigh max ultra",
  wren_model: WREN_MODELS,
  wren_voice: WREN_VOICES,
  wren_action:
    "list_chats needs_me on_screen open_chat send_to_chat read_chat stop_chat running_agents close_chat " +
    "close_other_chats delete_chat reopen_chat new_chat think remember memory apps reminders show_page home preview " +
    "terminal fork_chat side_by_side copy artifacts notes env switch_project models schedules settings look ask_web " +
    "use_mac podcast control connectors switch_chat other",
  which: "microphone accessibility notifications screen_recording",
  input_mode: "hold hands_free overlay composer",
  processing_kind: "formatter translation screen_context noise_reduction fast_mode",
  delivery_status: "acknowledged timeout recovered cancelled failed",
  delivery_method: "paste typed recovery_copy",
  model_role: "speech formatter translation speaker",
  auth_type: "oauth api_key",
  scope: "project chat",
  operation_kind: "read write search list job",
  section: "general permissions dictation meetings agents account",
  screen: SCREENS,
  previous_screen: `none ${SCREENS}`,
  tab: "insights transcript notes",
  decision: "allow reject accept dismiss approve deny",
  decision_source: "user automatic_review",
  question_type: "approval choice clarification blocker",
  verdict: "approved changes_requested unreadable verified escalated",
  eligibility: "enabled disabled blocked unknown",
  channel: "native popup sound",
  job_kind: "install download build test server transcription other",
  launch_reason: "user login_item update other",
  end_reason: "idle quit signout lock checkpoint crash_recovery",
  architecture: "arm64 x64",
  update_channel: "account public",
  memory_kind: "decision correction trap deadend goal task note",
  attachment_type: "file pasted_text screenshot context",
  context_kind: "file folder note summary provider_context",
  preview_type: "browser markdown code image pdf spreadsheet slides text other",
  export_format: "markdown text pdf json csv xlsx html srt vtt docx",
  tool_category: "shell file_read file_write browser connector other",
  target_app_category: "editor browser chat email document other",
  browser_category: "mobile_safari mobile_chrome desktop other",
  source_kind: "manual correction quick_add pronunciation import",
  operation:
    "add update delete import apply edit reorder remove promote rename bookmark unbookmark move add_existing " +
    "create_new reveal save_note compact copy save export reload tab_open tab_close clear search play pause translate " +
    "create resume graduate forget stale open attach stop renew revoke disconnect reconnect select set_active set link " +
    "unlink accept_suggestion split focus sidebar cancel retry wait switch_model switch_profile station send pin unpin " +
    "confirm start complete skip list",
  setting_key:
    "theme launch_at_login dictation_enabled dictation_key_category hands_free mic_auto_level overlay_visible waveform " +
    "live_transcript dictation_languages screen_context noise_reduction fast_mode auto_enter " +
    "dictionary_shortcut_category agent_notifications notification_popup notification_sound caffeinate " +
    "agents_can_read_meetings copy_on_select send_right_away remote_access wren_voice wren_model wren_pause " +
    "wren_see_screen wren_name wren_user_name wren_style",
  value_enum: `tamsel light ubuntu green en hi en_hi fn custom on off ${WREN_VOICES} ${WREN_MODELS} short normal long`,
  reason:
    "failed model_not_ready unintelligible empty delivery_timeout cancelled user stopped timeout network auth " +
    "rate_limit quota context_limit hardware permissions os unspecified unavailable access_off quit other",
  stage:
    "start setup recording transcription formatting delivery verification download install auth provider capture " +
    "diarization insights request save update job reset signup login permission complete other",
  permission_mode: "default auto ask full never read_only workspace_write danger_full_access other",
  status: "granted denied not_determined restricted unknown open closed pending resolved failed",
  file_type:
    "wav mp3 m4a aac flac ogg opus mp4 webm aiff pdf md txt json csv xlsx docx pptx png jpg jpeg gif webp code other",
};

const LISTS = new Map(Object.entries(WORDS).map(([name, words]) => [name, new Set(words.split(" "))]));

const NUMBERS = new Set(
  (
    "schema_version flow_version step_index checkpoint_index queue_depth words files bytes sizeMB durationSec cost_usd " +
    "input_tokens output_tokens cache_read_tokens"
  ).split(" "),
);
const BOOLEANS = new Set(
  (
    "success auto changed cancelled recoverable fatal interactive cached gpu secret enabled attached cost_known " +
    "dictation notifications"
  ).split(" "),
);

const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
const TOKEN = /^(?:[a-z][\w.:-]{0,79}|unknown|other|none|global|direct|default)$/i;
const MODEL_ID = /^(?:(?:claude|codex|gpt|o1|o3|o4|gemini|agy|grok|qwen|deepseek)[\w.:+/-]*|custom)$/i;
const VERSION = /^\d+(?:\.\d+){0,3}(?:[-+][a-z\d.-]+)?$/i;
const VERSION_NAMES = new Set(["app_version", "appVersion", "version_from", "version_to", "osVersion"]);
const ERROR_CODE =
  /^(?:http_[1-5]\d\d|network|timeout|auth|cancelled|not_ready|invalid_input|storage|provider|verification|permission|unknown|[A-Z][A-Z\d_]{1,35})$/;

export function isUuid(value: unknown): value is string {
  return typeof value === "string" && UUID.test(value);
}

/** The event's properties as they may leave the computer; null for an event that doesn't exist. */
export function cleanProperties(event: string, props: Fields = {}): Record<string, unknown> | null {
  const rule = eventRule(event);
  if (!rule) return null;
  const clean: Record<string, unknown> = {};
  let count = 0;
  for (const name in props) {
    if (count === MOST_PROPERTIES) break;
    if (!rule.allowed.has(name)) continue;
    const value = cleanValue(name, props[name]);
    if (value === undefined) continue;
    clean[name] = value;
    count += 1;
  }
  return clean;
}

/** Nothing is converted: a number that comes as a text is dropped. */
function cleanValue(name: string, value: unknown): unknown {
  if (isNumber(name))
    return typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : undefined;
  if (isBoolean(name)) return typeof value === "boolean" ? value : undefined;
  return textValue(name, value);
}

const isNumber = (name: string) => NUMBERS.has(name) || name.endsWith("_ms") || name.endsWith("_count");
const isBoolean = (name: string) => BOOLEANS.has(name) || /^(?:has|is|uses|keep|verify)_/.test(name);

/** The text when it may be kept under that name. */
function textValue(name: string, value: unknown): string | undefined {
  if (typeof value !== "string" || value.length > LONGEST_TEXT) return undefined;
  if (name === "error_code") return ERROR_CODE.test(value) ? value : "unknown";
  return isAccepted(name, value) ? value : undefined;
}

function isAccepted(name: string, value: string): boolean {
  const list = LISTS.get(name);
  if (list) return list.has(value);
  if (name.endsWith("_ref") || name === "operation_id") return UUID.test(value);
  if (name === "model_id") return MODEL_ID.test(value);
  if (VERSION_NAMES.has(name)) return VERSION.test(value);
  if (name === "language") return /^(?:[a-z]{2,3}(?:-[A-Z]{2})?|unknown)$/.test(value);
  if (name === "feature" || name === "feature_id") return FEATURES.has(value);
  return TOKEN.test(value);
}

/** The code of an error that was thrown, or of an answer that tells of a failure. */
export function errorCode(error: unknown): string {
  const { status, code, name } = fieldsOf(error);
  const http = Number(status);
  if (http >= 100 && http <= 599) return `http_${Math.trunc(http)}`;
  return textValue("error_code", code) ?? (name === "AbortError" ? "cancelled" : "unknown");
}

export function fileType(path: string): string {
  const ending = path.slice(path.lastIndexOf(".") + 1).toLowerCase();
  return LISTS.get("file_type")!.has(ending) ? ending : "other";
}

export function sizeBucket(bytes: number): string {
  if (bytes < 1024) return "lt_1kb";
  if (bytes < 1024 ** 2) return "lt_1mb";
  return bytes < 100 * 1024 ** 2 ? "lt_100mb" : "gte_100mb";
}
