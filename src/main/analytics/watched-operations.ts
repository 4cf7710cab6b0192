/** What pages ask of the main process, where that tells what people use. The handlers know nothing of it. */
import { randomUUID } from "node:crypto";
import { zpAgent } from "../../common/contract/agents.ts";
import { zpDash } from "../../common/contract/app.ts";
import { zp } from "../../common/contract/onboarding.ts";
import type { AnyRequest } from "../../common/contract/operations.ts";
import type { ProductEvent } from "../../common/rules/analytics/events.ts";
import { errorCode, fileType, sizeBucket } from "../../common/rules/analytics/values.ts";
import { type Fields, fieldsOf } from "../../common/rules/loose-json.ts";
import type { Analytics } from "../base/analytics.ts";
import type { Clock } from "../base/clock.ts";
import type { AnyHandler, RequestObserver } from "../base/page-registry.ts";
import { cliDetails } from "./cli-details.ts";
import type { Reference } from "./references.ts";

interface Rule {
  started?: ProductEvent;
  completed?: ProductEvent;
  failed?: ProductEvent;
  props?: Fields;
  /**
   * For a switch: the properties that follow from the sent value. Its operation answers the stored value, so
   * `false` is no failure.
   */
  setting?(sent: unknown): Fields;
}

const { members: agent } = zpAgent;
const { members: dash } = zpDash;
const { members: sign } = zp;

const EMAIL = { method: "email" };
const GOOGLE = { method: "google" };
const WORKTREE: Rule = {
  started: "worktree_create_started",
  completed: "worktree_created",
  failed: "worktree_create_failed",
};
const LOGIN: Rule = {
  started: "agent_login_started",
  failed: "agent_login_failed",
  props: { stage: "auth" },
};

const done = (completed: ProductEvent, props?: Fields): Rule => ({ completed, props });
const operation = (completed: ProductEvent, name: string, more?: Fields) =>
  done(completed, { operation: name, ...more });
const setting = (key: string, told: (sent: unknown) => Fields = (on) => ({ enabled: on })): Rule => ({
  completed: "setting_changed",
  props: { setting_key: key },
  setting: told,
});
const ownKey = (key: string) => done("setting_changed", { setting_key: key, value_enum: "custom" });

const RULES = new Map<AnyRequest, Rule>([
  [sign.signupEmail, { started: "signup_started", failed: "signup_failed", props: EMAIL }],
  [sign.verifyEmail, { failed: "signup_failed", props: { ...EMAIL, stage: "verification" } }],
  [sign.loginEmail, { started: "signin_started", failed: "signin_failed", props: EMAIL }],
  [sign.signInGoogle, { started: "signin_started", failed: "signin_failed", props: GOOGLE }],
  [sign.forgotPassword, done("password_reset_requested", EMAIL)],
  [sign.resetPassword, done("password_reset_completed", EMAIL)],
  [dash.signOut, done("signout_completed")],
  [
    dash.deleteAccount,
    {
      started: "account_delete_requested",
      completed: "account_delete_completed",
      failed: "account_delete_failed",
    },
  ],

  [agent.profileAdd, operation("agent_profile_changed", "add")],
  [agent.profileRemove, operation("agent_profile_changed", "remove")],
  [agent.profileRename, operation("agent_profile_changed", "rename")],
  [agent.profileSetActive, operation("agent_profile_changed", "set_active")],
  [sign.agentProfileAdd, operation("agent_profile_changed", "add")],
  [sign.agentProfileRemove, operation("agent_profile_changed", "remove")],
  [agent.authLogin, LOGIN],
  [sign.agentLogin, LOGIN],
  [agent.authLogout, done("agent_logout_completed")],

  [agent.createProjectWorktree, WORKTREE],
  [agent.createWorktree, WORKTREE],
  [agent.deleteProject, operation("project_changed", "remove")],
  [agent.moveProject, operation("project_changed", "move")],
  [agent.envSet, operation("project_environment_changed", "add", { secret: false })],
  [agent.envSetSecret, operation("project_environment_changed", "add", { secret: true })],
  [agent.envRemove, operation("project_environment_changed", "remove")],
  [agent.envImport, operation("project_environment_changed", "import")],
  [agent.envReveal, operation("project_environment_changed", "reveal")],

  [agent.chatCreate, done("chat_created")],
  [agent.chatOpen, done("chat_opened", { is_resumed: true })],
  [agent.chatRename, operation("chat_changed", "rename")],
  [agent.chatBookmark, operation("chat_changed", "bookmark")],
  [agent.chatPin, operation("chat_changed", "pin")],
  [agent.chatMove, operation("chat_changed", "move")],
  [agent.chatDelete, operation("chat_changed", "delete")],
  [agent.chatRewind, operation("agent_chat_rewound", "edit")],
  [agent.chatDeleteExchange, operation("agent_chat_rewound", "delete")],
  [agent.chatSaveExport, done("agent_chat_exported")],
  [agent.chatSetContext, operation("agent_context_changed", "set", { context_kind: "provider_context" })],
  [agent.chatContextFile, operation("agent_context_changed", "add", { context_kind: "file" })],
  [agent.chatContextNoteSave, operation("agent_context_changed", "save_note", { context_kind: "note" })],
  [agent.chatCompactNow, operation("agent_context_changed", "compact", { context_kind: "summary" })],

  [agent.savePastedText, done("agent_attachment_added", { attachment_type: "pasted_text" })],
  [agent.saveDroppedFile, done("agent_attachment_added", { attachment_type: "file" })],
  [agent.stageDroppedPath, done("agent_attachment_added", { attachment_type: "file" })],
  [
    agent.captureScreenshot,
    done("agent_attachment_added", { attachment_type: "screenshot", file_type: "png" }),
  ],

  [agent.readMemory, done("shared_memory_opened")],
  [agent.writeMemory, operation("shared_memory_changed", "edit")],
  [agent.graduateMemory, operation("shared_memory_changed", "graduate")],
  [agent.fileSummary, done("files_changed_viewed")],

  [agent.previewShowNative, done("preview_opened")],
  [agent.previewSaveCsv, operation("preview_action_completed", "save", { file_type: "csv" })],
  [agent.previewSaveMarkdown, operation("preview_action_completed", "save", { file_type: "md" })],
  [agent.previewCloseNative, operation("preview_action_completed", "tab_close")],
  [agent.copyImage, operation("preview_action_completed", "copy", { preview_type: "image" })],

  [agent.createTerminal, operation("terminal_opened", "create")],
  [agent.attachTerminal, operation("terminal_opened", "attach")],
  [agent.createShell, operation("terminal_opened", "create")],
  [agent.attachShell, operation("terminal_opened", "attach")],

  [dash.setDictationHotkey, ownKey("dictation_key_category")],
  [dash.setDictionaryShortcut, ownKey("dictionary_shortcut_category")],
  [dash.setLoginItem, setting("launch_at_login")],
  // The page sends whether the pill is hidden, and the setting's name says visible.
  [dash.setOverlayHidden, setting("overlay_visible", (isHidden) => ({ enabled: isHidden === false }))],
  [dash.setOverlayPrefs, setting("waveform", (prefs) => ({ enabled: fieldsOf(prefs).showWaveform }))],
  [dash.setLiveTranscript, setting("live_transcript")],
  [dash.setAgentCaffeinate, setting("caffeinate")],
  [dash.setAgentMeetings, setting("agents_can_read_meetings")],
  [dash.setAgentSelectionCopy, setting("copy_on_select")],
  [dash.setAgentSendNow, setting("send_right_away")],

  [dash.calendarJoinMeeting, operation("calendar_action_completed", "open", { success: true })],
  [dash.helpCreateTicket, { failed: "support_ticket_failed" }],
]);

