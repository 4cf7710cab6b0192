/** What the spoken assistant's pages and the main process tell each other. */

import type { Answer, Done, Refusal } from "../answers.ts";

export type Voice =
  "marin" | "cedar" | "alloy" | "ash" | "ballad" | "coral" | "echo" | "sage" | "shimmer" | "verse";

export type TalkModel = "gpt-realtime-mini" | "gpt-realtime-2.1-mini" | "gpt-realtime-2.1";

/** How long the user may be silent before a turn counts as over. */
export type TalkPause = "short" | "normal" | "long";

export interface VoiceSettings {
  /** The assistant's own name. */
  name: string;
  userName: string;
  voice: Voice;
  model: TalkModel;
  /** How it should talk, in the user's words. */
  style: string;
  pause: TalkPause;
  /** The user's consent to looking at the screen. */
  seeScreen: boolean;
  enabled: boolean;
}

export interface VoiceStatus extends VoiceSettings {
  ok: true;
  /** Turned on for this account, on a computer that can run it. */
  available: boolean;
  hasKey: boolean;
  /** The key's last four characters; all that a page ever learns of it. */
  keyEnding: string;
  voices: Voice[];
  models: TalkModel[];
  pauses: TalkPause[];
  styleChars: number;
}

/** A refusal that a key could mend: the page shows the key form. */
export type KeyRefusal = Refusal & { needsKey?: boolean };

export type VoiceSample = { ok: true; url: string; line: string; cached: boolean } | KeyRefusal;

export type VoiceCallAnswer =
  | {
      ok: true;
      sdp: string;
      model: TalkModel;
      voice: Voice;
      name: string;
      instructions: string;
    }
  | KeyRefusal;

/** A note from before the assistant's memory moved into a chat of its own. */
export interface VoiceMemoryNote {
  /** An ISO time. */
  at: string;
  text: string;
}

/** A line for the log of what the assistant did. It holds names, never what was said or written. */
export interface VoiceLogEntry {
  kind:
    | "action"
    | "switch-heard"
    | "switch"
    | "switch-offer"
    | "voice-lock"
    | "voice-lock-taught"
    | "sound-ignored"
    | "podcast-paused"
    | "hush"
    | "mute"
    | "unmute";
  action?: string;
  sub?: string;
  chat?: string;
  page?: string;
  project?: string;
  schedule?: string;
  account?: string;
  app?: string;
  onScreen?: string;
  ok?: boolean;
  error?: string;
  matches?: string[];
  reason?: string;
  score?: number;
  seconds?: number;
}

/** What a page reports of a talk: that it began, what the speech service counted, that it ended. */
export type VoiceUsageEntry =
  | { talk: true }
  | { kind: "heard" | "talk"; usage: Record<string, unknown> }
  | { talkMs: number; end: "user" | "failed" | "access_off" | "quit" };

export interface VoiceUsageSummary {
  days: number;
  /** The first of these days, as YYYY-MM-DD. */
  since: string;
  pricesRead: unknown;
  costUsd: number;
  tokens: number;
  talkMs: number;
  talks: number;
}

export interface PodcastPick {
  n: number;
  title: string;
  channel: string;
  length: string;
  minutes: number;
  /** These two are only passed on to the assistant. */
  views: unknown;
  age: unknown;
  videoId: string;
}

export interface PodcastState {
  videoId: string;
  title: string;
  channel: string;
  playing: boolean;
  ended: boolean;
  /** Seconds. */
  time: number;
  length: number;
  /** 0 to 100. */
  volume: number;
  /** An ad is showing. */
  ad: boolean;
  hasCaptions: boolean;
}

/** `id` is the preview tab that shows the video. */
export type PodcastCommand = { id: string } & (
  | { action: "search"; topic: string }
  | { action: "watch"; videoId: string }
  | { action: "state" }
  | { action: "heard"; seconds?: number }
  | { action: "act"; step: "pause" | "resume" }
  /** Seconds for the first two, a level for the volume. */
  | { action: "act"; step: "back" | "forward" | "volume"; value: number }
  /** Quieter while the assistant talks, and back. */
  | { action: "duck"; on: boolean; fadeMs: number }
);

/** The answer to each podcast command. */
export interface PodcastAnswers {
  search: Answer<{ picks: PodcastPick[] }>;
  watch: Answer<PodcastState>;
  state: Answer<PodcastState>;
  heard: Answer<PodcastState & { lines: { at: number; text: string }[] }>;
  act: Answer<PodcastState>;
  duck: Done;
}

