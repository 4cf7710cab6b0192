/** When a repeating rule runs next, on the wall clock of its own time zone, whatever that clock jumps over. */
import type { RepeatRule } from "../../contract/records/chat-work.ts";
import { type Fields, textOf } from "../loose-json.ts";
import { PlainError } from "../plain-error.ts";

export type RuleTime = Pick<RepeatRule, "frequency" | "time" | "timezone" | "weekday">;

/** What a zone's wall clock shows at an instant, as milliseconds: the same reading taken for a UTC time. */
type WallClock = (at: number) => number;

export const FREQUENCIES: readonly string[] = [
  "daily",
  "weekdays",
  "weekly",
] satisfies RuleTime["frequency"][];

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** A change of the clocks near a wall time lies between these two instants around it. */
const AROUND_MS = 1.5 * DAY_MS;
/** How far to search. A weekly rule skips a week if the clocks jump over its time on the next day. */
const DAYS_AHEAD = 17;
const MAX_ZONE_CHARS = 100;

/** The checked rule. Throws a sentence for the user if a field can't be used. */
export function repeatOptions(input: Fields): RepeatRule {
  const { frequency, time, timezone, missed } = input;
  const weekday = frequency === "weekly" ? Number(input.weekday) : 0;
  const refuse = (sentence: string): never => {
    throw new PlainError(sentence);
  };
  if (!FREQUENCIES.includes(textOf(frequency))) refuse("Choose a frequency.");
  if (!isTime(time)) refuse("Choose a valid time.");
  if (typeof timezone !== "string" || timezone.length > MAX_ZONE_CHARS) refuse("Choose a timezone.");
  if (!isZone(timezone)) refuse("Choose a valid timezone, such as Asia/Kolkata.");
  if (missed !== "catch-up" && missed !== "skip") refuse("Choose what happens when a run is missed.");
  if (!isWeekday(weekday)) refuse("Choose a weekday.");
  return { frequency, time, timezone, missed, weekday } as RepeatRule;
}

export const isTime = (time: unknown): time is string =>
  typeof time === "string" && /^(?:[01]\d|2[0-3]):[0-5]\d$/.test(time);

export const isWeekday = (day: unknown): day is number =>
  typeof day === "number" && Number.isInteger(day) && day >= 0 && day <= 6;

export function isZone(timezone: unknown): timezone is string {
  if (typeof timezone !== "string" || !timezone || timezone.length > MAX_ZONE_CHARS) return false;
  try {
    wallClockOf(timezone);
    return true;
  } catch {
    return false;
  }
}

/**
 * The first instant after the given one at which the rule's zone shows its time on an allowed day. A day whose clocks
 * jump over the time is left out, and of a time that comes twice only the first counts.
 */
export function nextRun({ frequency, time, timezone, weekday }: RuleTime, after: number): number {
  const wallAt = wallClockOf(timezone);
  const today = Math.floor(wallAt(after) / DAY_MS) * DAY_MS;
  const [hour = 0, minute = 0] = time.split(":").map(Number);
  for (let ahead = 0; ahead < DAYS_AHEAD; ahead += 1) {
    const date = today + ahead * DAY_MS;
    const day = new Date(date).getUTCDay();
    if (frequency === "weekdays" && (day === 0 || day === 6)) continue;
    if (frequency === "weekly" && day !== weekday) continue;
    const at = firstInstant(wallAt, date + (hour * 60 + minute) * MINUTE_MS);
    if (at !== undefined && at > after) return at;
  }
  throw new Error("The next repeat time could not be calculated.");
}

/** When the zone's clock first shows this reading, written as a UTC time. Undefined when it never does. */
export function instantAt(wall: number, timezone: string): number | undefined {
  return firstInstant(wallClockOf(timezone), wall);
}

function firstInstant(wallAt: WallClock, wall: number): number | undefined {
  const offsets = [-AROUND_MS, 0, AROUND_MS].map((away) => wallAt(wall + away) - (wall + away));
  const instants = offsets.map((offset) => wall - offset).filter((at) => wallAt(at) === wall);
  return instants.length > 0 ? Math.min(...instants) : undefined;
}

/** Making one takes a hundred times as long as reading it, and each saved schedule asks several times at the start. */
const wallClocks = new Map<string, WallClock>();

/** Throws for a zone that the computer doesn't know. */
function wallClockOf(timezone: string): WallClock {
  const clock = wallClocks.get(timezone) ?? newWallClock(timezone);
  wallClocks.set(timezone, clock);
  return clock;
}

function newWallClock(timezone: string): WallClock {
  const numeric = "numeric";
  const reader = new Intl.DateTimeFormat("en-US", {
    timeZone: timezone,
    hourCycle: "h23",
    calendar: "gregory",
    numberingSystem: "latn",
    year: numeric,
    month: numeric,
    day: numeric,
    hour: numeric,
    minute: numeric,
  });
  return (at) => {
    const parts = Object.fromEntries(
      reader.formatToParts(at).map(({ type, value }) => [type, Number(value)]),
    );
    return Date.UTC(parts.year!, parts.month! - 1, parts.day, parts.hour, parts.minute);
  };
}
