/** The system's permissions: what it has decided, letting it ask where it still can, and else its own settings. */

import { zpAgent } from "../../../common/contract/agents.ts";
import { zpDash } from "../../../common/contract/app.ts";
import { zp } from "../../../common/contract/onboarding.ts";
import type { NotificationSettings, PermissionStatus } from "../../../common/contract/records/app.ts";
import type { Backend } from "../../backend/index.ts";
import type { Domain } from "../../base/domain.ts";
import type { Host } from "../../base/host.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import { type RunProgram, runProgram } from "../../base/programs/run-program.ts";

const PRIVACY = "x-apple.systempreferences:com.apple.preference.security?Privacy_";
const PRIVACY_PANES = {
  accessibility: `${PRIVACY}Accessibility`,
  microphone: `${PRIVACY}Microphone`,
  screenRecording: `${PRIVACY}ScreenCapture`,
  automation: `${PRIVACY}Automation`,
};
const NOTIFICATIONS_PANE = "x-apple.systempreferences:com.apple.Notifications-Settings.extension";
const NOT_KNOWN: NotificationSettings = { status: "unknown", allowed: false, banners: false, sound: false };

const PROMPT_MS = 2000;
const OPEN_MS = 10_000;

export interface PermissionNeeds {
  backend: Pick<
    Backend,
    | "activity"
    | "backendPermissionStatus"
    | "backendRequest"
    | "child"
    | "ensureBackend"
    | "onEvent"
    | "restartBackend"
  >;
  run?: RunProgram;
}

export interface Permissions extends Domain {
  /** Returns whether the pane opened. Only macOS has these. */
  openPrivacySettings(permission: keyof typeof PRIVACY_PANES): Promise<boolean>;
}

export function createPermissions(host: Host, { backend, run = runProgram }: PermissionNeeds): Permissions {
  const { app, notifications, permissions, shell, windows } = host.desktop;
  /**
   * Where the user is while they grant a permission in the system's settings. The backend keeps the rights
   * that it has started with, so it is started again when the user is back.
   */
  let grant: "none" | "user-away" | "user-back" = "none";
  let hasPromptedAccessibility = false;

  function onReturn(): void {
    if (grant === "user-away") grant = "user-back";
    applyGrant();
  }

  function applyGrant(): void {
    if (grant !== "user-back") return;
    const { dictationState, meetingRecordingId } = backend.activity();
    // A restart would lose what is being recorded. The event that ends it leads here again.
    if (dictationState !== "idle" || meetingRecordingId !== null) return;
    grant = "none";
    if (backend.child()) backend.restartBackend("Applying permission changes...");
    else backend.ensureBackend();
  }

  /** Undefined while the backend can't say, which is no denial. */
  const isTrusted = () =>
    backend.backendPermissionStatus().then(
      ({ accessibility }) => accessibility,
      () => undefined,
    );

  async function permStatus(): Promise<PermissionStatus> {
    const trusted = await isTrusted();
    return {
      microphone: permissions.mediaAccess("microphone"),
      screen: permissions.mediaAccess("screen"),
      accessibility: trusted === undefined ? "unknown" : trusted ? "granted" : "denied",
    };
  }

  async function requestMic(): Promise<boolean> {
    const status = permissions.mediaAccess("microphone");
    if (status === "granted") return true;
    const mayAsk = status === "not-determined" || status === "unknown";
    return (
      (mayAsk && (await permissions.askForMicrophone().catch(() => false))) ||
      openPrivacySettings("microphone")
    );
  }

  /** The system's prompt has its own button to the pane, so one click shows only one of the two. */
  async function openAccessibility(): Promise<boolean> {
    grant = "user-away";
    if (await isTrusted()) return true;
    if (!hasPromptedAccessibility) {
      hasPromptedAccessibility = true;
      const { status } = await backend.backendRequest(
        "POST",
        "/api/permissions/prompt-accessibility",
        null,
        PROMPT_MS,
      );
      if (status === 200) return true;
      hasPromptedAccessibility = false;
    }
    return openPrivacySettings("accessibility");
  }

  function openScreenRecording(): Promise<boolean> {
    grant = "user-away";
    return openPrivacySettings("screenRecording");
  }

  async function openPrivacySettings(permission: keyof typeof PRIVACY_PANES): Promise<boolean> {
    if (host.os !== "darwin") return false;
    const address = PRIVACY_PANES[permission];
    const { code } = await run(
      { command: "/usr/bin/open", args: [address], env: host.env },
      { timeoutMs: OPEN_MS },
    );
    return code === 0 || openPane(address);
  }

  async function openPane(address: string): Promise<boolean> {
    return (
      host.os === "darwin" &&
      shell.openExternal(address, { activate: true }).then(
        () => true,
        () => false,
      )
    );
  }

  const readNotifications = (request: boolean) => notifications.settings({ request }).catch(() => NOT_KNOWN);

  function operations(registry: PageRegistry): void {
    for (const { members } of [zpDash, zp]) {
      registry.handle(members.permStatus, permStatus);
      registry.handle(members.requestMic, requestMic);
      registry.handle(members.openAccessibility, openAccessibility);
    }
    registry.handle(zpDash.members.openScreenRecordingSettings, openScreenRecording);
    registry.handle(zp.members.openScreenRecording, openScreenRecording);
    // Each recording of a meeting starts a process of its own, which sees a new grant by itself.
    registry.handle(zpDash.members.openMeetingCaptureSettings, () => openPrivacySettings("screenRecording"));
    registry.handle(zpAgent.members.previewAutomationSettings, async () =>
      (await openPrivacySettings("automation"))
        ? { ok: true }
        : { ok: false, error: "The settings could not be opened." },
    );
    registry.handle(zpDash.members.getNotificationSettings, () => readNotifications(false));
    registry.handle(zp.members.notificationSettings, () => readNotifications(false));
    registry.handle(zpDash.members.requestNotifications, () => readNotifications(true));
    registry.handle(zpDash.members.openNotificationSettings, async () => ({
      ok: await openPane(NOTIFICATIONS_PANE),
    }));
  }

  app.onActivate(onReturn);
  app.onDidBecomeActive(onReturn);
  windows.onFocus(onReturn);
  backend.onEvent(applyGrant);
  return { operations, openPrivacySettings };
}
