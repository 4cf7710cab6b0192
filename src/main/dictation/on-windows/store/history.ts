/** The dictations of this computer, and what they add up to. */
import type { DictationRow } from "../../../../common/contract/records/backend.ts";
import { dayKey } from "../../../../common/rules/usage/usage-keys.ts";
import type { DictationFile } from "./dictation-file.ts";
import { type DayMap, type DayTotals, looseNumber, type StoredDictation, type StoreState } from "./state.ts";
import { countWords, topPhrases, topWords } from "./words.ts";

/** The file is written whole at every change, so it can't grow for ever. */
export const MAX_HISTORY_ROWS = 2000;
/**
 * Bounds the rows that `daily` builds for one request, however many days it asks for. The archive
 * itself isn't cut by it.
 */
const MAX_DAILY_DAYS = 3660;
/**
 * The speed that dictating is measured against: 400 words take 10 minutes to type, so 400 words
 * dictated in 180 seconds save 10 - 3 = 7 minutes.
 */
const TYPING_WPM = 40;

/**
 * What `history` shows of a row. `app_name` and `bundle_id` are stored too, but are not among
 * these.
 */
const HISTORY_FIELDS = [
  "id",
  "created_at",
  "raw",
  "formatted",
  "duration_sec",
  "words",
  "used_llm",
  "formatter_route",
  "route_reason",
  "format_ms",
  "fast_candidate",
  "llm_output",
  "total_ms",
  "release_to_paste_ms",
  "screen_context_status",
  "screen_context_candidates",
] as const satisfies (keyof DictationRow)[];

/** What changed the words that were heard. */
export type ChangedBy = ("dictionary" | "expansions")[];

export interface DictationRecord {
  rawText: string;
  text: string;
  durationMs: number;
  /** Null when the words were not pasted. */
  releaseToPasteMs: number | null;
  changedBy: ChangedBy;
}

export interface DictationStatsSummary {
  total_dictations: number;
  total_words: number;
  total_duration_sec: number;
  est_minutes_saved: number;
  avg_words_per_dictation: number;
}

export interface DictationDailyRow extends DayTotals {
  date: string;
  edits: number;
  editedWords: number;
  editedChars: number;
}

export type History = ReturnType<typeof createHistory>;

/**
 * A dictation is either a row or part of the archive's numbers, never both, so statistics have to
 * add the two up.
 */
export function createHistory(file: DictationFile, maxHistory = MAX_HISTORY_ROWS) {
  // Asked for anew each time: after a failed change the file holds a new state object, and a kept
  // list would be the abandoned one.
  const rows = () => file.state().dictations;
  const texts = () => rows().map(({ formatted }) => formatted);

  return {
    logDictation({ rawText, text, durationMs, releaseToPasteMs, changedBy }: DictationRecord): DictationRow {
      // The new id, the row and the trimming belong to one change, so a failed save takes back all
      // three.
      return file.change((state) => {
        const row: StoredDictation = {
          id: state.nextId.dictation++,
          raw: rawText,
          formatted: text,
          duration_sec: Math.max(0, looseNumber(durationMs) / 1000),
          words: countWords(text),
          created_at: file.stamp(),
          used_llm: 0,
          formatter_route: "agy",
          route_reason: changedBy.join(",") || "as_heard",
          format_ms: 0,
          fast_candidate: "",
          llm_output: "",
          total_ms: null,
          release_to_paste_ms: releaseToPasteMs === null ? null : Math.max(0, looseNumber(releaseToPasteMs)),
          app_name: "",
          bundle_id: "",
          screen_context_status: "",
          screen_context_candidates: 0,
        };
        state.dictations.push(row);
        trimHistory(state, maxHistory);
        return { ...row, used_llm: false };
      });
    },

    /** The newest first. */
    history(limit = 50): Partial<DictationRow>[] {
      // At least 1, because `slice(-0)` would give the whole list. A limit of 0 or less therefore
      // gives the newest row.
      return rows()
        .slice(-Math.max(1, limit))
        .reverse()
        .map((row) => Object.fromEntries(HISTORY_FIELDS.map((name) => [name, row[name] ?? null])));
    },

    summary(): DictationStatsSummary {
      // The sums start from the archive, so they don't drop when old rows go. Rounding comes last,
      // or small errors would add up.
      const { total } = file.state().archive;
      const dictations = total.dictations + rows().length;
      const words = rows().reduce((sum, row) => sum + row.words, total.words);
      const durationSec = rows().reduce((sum, row) => sum + row.duration_sec, total.durationSec);
      return {
        total_dictations: dictations,
        total_words: words,
        total_duration_sec: twoDecimals(durationSec),
        est_minutes_saved: twoDecimals(Math.max(0, words / TYPING_WPM - durationSec / 60)),
        avg_words_per_dictation: dictations ? twoDecimals(words / dictations) : 0,
      };
    },

    /** The oldest day first, today last. */
    daily(days = 30, calendar: "local" | "utc" = "utc"): DictationDailyRow[] {
      // `addTo` writes into the map it is given. Without the copy, each call would add the rows to
      // the archive once more, and the next save would keep that.
      const totals = structuredClone(file.state().archive[calendar]);
      for (const row of rows()) addTo(totals, dayOf(row, calendar), row);
      return lastDays(file.clock.now(), Math.min(Math.max(1, days), MAX_DAILY_DAYS), calendar).map((date) => {
        // A day without dictations is listed with zeros. The rounded duration must come after
        // `...day`, which brings the exact one.
        const day = totals[date] ?? noDictations();
        const durationSec = twoDecimals(day.durationSec);
        // Nothing watches here what the user changes in a text after it was pasted.
        return { date, ...day, durationSec, edits: 0, editedWords: 0, editedChars: 0 };
      });
    },

    /** These two know only the dictations that are still in the history: the archive keeps numbers, not words. */
    topWords: (limit = 20) => topWords(texts(), limit),
    topPhrases: (limit = 20) => topPhrases(texts(), limit),
  };
}

