/** The backend's dictation statistics, read in one place for every screen that shows them. */
import { fieldsOf, isFields, numberOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { HEATMAP_DAYS } from "../../../common/rules/usage/usage-keys.ts";
import { getJSON } from "../backend-calls.ts";

/** The typing speed that the backend measures the time saved against. */
export const TYPING_WPM = 40;

export interface DictationDay {
  /** YYYY-MM-DD, on this computer's calendar. */
  date: string;
  words: number;
  durationSec: number;
}

export type DictationStats = ReturnType<typeof createDictationStats>;

/** If a request fails, the figures from the last answer stay. */
export function createDictationStats(read = getJSON) {
  const listeners = new Set<() => void>();
  const stats = {
    /** The figures of all time. Null until they have been answered. */
    summary: null as { words: number; dictations: number; minutesSaved: number } | null,
    /** Oldest first, today last. */
    days: [] as DictationDay[],
    /** Whether one of the two requests has been answered. Until then there is no figure to show. */
    isLoaded: false,
    onChange: (listener: () => void) => void listeners.add(listener),
    refresh,
  };

  async function refresh(): Promise<void> {
    const [summary, daily] = await Promise.all(
      ["summary", `daily?days=${HEATMAP_DAYS}&tz=local`].map((route) =>
        read(`/api/stats/${route}`).catch(() => null),
      ),
    );
    if (isFields(summary)) {
      stats.summary = {
        words: numberOf(summary.total_words),
        dictations: numberOf(summary.total_dictations),
        minutesSaved: numberOf(summary.est_minutes_saved),
      };
    }
    if (Array.isArray(daily)) {
      stats.days = recordsOf(daily)
        .map(dayOf)
        .filter(({ date }) => date)
        .sort((one, other) => one.date.localeCompare(other.date));
    }
    stats.isLoaded ||= isFields(summary) || Array.isArray(daily);
    for (const listener of listeners) listener();
  }

  return stats;
}

function dayOf(row: unknown): DictationDay {
  const { date, words, durationSec } = fieldsOf(row);
  return {
    date: textOf(date),
    words: Math.max(numberOf(words), 0),
    durationSec: Math.max(numberOf(durationSec), 0),
  };
}

/** The dashboard keeps it current. */
export const dictationStats = createDictationStats();
