/** What the app itself tells its pages: what is turned on, what the system allows, who is signed in. */

import type { Refusal } from "../answers.ts";

export type Platform = "darwin" | "win32" | "linux";

/** The dashboard's screens. The name of a dictation tab opens the Dictation screen on that tab. */
export type DashboardView =
  | "today"
  | "agents"
  | "scheduler"
  | "meetings"
  | "dictation"
  | "connectors"
  | "workspaces"
  | "settings"
  | "help"
  | DictationTab;

export type DictationTab = "history" | "dictionary" | "expansions" | "transcribe";

export interface AppFeatures {
  meetings: boolean;
  /** The voice agent; missing on Windows, which has none. */
  wren?: boolean;
  dictation: boolean;
  dictationOffered: boolean;
  /** A sentence for the user; empty when dictation can run here. */
  dictationUnavailableReason: string;
}

/** A key that can be held to dictate. */
export interface DictationKey {
  /** macOS's number for the key, which the backend program listens for. */
  keycode: number;
  /** As a page's key event names it. */
  code: string;
  label: string;
}

export type AppTheme = "tamsel" | "light" | "ubuntu" | "green";

export type Tone = "light" | "dark";

/** Light from sunrise to sunset, both "HH:MM" of the same day, and a dark theme for the night. */
export interface ThemeSchedule {
  enabled: boolean;
  sunrise: string;
  sunset: string;
  darkTheme: Exclude<AppTheme, "light">;
}

export interface OverlayPrefs {
  showWaveform: boolean;
}

export type DictationKeyChoice = { useFn: true } | { keycode: number } | { code: string };

export interface DictionaryShortcut {
  /** As in "Control+Option+D"; empty when the shortcut is off. */
  accelerator: string;
  /** As in "⌃⌥D", or "Off". */
  display: string;
  enabled: boolean;
  /** False while the shortcut is on but the system has not given the app its keys. */
  registered: boolean;
}

/** With `pending`, only modifiers are held so far and the recording goes on. */
export type DictionaryShortcutChange = DictionaryShortcut &
  ({ ok: true } | { ok: false; error: string; pending?: boolean });

/** The text selected when the Dictionary shortcut was pressed. */
export interface DictionaryQuickAdd {
  text: string;
  truncated: boolean;
}

export interface KeyPress {
  key: string;
  code: string;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

/** What opens the chat to the left or right: a middle (1), back (3) or forward (4) button, or a chord. */
export type ChatNavigationBinding =
  | { kind: "mouse"; button: 1 | 3 | 4 }
  | { kind: "key"; code: string; meta: boolean; ctrl: boolean; alt: boolean; shift: boolean };

export interface ChatNavigationPrefs {
  previous: ChatNavigationBinding | null;
  next: ChatNavigationBinding | null;
}

/** The keys macOS may take, with Control, before the page sees them. */
export type ChatNavigationKey = "ArrowLeft" | "ArrowRight";

export type PermissionState = "granted" | "denied" | "not-determined" | "restricted" | "unknown";

export interface PermissionStatus {
  microphone: PermissionState;
  screen: PermissionState;
  /** Unknown while the backend program gives no answer, which is not a denial. */
  accessibility: "granted" | "denied" | "unknown";
}

export interface NotificationSettings {
  status: "not-determined" | "denied" | "authorized" | "provisional" | "ephemeral" | "unknown";
  allowed: boolean;
  banners: boolean;
  sound: boolean;
}

export interface AccountUser {
  sub: string;
  email: string;
  name?: string;
  /** Only after a sign-in with Google. */
  isNewAccount?: boolean;
}

/** After a session has expired there is still a user, who is not authenticated. */
export interface AuthStatus {
  authenticated: boolean;
  user: AccountUser | null;
}

/** Counts over all of the account's computers, as the cloud sends them. */
export interface AccountStats {
  summary: Record<string, unknown>;
  [fact: string]: unknown;
}

/** A refusal may carry the cloud's status: 401 signed out, 429 the daily limit, 0 when none came. */
export type CloudAnswer<Facts extends object> = ({ ok: true } & Facts) | (Refusal & { status?: number });

export interface FaqEntry {
  id: string | number;
  /** The topic. */
  cat?: string;
  q: string;
  a: string;
  /** What the answer speaks of, if not every computer has it. */
  needs?: "dictation" | "macOS dictation" | "support team";
}

export interface SupportTicket {
  ticketId?: string | number;
  subject?: string;
  message?: string;
  status?: string;
  category?: string;
  createdAt?: string;
  attachment?: { url?: string };
  /** The support team's reply. */
  response?: string;
}

export interface SupportTickets {
  signedIn: boolean;
  tickets: SupportTicket[];
  /** Null when the cloud could not say. */
  remainingToday: number | null;
  error?: string;
}

export interface NewTicket {
  subject: string;
  message: string;
  priority?: string;
  category?: string;
  attachment?: { name: string; type: string; size: number; bytes: Uint8Array } | null;
}

export type UpdateInfo =
  | {
      available: boolean;
      /** The version that runs. */
      current: string;
      version: string;
      dmg: string;
      /** Empty when the release names none. */
      sha256: string;
      notes: string[];
      error?: undefined;
      noUpdater?: undefined;
    }
  /** With `noUpdater`, nobody was asked: this copy is not updated by the app. */
  | { available: false; version?: undefined; notes?: undefined; error?: string; noUpdater?: true };

/** `inProgress` without `restartRequested`: another click has just started the update. */
export interface UpdateStart {
  inProgress?: true;
  restartRequested?: true;
  downloadComplete?: boolean;
}

export type UpdateStage = "downloading" | "ready" | "preparing" | "installing";

/** How far an update is. */
export interface UpdateStep {
  stage: UpdateStage;
  version: string;
  /** The update restarts the app once agents, reviews and recordings are done. */
  waitsForWork?: boolean;
}

export interface ReleaseNotes {
  version: string;
  headline: string;
  highlights: string[];
}
