import { dateForm } from "../../common/rules/date-form.ts";

const MINUTE_S = 60;
const HOUR_S = 3600;
const DAY_S = 86_400;

/** "Mar 5" */
export const monthDay = dateForm({ month: "short", day: "numeric" });
/** "Mar 5, 2026" */
export const fullDate = dateForm({ month: "short", day: "numeric", year: "numeric" });
/** "2:30 PM" */
export const clockTime = dateForm({ hour: "numeric", minute: "2-digit" });
/** "Mar 5, 2:30 PM" */
export const dateAndTime = dateForm({ month: "short", day: "numeric", hour: "numeric", minute: "2-digit" });

/** "just now", "5m ago", "yesterday", "Mar 5" */
export function relTime(timestamp: string, now = Date.now()): string {
  const then = new Date(timestamp);
  if (Number.isNaN(then.getTime())) return "·";
  const seconds = (now - then.getTime()) / 1000;
  if (seconds < 45) return "just now";
  if (seconds < HOUR_S) return `${Math.round(seconds / MINUTE_S)}m ago`;
  if (seconds < DAY_S) return `${Math.round(seconds / HOUR_S)}h ago`;
  if (seconds < 2 * DAY_S) return "yesterday";
  if (seconds < 7 * DAY_S) return `${Math.round(seconds / DAY_S)}d ago`;
  return monthDay(then.getTime());
}

/** 12345.6 is "12,346". By hand, since the browser's own way costs the first screen 20 ms to read its language data. */
export function fmtInt(value: unknown): string {
  return String(Math.round(Number(value)) || 0).replaceAll(/\B(?=(\d{3})+$)/g, ",");
}

/** "1 turn", "1,200 turns" */
export function countLabel(count: number, noun: string): string {
  const whole = Math.max(Math.round(count) || 0, 0);
  return `${fmtInt(whole)} ${noun}${whole === 1 ? "" : "s"}`;
}

/** A day of this computer's calendar, given as YYYY-MM-DD. What is no date is answered as it is. */
export function fmtDay(date: string, form: Intl.DateTimeFormatOptions): string {
  const day = new Date(`${date}T12:00`);
  return Number.isNaN(day.getTime()) ? date : day.toLocaleDateString(undefined, form);
}

export function oldReviewsNote(count: number): string {
  return `${countLabel(count, "review")} from before reviews kept token counts ${count === 1 ? "is" : "are"} not included.`;
}

/** "512 B", "2 KB", "1.5 MB" */
export function sizeLabel(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 * 1024 ? `${Math.round(bytes / 1024)} KB` : `${(bytes / 1024 / 1024).toFixed(1)} MB`;
}
