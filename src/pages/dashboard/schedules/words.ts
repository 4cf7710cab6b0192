/** How schedules say their times and how their runs ended. A time is told on the clock of the schedule's own zone. */
import type { Schedule, ScheduleRun, ScheduleTime } from "../../../common/contract/schedules.ts";
import { dateForm } from "../../../common/rules/date-form.ts";
import { DAY_NAMES } from "../../../common/rules/schedules/day-names.ts";
import type { IconName } from "../../design/icons.ts";
import { clockTime } from "../../shared/formats.ts";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** Stands between the parts of a line. */
export const DOT = " · ";

/** A text that is the same for all moments of one day. */
const dayKey = dateForm({}, "en-CA");
const weekdayOf = dateForm({ weekday: "short" });
/** "Tue, Oct 7" */
const dateText = dateForm({ weekday: "short", month: "short", day: "numeric" });

export const ownZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** "Today", "Tomorrow", "Tue" within six days, and then "Tue, Oct 7". */
export function dayWord(at: number, zone?: string): string {
  const now = Date.now();
  const day = dayKey(at, zone);
  if (day === dayKey(now, zone)) return "Today";
  if (day === dayKey(now + DAY_MS, zone)) return "Tomorrow";
  return (at > now && at - now < 6 * DAY_MS ? weekdayOf : dateText)(at, zone);
}

/** For the middle of a sentence, where "Today" is "today". */
const dayIn = (at: number, zone?: string): string => dayWord(at, zone).replace(/^To/, "to");

/** "today at 9:05 PM" */
export const momentIn = (at: number, zone?: string): string => `${dayIn(at, zone)} at ${clockTime(at, zone)}`;

/** "tomorrow, Tue, Oct 7 at 9:05 PM" */
export function fullMoment(at: number, zone?: string): string {
  const day = dayIn(at, zone);
  return `${day.startsWith("to") ? `${day}, ` : ""}${dateText(at, zone)} at ${clockTime(at, zone)}`;
}

/** Empty for a schedule on this computer's own clock. */
export const zoneNote = (zone: string): string => (zone && zone !== ownZone() ? ` (${zone})` : "");

export function whenText({ when }: Pick<Schedule, "when">): string {
  const note = zoneNote(when.timezone);
  if (when.frequency === "once") return `Once, ${momentIn(when.at, when.timezone)}${note}`;
  return `${dayRule(when)} at ${clockOf(when.time)}${note}`;
}

function dayRule({ frequency, weekday }: Exclude<ScheduleTime, { frequency: "once" }>): string {
  if (frequency === "weekly") return `${DAY_NAMES[weekday]}s`;
  return frequency === "weekdays" ? "Weekdays" : "Every day";
}

/** "00:30" is "12:30 AM", where that is how the computer writes it. */
const clockOf = (time: string): string => clockTime(Date.parse(`2000-01-01T${time}Z`), "UTC");

export function nextText({ enabled, nextAt, when }: Schedule): string {
  return enabled && nextAt ? `${dayWord(nextAt, when.timezone)} ${clockTime(nextAt, when.timezone)}` : "";
}

/** Empty for anything twelve hours away or more. */
export function inText(at: number): string {
  const minutes = Math.round((at - Date.now()) / MINUTE_MS);
  if (minutes < 1) return "In a moment";
  if (minutes < 60) return `In ${minutes} min`;
  if (minutes >= 720) return "";
  const rest = minutes % 60;
  return `In ${Math.floor(minutes / 60)} h${rest ? ` ${rest} min` : ""}`;
}

export function durationText({ at, finishedAt }: ScheduleRun): string {
  if (!at || !finishedAt) return "";
  const seconds = Math.round((finishedAt - at) / 1000);
  if (seconds < 60) return `${seconds} s`;
  const rest = seconds % 60;
  return `${Math.floor(seconds / 60)} min${rest ? ` ${rest} s` : ""}`;
}

interface StatusWords {
  word: string;
  icon: IconName | "";
  tone: "" | "accent" | "amber" | "danger";
}

const STATUSES: Record<ScheduleRun["status"], StatusWords> = {
  done: { word: "Done", icon: "check", tone: "accent" },
  "needs-you": { word: "Needs you", icon: "bell", tone: "amber" },
  failed: { word: "Failed", icon: "warning", tone: "danger" },
  missed: { word: "Missed", icon: "clock", tone: "amber" },
  interrupted: { word: "Interrupted", icon: "warning", tone: "amber" },
  skipped: { word: "Skipped", icon: "x", tone: "" },
  stopped: { word: "Stopped", icon: "stop", tone: "" },
  // It shows a spinner.
  running: { word: "Running", icon: "", tone: "" },
};

/** A file from a later release may hold a status that this one doesn't know. */
export function statusWords(status: ScheduleRun["status"]): StatusWords {
  return Object.hasOwn(STATUSES, status) ? STATUSES[status] : { word: status, icon: "info", tone: "" };
}

/** A run that waits for the user's answer to a card goes on afterwards. */
export const isUnderWay = (run: ScheduleRun | undefined): boolean =>
  run?.status === "running" || run?.asksUser === true;

/** Whether a schedule that runs once has done so. It has no other run unless it is edited. */
export const isFinished = ({ when, nextAt, runs }: Schedule): boolean =>
  when.frequency === "once" && nextAt === null && !isUnderWay(runs[0]);
