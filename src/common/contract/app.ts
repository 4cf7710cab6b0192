import type { Answer, Done } from "./answers.ts";
import { zpBackend } from "./backend.ts";
import {
  bridgeObject,
  given,
  heardAs,
  lasting,
  notice,
  packed,
  push,
  request,
  signal,
} from "./operations.ts";
import type {
  AccountStats,
  AppFeatures,
  AppTheme,
  AuthStatus,
  ChatNavigationKey,
  ChatNavigationPrefs,
  CloudAnswer,
  DashboardView,
  DictationKey,
  DictationKeyChoice,
  DictionaryQuickAdd,
  DictionaryShortcut,
  DictionaryShortcutChange,
  FaqEntry,
  KeyPress,
  NewTicket,
  NotificationSettings,
  OverlayPrefs,
  PermissionStatus,
  Platform,
  ReleaseNotes,
  SupportTicket,
  SupportTickets,
  ThemeSchedule,
  UpdateInfo,
  UpdateStart,
  UpdateStep,
} from "./records/app.ts";
import type { HotkeyCapture } from "./records/backend.ts";
import type { Point } from "./records/geometry.ts";
import type { KeptKeys } from "./records/page-store.ts";
import { readSwitch, switchOperations, writeSwitch } from "./switches.ts";

/** `dir` is 1 towards older chats and -1 back; `held` is false when the menu item was clicked. */
interface SwitchStep {
  dir?: number;
  held?: boolean;
}

type ChatSwitch = ({ kind: "step" } & SwitchStep) | { kind: "release" } | { kind: "cancel" };

