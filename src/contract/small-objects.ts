import type { Answer } from "./answers.ts";
import { bridgeObject, lasting, notice, type PageKind, packed, push, request, signal } from "./operations.ts";
import type { AppTheme, Tone } from "./records/app.ts";
import type { BackendEvent, BackendRequest, BackendResult } from "./records/backend.ts";
import type { ProjectSpace } from "./records/project.ts";

/** The way to the backend program. It answers with a `BackendResult` whatever happens. */
export const zpBackend = bridgeObject(
  "zpBackend",
  ["dashboard", "onboarding", "card", "menubar", "overlay"],
  {
    request: packed(
      (method: string, path: string, body?: unknown, timeoutMs?: number): BackendRequest => ({
        method,
        path,
        body,
        timeoutMs,
      }),
    ).answers<BackendResult>(),
    onEvent: lasting(push<BackendEvent>()),
  },
);

export type WindowsDictationCommand =
  | { action: "status" | "agy" | "toggle" | "cancel" }
  | { action: "enabled"; enabled: boolean }
  /** On while a new key is being recorded, so that the old one does nothing. */
  | { action: "capture"; on: boolean }
  | { action: "key"; key: WindowsDictationKey };

export interface WindowsDictationKey {
  code: string;
  mods: ("Control" | "Alt" | "Shift" | "Meta")[];
}

export interface WindowsDictationStatus {
  enabled: boolean;
  state: "off" | "idle" | "starting" | "recording" | "transcribing" | "error";
  /** The words heard so far. */
  text: string;
  error: string;
  /** The key as it is shown, such as "Right Ctrl". */
  shortcut: string;
  key: WindowsDictationKey;
  /** Hands-free: the recording goes on without the key being held. */
  locked: boolean;
  ready: boolean;
  busy: boolean;
}

/** Exists on every platform, but only Windows answers: elsewhere a request fails. */
export const zpWindowsDictation = bridgeObject("zpWindowsDictation", ["dashboard"], {
  request: request<
    [command: WindowsDictationCommand],
    Answer<WindowsDictationStatus | { agy: { installed: boolean; signedIn: boolean } }>
  >(),
  onChange: push<WindowsDictationStatus>(),
});

/** Times are milliseconds; `time` is "HH:MM" on the 24-hour clock and `weekday` counts from Sunday, 0. */
export type ScheduleTime =
  | { frequency: "once"; at: number; timezone: string }
  | { frequency: "daily" | "weekdays" | "weekly"; time: string; timezone: string; weekday: number };

/** The settings of the chat a schedule makes for itself. */
export interface ScheduleTemplate {
  coderChoiceId: string;
  effort: string;
  mode: string;
  accountId: string;
  fullPermissions: boolean;
}

export interface ScheduleRun {
  runId: string;
  dueAt: number;
  at: number;
  /** The last two exist only in older files. */
  status: "running" | "done" | "needs-you" | "stopped" | "failed" | "interrupted" | "missed" | "skipped";
  /** Empty until the schedule's own chat is made. */
  chatId: string;
  /** Started with "Run now". */
  manual: boolean;
  seen: boolean;
  summary?: string;
  error?: string;
  finishedAt?: number;
}

export interface Schedule {
  id: string;
  name: string;
  prompt: string;
  repoPath: string;
  when: ScheduleTime;
  /** A chat of its own, or one that exists already. */
  target: "new-chat" | { chatId: string };
  chatId?: string;
  missed: "catch-up";
  notify: boolean;
  template: ScheduleTemplate;
  connectorConnectionIds: string[];
  enabled: boolean;
  /** An agent made it, and the person hasn't turned it on yet. */
  awaitingOk?: true;
  /** "user", or "agent:" and a chat id. */
  createdBy: string;
  createdAt: number;
  updatedAt: number;
  /** Null once a schedule for one time has had its run. */
  nextAt: number | null;
  /** Newest first. */
  runs: ScheduleRun[];
  /** A run is due and waits for its chat to finish a turn. */
  waitingSince?: number;
}

export interface ScheduleInput {
  name?: string;
  prompt: string;
  repoPath: string;
  when: ScheduleTime;
  target: Schedule["target"] | string;
  notify?: boolean;
  template: Partial<ScheduleTemplate>;
  connectorConnectionIds?: string[];
}

export type SchedulerCall =
  | { op: "list" }
  | { op: "create"; input: ScheduleInput }
  | { op: "update"; id: string; input: ScheduleInput }
  | { op: "pause" | "resume" | "remove" | "run" | "skip"; id: string }
  /** Without a run id, every run of the schedule. */
  | { op: "seen"; id: string; runId?: string }
  | { op: "options"; id: string; notify: boolean };

