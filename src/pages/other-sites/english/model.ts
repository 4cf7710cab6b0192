/** What the overlay shows, and the few rules about its words. */
import type { DictionarySense, OverlayState, WordEntry } from "../../../common/contract/records/english.ts";
import type { CaptionLine } from "../../../common/rules/videos/caption-lines.ts";
import { holdsPhrase, wordKey } from "../../../common/rules/videos/words.ts";

export type Origin = "lines" | "words";

/** One word and what is known of it by now. */
export interface Card {
  /** 0 for one that was saved before, to which no answer comes. */
  requestId: number;
  status: "loading" | "ready" | "failed";
  /** Where Back leads. */
  from: Origin;
  word: string;
  line: string;
  start: number;
  context: string[];
  videoId: string;
  entry: WordEntry | null;
  /** Undefined until the dictionary has answered. */
  dict: DictionarySense | null | undefined;
  error: string;
}

export interface Model extends OverlayState {
  view: "" | "lines" | "card" | "words";
  /** The lines from the moments before the pause. */
  lines: CaptionLine[];
  pausedAt: number;
  card: Card | null;
  /** Empty on a page without a video. */
  videoId: string;
  isPaused: boolean;
  hasNoCaptions: boolean;
}

/** The AI's meaning for the card's line, once there is one. */
export function aiAnswer({ entry }: Card): WordEntry | null {
  return entry?.ai ? entry : null;
}

/** The saved word, or an expression of that line which the word belongs to. */
export function savedFor(model: Model, word: string, line: string): WordEntry | undefined {
  const saved = model.history.find(({ videoId }) => videoId === model.videoId)?.words ?? [];
  const key = wordKey(word);
  return (
    saved.find((entry) => entry.line === line && holdsPhrase(entry.word, word)) ??
    saved.find((entry) => wordKey(entry.word) === key)
  );
}

export function dayLabel(at: number, locale: string, now = Date.now()): string {
  const [day, today] = [new Date(at), new Date(now)];
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  if (day.toDateString() === today.toDateString()) return "Today";
  if (day.toDateString() === yesterday.toDateString()) return "Yesterday";
  const year = day.getFullYear() === today.getFullYear() ? undefined : "numeric";
  return day.toLocaleDateString(locale, { day: "numeric", month: "short", year });
}
