/** Times and lengths as the Meetings screen writes them: in the style and the time zone of this computer. */
import type { MeetingRow } from "../../contract/records/meetings.ts";
import { clockText } from "../clock-text.ts";
import { dateForm } from "../date-form.ts";
import { numberOf } from "../loose-json.ts";

const DAY_MS = 86_400_000;
const MONTH_DAY = { month: "short", day: "numeric" } as const;
const TIME = { hour: "numeric", minute: "2-digit" } as const;
const clockTime = dateForm(TIME);
const dateAndTime = dateForm({ ...MONTH_DAY, ...TIME });
const dayThisYear = dateForm({ weekday: "short", ...MONTH_DAY });
const dayOfAnyYear = dateForm({ year: "numeric", ...MONTH_DAY });

export type MeetingPhase = "recording" | "processing" | "ready";

/** A failed meeting is over, and so counts as ready. */
export function meetingPhase({ status }: Pick<MeetingRow, "status">): MeetingPhase {
  return status === "recording" || status === "processing" ? status : "ready";
}

/** "1:05", "1:02:05" */
export function meetingDuration(ms: unknown): string {
  return clockText(numberOf(ms) / 1000);
}

/** "2 min", and below half a minute "29 sec" */
export function meetingMinutes(ms: unknown): string {
  const minutes = Math.round(numberOf(ms) / 60_000);
  return minutes >= 1 ? `${minutes} min` : `${Math.max(0, Math.round(numberOf(ms) / 1000))} sec`;
}

/** "9:05 AM", or empty for a bad time. */
export function meetingClockTime(value: unknown): string {
  return written(value, clockTime);
}

/** "Mar 4, 3:05 PM", or empty for a bad time. */
export function meetingDate(value: unknown): string {
  return written(value, dateAndTime);
}

/** The heading above the rows of a day. */
export function meetingDayGroup(value: unknown, now = Date.now()): string {
  const date = dateOf(value);
  if (!date) return "Earlier";
  const day = date.toDateString();
  if (day === new Date(now).toDateString()) return "Today";
  if (day === new Date(now - DAY_MS).toDateString()) return "Yesterday";
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  return (isThisYear ? dayThisYear : dayOfAnyYear)(date.getTime());
}

export function speakerCountLabel(count: unknown): string {
  const speakers = numberOf(count);
  return speakers > 0 ? `${speakers} speaker${speakers === 1 ? "" : "s"}` : "";
}

function written(value: unknown, write: (at: number) => string): string {
  const date = dateOf(value);
  return date ? write(date.getTime()) : "";
}

function dateOf(value: unknown): Date | null {
  if (typeof value !== "number" && (typeof value !== "string" || !value)) return null;
  const date = new Date(value);
  return Number.isNaN(date.getTime()) ? null : date;
}