export interface WatchParts {
  analytics: Analytics;
  clock: Clock;
  reference: Reference;
}

export function watchOperations({ analytics, clock, reference }: WatchParts): RequestObserver {
  return (watched, handler) => {
    const rule = RULES.get(watched);
    return rule ? withEvents(rule, handler) : handler;
  };

  function withEvents(rule: Rule, handler: AnyHandler): AnyHandler {
    return async (sender, ...sent) => {
      const request = fieldsOf(sent[0]);
      const operationId = randomUUID();
      const startedAt = clock.now();
      const base: Fields = {
        entry_point: "dashboard",
        trigger: sender.kind === "phone" ? "phone" : "user",
        project_ref: reference(request.repoPath),
        chat_ref: reference(request.chatId),
        ...cliDetails(request),
        ...rule.props,
      };
      const tell = (event: ProductEvent | undefined, more?: Fields) =>
        event && analytics.track(event, { ...base, ...more }, { operationId });

      tell(rule.started);
      let answer: unknown;
      try {
        answer = await handler(sender, ...sent);
      } catch (error) {
        tell(rule.failed, { error_code: errorCode(error), stage: "request" });
        throw error;
      }
      const duration_ms = clock.now() - startedAt;
      if ((rule.setting && answer === false) || isSuccess(answer))
        tell(rule.completed, {
          ...present(cliDetails(chatIn(answer))),
          ...aboutFile(request),
          ...rule.props,
          ...rule.setting?.(sent[0]),
          duration_ms,
        });
      else
        tell(rule.failed, {
          stage: rule.props?.stage ?? "request",
          error_code: errorCode(answer),
          duration_ms,
        });
      return answer;
    };
  }
}

function isSuccess(answer: unknown): boolean {
  const { ok, success, cancelled } = fieldsOf(answer);
  return answer !== false && ok !== false && success !== false && cancelled !== true;
}

function chatIn(answer: unknown): Fields {
  const { coderChoiceId, mode, effort } = fieldsOf(fieldsOf(answer).chat);
  return { coderChoiceId, mode, effort };
}

function aboutFile({ attachments, name, bytes }: Fields): Fields {
  return {
    ...(Array.isArray(attachments) && { attachment_count: attachments.length }),
    ...(typeof name === "string" && { file_type: fileType(name) }),
    ...(bytes instanceof Uint8Array && { size_bucket: sizeBucket(bytes.byteLength) }),
  };
}

function present(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value));
}
