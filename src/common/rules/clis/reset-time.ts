/** When an allowance is there again, from the words of the agent that says so. */
import { instantAt, isZone } from "../schedules/rule-times.ts";

const DAY_MS = 86_400_000;
const UNIT_MS: Record<string, number> = { ms: 1, s: 1000, m: 60_000, h: 3_600_000, d: DAY_MS };

const MONTHS = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];
const ZONE = /^\s*(?:\(([^()]+)\)|(UTC|GMT|Z)\b)/i;
/** "in 2 hours 5 minutes" */
const SPAN = /^in\s+((?:\d+(?:\.\d+)?\s*(?:ms|[dhms])[a-z]*(?:,|\s+and\b)?\s*)+)/i;
/** "2026-08-08 00:00" */
const DATED = /^(\d{4})-(\d\d)-(\d\d)[ T](\d\d):(\d\d)(?::[\d.]+)?/;
/** "8:20 PM", "Sep 20 at 9am", "Jan 4th, 2027 7:49 PM" */
const SPOKEN =
  /^(?:([a-z]{3})[a-z]*\s+(\d{1,2})(?:[a-z]{2})?(?:,?\s+(\d{4}))?(?:,|\s+at)?\s+)?(\d{1,2})(?::(\d\d))?\s*(am|pm)\b/i;

/** The time that the words name, or 0 for none. It is this computer's time unless they name a zone. */
export function resetTime(words: string, now: number): number {
  const text = words.trim().replace(/^(?:at|on)\s+/i, "");
  const [, span = ""] = SPAN.exec(text) ?? [];
  if (span)
    return [...span.matchAll(/([\d.]+)\s*(ms|[dhms])/gi)].reduce(
      (at, [, count, unit]) => at + Number(count) * UNIT_MS[unit!.toLowerCase()]!,
      now,
    );

  const dated = DATED.exec(text);
  const spoken = SPOKEN.exec(text);
  const [written = ""] = dated ?? spoken ?? [];
  if (!written) return 0;
  const [, named = "", utc = ""] = ZONE.exec(text.slice(written.length)) ?? [];
  const own = Intl.DateTimeFormat().resolvedOptions().timeZone;
  const zone = utc ? "UTC" : isZone(named) ? named : own;
  const at = (year: number, month: number, day: number, hour: number, minute: number) =>
    instantAt(Date.UTC(year, month, day, hour, minute), zone) ?? 0;
  if (dated) {
    const [year = 0, month = 0, day = 0, hour = 0, minute = 0] = dated.slice(1).map(Number);
    return at(year, month - 1, day, hour, minute);
  }

  const [, month = "", day, year, hour, minute = 0, half = ""] = spoken!;
  const clock = [(Number(hour) % 12) + (half.toLowerCase() === "pm" ? 12 : 0), Number(minute)] as const;
  const today = new Date(now);
  const thisYear = today.getFullYear();
  if (!month) {
    // The zone's own day may be yesterday or tomorrow here.
    const days = [-1, 0, 1, 2].map((ahead) =>
      at(thisYear, today.getMonth(), today.getDate() + ahead, ...clock),
    );
    return days.find((time) => time > now) ?? 0;
  }
  const monthAt = MONTHS.indexOf(month.toLowerCase());
  if (monthAt < 0) return 0;
  const inYear = (of: number) => at(of, monthAt, Number(day), ...clock);
  if (year) return inYear(Number(year));
  return inYear(thisYear) < now - DAY_MS ? inYear(thisYear + 1) : inYear(thisYear);
}