/** The oldest rows go, and what they added to the statistics stays. */
function trimHistory({ dictations, archive }: StoreState, maxHistory: number): void {
  // Below the limit the count is negative, which `splice` takes as 0. With 2001 rows and a limit
  // of 2000, one goes.
  for (const row of dictations.splice(0, dictations.length - maxHistory)) {
    archive.total.dictations++;
    archive.total.words += row.words;
    archive.total.durationSec += row.duration_sec;
    // Both calendars are filled now, since the time of day is lost with the row: 23:30 UTC on 1
    // May is already 2 May two hours further east.
    for (const calendar of ["utc", "local"] as const) addTo(archive[calendar], dayOf(row, calendar), row);
  }
}

function dayOf({ created_at }: StoredDictation, calendar: "local" | "utc"): string {
  // `stamp` writes UTC, so the first ten characters are the UTC date.
  return calendar === "utc" ? created_at.slice(0, 10) : dayKey(new Date(created_at));
}

function addTo(days: DayMap, date: string, { words, duration_sec, created_at }: StoredDictation): void {
  days[date] ??= noDictations();
  const day = days[date];
  day.dictations++;
  day.words += words;
  day.durationSec += duration_sec;
  // Stamps from `stamp` have one form and one zone, so comparing them as text compares the times.
  if (!day.lastDictationAt || created_at > day.lastDictationAt) day.lastDictationAt = created_at;
}

function noDictations(): DayTotals {
  return { dictations: 0, words: 0, durationSec: 0, lastDictationAt: null };
}

/** Counted in calendar days, so that a change of the clocks neither skips nor repeats one. */
function lastDays(now: number, count: number, calendar: "local" | "utc"): string[] {
  const today = new Date(now);
  // A day number of 0 or less rolls back into the month before: 1 March less one day is day 0, the
  // last of February.
  const daysAgo = (days: number) =>
    calendar === "utc"
      ? new Date(Date.UTC(today.getUTCFullYear(), today.getUTCMonth(), today.getUTCDate() - days))
          .toISOString()
          .slice(0, 10)
      : dayKey(new Date(today.getFullYear(), today.getMonth(), today.getDate() - days));
  // For a count of 3 this asks for 2, 1 and 0 days ago.
  return Array.from({ length: count }, (_, index) => daysAgo(count - 1 - index));
}

function twoDecimals(value: number): number {
  return Math.round(value * 100) / 100;
}