export const zpScheduler = bridgeObject("zpScheduler", ["dashboard"], {
  /** `attention`: how many schedules and runs wait for the person. */
  call: request<[call: SchedulerCall], Answer<{ schedules: Schedule[]; attention: number }>>(),
  onChanged: push<{ attention: number }>(),
});

/** The project to share, and the whole project list as the page keeps it. */
export interface RemoteProject {
  path: string;
  name: string;
  spaces: ProjectSpace[];
  activeSpaceId: string;
  activeWorkspaceId: string;
}

export interface RemoteStatus {
  state: "off" | "starting" | "on" | "error";
  error: string;
  mode: "relay" | "local";
  projectName: string;
  origin: string;
  connected: boolean;
  clients: number;
  /** When the pairing link ends; 0 when there is none. */
  expires: number;
  pairingAvailable: boolean;
  pending: { browserId: string; name: string }[];
  approved: { browserId: string; name: string; approvedAt?: number | string }[];
  account: string;
  page: string;
  device: string;
  linkError: string;
}

/** With the picture to point a phone at: of the phone page, or of a link that pairs once. */
export interface RemotePairing extends RemoteStatus {
  pageQr?: string;
  url?: string;
  qr?: string;
}

export const zpRemote = bridgeObject("zpRemote", ["dashboard"], {
  status: request<[], RemoteStatus & { allowed: boolean }>(),
  pairing: request<[], RemotePairing>(),
  start: request<[project: RemoteProject], RemotePairing & { allowed?: false }>(),
  stop: request<[], RemoteStatus>(),
  renew: request<[], RemotePairing>(),
  approve: packed((browserId: string, allow: boolean, name?: string) => ({
    browserId,
    allow,
    name,
  })).answers<RemoteStatus>(),
  revoke: packed((browserId: string) => ({ browserId })).answers<RemoteStatus>(),
});

export type ConnectorAction =
  | "state"
  | "connect"
  | "reconnect"
  | "cancelConnect"
  | "permissionCatalog"
  | "permissions"
  | "rename"
  | "disconnect"
  | "access"
  | "setAccess"
  | "chatState"
  | "selectChat"
  | "operations";

export interface ConnectorConnection {
  id: string;
  providerId: string;
  label: string;
  identity?: { displayName?: string };
  /** "connected" when it can be used. */
  status: string;
}

/** Each action answers some of these. */
export interface ConnectorFacts {
  providers?: { id: string; name: string }[];
  catalogueVersion?: unknown;
  catalogueError?: unknown;
  connections?: ConnectorConnection[];
  projectId?: string;
  connectionIds?: string[];
  projectConnectionIds?: string[];
  selectedConnectionIds?: string[];
  [fact: string]: unknown;
}

export const zpConnectors = bridgeObject("zpConnectors", ["dashboard"], {
  request: packed((action: ConnectorAction, payload: Record<string, unknown> = {}) => ({
    action,
    payload,
  })).answers<Answer<ConnectorFacts>>(),
  onChanged: signal(),
});

export type PageErrorReport =
  | {
      kind: "error";
      name?: string;
      message: string;
      stack?: string;
      filename: string;
      line: number;
      column: number;
    }
  | { kind: "unhandledrejection"; name?: string; message: string; stack?: string };

/** A click, told without any text, value or position: each field is at most 64 letters, digits or "_.:-". */
export interface AppClick {
  surface: string;
  control: string;
  element: string;
  context: string;
  interactive: boolean;
}

const everyPage: PageKind[] = [
  "dashboard",
  "onboarding",
  "menubar",
  "overlay",
  "transcript",
  "card",
  "meeting-pill",
  "critical-battery",
  "agent-notice",
  "preview-window",
  "orb-layer",
];

/** What the bridge scripts say and hear for themselves. No page finds this object on its window. */
export const pageReports = bridgeObject("pageReports", everyPage, {
  error: notice<[report: PageErrorReport]>(),
  click: notice<[click: AppClick]>(),
  /** A page's start-up arguments keep the theme it was made with; this is the one now in force. */
  appTheme: request<[], AppTheme>(),
  toneChanged: push<Tone>(),
  appThemeChanged: push<AppTheme>(),
});

/** Somebody types, points or scrolls. */
export const pageActivity = bridgeObject("pageActivity", ["dashboard", "onboarding"], { ping: notice() });