export interface ReminderCall {
  action: keyof ReminderAnswers;
  text?: string;
  /** Which one to cancel, in the user's words. */
  about?: string;
  date?: string;
  time?: string;
  inMinutes?: number;
}

/** The answer to each action on the reminders. */
export interface ReminderAnswers {
  add: Answer<{ when: string; say: string }>;
  list: Answer<{ count: number; reminders: { text: string; when: string }[] }>;
  cancel: { ok: true; cancelled: unknown } | (Refusal & { matches?: string[] });
  /** The reminders that came due while nobody was talking. Each is told once. */
  unheard: Answer<{ reminders: { text: string; dueAt: string }[] }>;
  /** The talk ended before the reminders of `unheard` could be said, so the next talk is told them again. */
  unsaid: { ok: true };
}

/** A reminder that came due during a talk, or a meeting of the calendar that starts. */
export type DueReminder =
  { meeting?: undefined; text: string; late: boolean } | { meeting: true; text: string; when: string };

export interface VoiceLockStatus {
  /** This computer can tell voices apart. */
  available: boolean;
  /** It knows the user's voice. */
  enrolled: boolean;
  on: boolean;
  /** An ISO time. */
  enrolledAt: string | null;
  /** How many sentences teaching takes, and how long each has to be. */
  sentences: number;
  minSeconds: number;
}

export interface VoiceCheck {
  /** Whether the assistant should answer this voice. */
  answer: boolean;
  reason: "off" | "too-short" | "check-failed" | "your-voice" | "not-your-voice";
  score?: number;
  seconds?: number;
  error?: string;
}

/** Why the screen or the computer can't be used: a sentence, or what the user has to allow first. */
export interface AccessRefusal {
  ok: false;
  error?: string;
  /** The user has not said yes to looking at the screen. */
  needsConsent?: true;
  /** The system's permission is missing; `appName` is how its settings list the app. */
  needsMacAccess?: true;
  appName?: string;
}

export interface ScreenStatus {
  available: boolean;
  allowed: boolean;
  access: ScreenAccess;
  appName: string;
}

export type ScreenAccess = "granted" | "denied" | "not-determined" | "restricted" | "unknown";

/** The screen under the mouse and, when the user circled something, a close-up of it. */
export interface ScreenLook {
  overview: LookPicture;
  closeup: LookPicture | null;
  /** The selected text. */
  selection: string;
  /** The app in front. */
  app: string;
}

export interface LookPicture {
  /** A PNG as a data URL. */
  url: string;
  width: number;
  height: number;
  /** The way the mouse went, in the picture's pixels. */
  trail: [x: number, y: number][];
  cursor: [x: number, y: number] | null;
}

export interface ScreenEvent {
  type: "allowed" | "declined" | "access-on";
}

/** One step of using the computer. Items are named by their number in the last list; spots are screen points. */
export interface ControlStep {
  step: "list" | "read" | "open" | "press" | "click" | "menu" | "drag" | "type" | "key" | "scroll";
  /** The list the numbers come from. */
  list?: string | number;
  n?: number;
  /** The item to drop on. */
  to?: number;
  /** What to list; without it, the app in front. */
  where?: "menu bar" | "menus" | "dock" | "app";
  app?: string;
  url?: string;
  text?: string;
  /** As in "return" or "cmd+l". */
  keys?: string;
  direction?: "up" | "down" | "left" | "right";
  /** 2 for a double click. */
  count?: number;
  x?: number;
  y?: number;
  x2?: number;
  y2?: number;
  /** The user said yes to this very step. */
  confirmed?: boolean;
}

/** The backend's answer, whatever else it holds, and whether the computer is still being used. */
export type ControlAnswer = Record<string, unknown> & {
  ok: boolean;
  error?: string;
  list?: string | number;
  /** The step sends, buys or deletes, and waits for the user's yes. */
  needsConfirm?: boolean;
  /** That step in words. */
  what?: string;
  controlling?: boolean;
};

export type ControlEnd = "done" | "stop" | "esc" | "mouse" | "idle" | "talk" | "access";

export type ControlEvent = { type: "started" | "access-on" } | { type: "stopped"; reason: ControlEnd };

/** The pointer on the copy of the orb that lies above a preview page, in the dashboard page's coordinates. */
export interface OrbPointer {
  type: string;
  x: number;
  y: number;
  buttons: number;
  id: unknown;
}
