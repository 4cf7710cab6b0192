/** English learning: what it keeps, and what its overlay on a video page and the main process tell each other. */
import type { AppTheme } from "./app.ts";

export interface EnglishSettings {
  enabled: boolean;
}

/** What a dictionary says first about a word. */
export interface DictionarySense {
  word: string;
  /** Such as "noun". */
  type: string;
  meaning: string;
  /** May be empty. */
  example: string;
}

export interface WordEntry extends DictionarySense {
  /** The caption line that it was looked up in. */
  line: string;
  videoId: string;
  /** Seconds into the video. */
  start: number;
  at: number;
  /** False while only the dictionary has answered. */
  ai: boolean;
  dict: DictionarySense | null;
}

export interface WordGroup {
  videoId: string;
  title: string;
  /** When a word was last saved in it. */
  at: number;
  /** In the video's order. */
  words: WordEntry[];
}

export interface OverlayState {
  settings: EnglishSettings;
  /** The newest video first. */
  history: WordGroup[];
  theme: AppTheme;
  /** The video's page writes dates in the language of the browser's menus. */
  dateLocale: string;
}

export interface WordQuestion {
  /** A number that the overlay counts up, to match each answer with its request. */
  requestId: number;
  word: string;
  line: string;
  start: number;
  /** The caption lines around the word's own. */
  context: string[];
  videoId: string;
  title: string;
}

export type FromOverlay =
  | ({ type: "lookup" } & WordQuestion)
  | { type: "remove"; videoId: string; word: string }
  | { type: "restore"; entry: WordEntry; title: string }
  | { type: "settings"; enabled: boolean };

export type ToOverlay =
  | { type: "dictionary"; requestId: number; dict: DictionarySense | null }
  | { type: "meaning"; requestId: number; entry: WordEntry }
  /** `entry` is the word as saved with the dictionary's meaning. */
  | { type: "lookup-failed"; requestId: number; text: string; entry: WordEntry | null }
  | { type: "state"; state: OverlayState }
  | { type: "teardown" };

export interface OverlayConfig {
  css: string;
  state: OverlayState;
}