/** The app itself, as the dashboard page finds it. */
export const zpDash = bridgeObject("zpDash", ["dashboard"], {
  platform: given<Platform>(),
  /** Names this run of the app. It is new at every start, and the same for a window that is opened again. */
  appRun: given<string>(),
  getVersion: request<[], string>(),
  /** Updates the copy of the kept keys on disk. A key that is not newer than the copy's is ignored. */
  keepKeys: notice<[keys: KeptKeys]>(),
  track: packed((name: string, props?: Record<string, unknown>) => ({ name, props })).answers<boolean>(),
  /** The middle of the bar that the window's own buttons sit on, in page pixels; null for their usual place. */
  alignWindowButtons: notice<[center: number | null]>(),
  winClose: request<[], boolean>(),
  winMinimize: request<[], boolean>(),
  winZoom: request<[], boolean>(),
  /** The pointer's place on the screen, not in the page. */
  winDragStart: notice<[pointer: Point]>(),
  winDragMove: notice<[pointer: Point]>(),
  winDragEnd: notice(),
  copyText: request<[text?: string], { ok: boolean }>(),
  /** Where a dropped or picked file lies; empty when it lies nowhere on this computer. */
  filePath: given<(file: unknown) => string>(),
  /** Where a player finds a recording that the backend program keeps for this account. */
  recordingAddress: request<[path: string], Answer<{ url: string }>>(),
  calendarJoinMeeting: request<[url: string], Done>(),
  ensureMeetingsProject: request<[], Answer<{ path: string }>>(),

  getAppFeatures: request<[], AppFeatures>(),
  onAppFeaturesChanged: push<AppFeatures>(),
  enableDictation: request<[], Answer<AppFeatures>>(),
  disableDictation: request<[], Answer<AppFeatures>>(),
  getDictationHotkey: request<[], { ok: true; hotkey: DictationKey }>(),
  setDictationHotkey: request<[input: DictationKeyChoice], Answer<{ hotkey: DictationKey }>>(),
  /** The next key comes through `onDictationKeyCaptured` with this id. An empty id ends the capture. */
  captureDictationKey: request<[captureId: string], Done>(),
  onDictationKeyCaptured: lasting(
    heardAs(zpBackend.members.onEvent, (event): [capture: HotkeyCapture] | null =>
      event.type === "hotkey_capture" ? [event] : null,
    ),
  ),
  getDictionaryShortcut: request<[], DictionaryShortcut>(),
  suspendDictionaryShortcut: request<[], DictionaryShortcut>(),
  resumeDictionaryShortcut: request<[], DictionaryShortcut>(),
  /** Null turns the shortcut off. */
  setDictionaryShortcut: request<[input: KeyPress | null], DictionaryShortcutChange>(),
  onDictionaryQuickAdd: lasting(push<DictionaryQuickAdd>()),

  getLoginItem: readSwitch,
  setLoginItem: writeSwitch,
  getOverlayHidden: readSwitch,
  setOverlayHidden: request<[hidden: boolean], boolean>(),
  getOverlayPrefs: request<[], OverlayPrefs>(),
  setOverlayPrefs: request<[prefs: OverlayPrefs], OverlayPrefs>(),
  ...switchOperations,

  /** Returns the theme now in force. `manual`: the user chose it, which ends the schedule. */
  setAgentTheme: request<[theme: AppTheme, options?: { manual?: boolean }], AppTheme>(),
  getThemeSchedule: request<[], ThemeSchedule>(),
  /** Fails with a sentence for the user when the schedule makes no sense or can't be saved. */
  setThemeSchedule: request<[changes: Partial<ThemeSchedule>], ThemeSchedule>(),
  onThemeScheduleChanged: push<ThemeSchedule>(),
  /** This and `syncChatNavigation` answer with the keys that the system keeps from the page. */
  setChatNavigationCapture: request<[enabled: boolean], { unavailable: ChatNavigationKey[] }>(),
  syncChatNavigation: request<
    [input: { enabled: boolean; prefs: ChatNavigationPrefs }],
    { unavailable: ChatNavigationKey[] }
  >(),
  onChatNavigationKey: push<{ code: ChatNavigationKey }>(),

  onShowView: lasting(push<DashboardView>()),
  onRadioToggle: lasting(signal()),
  onChatSwitch: lasting(
    heardAs(push<ChatSwitch>(), ({ kind, ...step }): [kind: ChatSwitch["kind"], step: SwitchStep] => [
      kind,
      step,
    ]),
  ),
  /** The switcher closed by itself, so letting go of the key means nothing any more. */
  chatSwitchDone: notice(),

  permStatus: request<[], PermissionStatus>(),
  /** These four answer true if the permission is there, or the system was brought to ask the user for it. */
  requestMic: request<[], boolean>(),
  openAccessibility: request<[], boolean>(),
  openMeetingCaptureSettings: request<[], boolean>(),
  openScreenRecordingSettings: request<[], boolean>(),
  getNotificationSettings: request<[], NotificationSettings>(),
  requestNotifications: request<[], NotificationSettings>(),
  openNotificationSettings: request<[], { ok: boolean }>(),

  /** The accounts are kept by the service on this computer. Nothing is then shown that needs the real one. */
  cloudIsLocal: given<boolean>(),
  authStatus: request<[], AuthStatus>(),
  /** Refused while a meeting is recorded, since signing out would end the recording. */
  signOut: request<[], Done>(),
  deleteAccount: request<[payload: { confirmation: "DELETE"; userId: string }], Done>(),
  syncUsageNow: request<[], void>(),
  /** Null when signed out or when the cloud has never answered. */
  cloudStats: request<[days?: number], AccountStats | null>(),

  helpFaqs: request<[], FaqEntry[]>(),
  helpTickets: request<[], SupportTickets>(),
  helpCreateTicket: request<
    [payload: NewTicket],
    CloudAnswer<{ ticket: SupportTicket | null; remainingToday: number | null; emailed: boolean }>
  >(),
  supportSendLogs: request<
    [],
    CloudAnswer<{ remainingToday: number | null; files: number; bytes: number }>
  >(),

  /** Whether this copy of the app can replace itself with a newer version. */
  canUpdate: request<[], boolean>(),
  checkUpdate: request<[], UpdateInfo>(),
  startUpdate: request<[], Answer<UpdateStart>>(),
  onUpdateAvailable: lasting(push<{ version: string; notes: string[] }>()),
  /** In bytes; `total` is 0 until the size is known. */
  onUpdateProgress: lasting(push<{ received: number; total: number }>()),
  onUpdateStage: lasting(push<UpdateStep>()),
  onUpdateInstalling: lasting(signal()),
  onUpdateError: lasting(push<{ message: string }>()),
  onWhatsNew: lasting(push<ReleaseNotes>()),
});
