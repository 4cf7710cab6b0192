/** When a spoken time is, on this computer's clock. */
import { numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { PlainError } from "../../../common/rules/plain-error.ts";
import { DAY_NAMES } from "../../../common/rules/schedules/day-names.ts";
import { clockTime } from "../clock-time.ts";

const MINUTE_MS = 60_000;
const HALF_DAY = 12;
/** On another day a bare "three" is in the afternoon and a bare "eight" in the morning. */
const FIRST_MORNING_HOUR = 7;

export interface SpokenTime {
  /** Wins over the others. */
  inMinutes?: unknown;
  /** As in "6", "6:30", "6 pm" or "18:30". */
  time?: unknown;
  /** "today", "tomorrow", a weekday, or YYYY-MM-DD. Without one it is the next such time. */
  date?: unknown;
}

/** Throws a sentence for a time that has passed or can't be read. */
export function timeOf(spoken: SpokenTime, now: number): number {
  const minutes = numberOf(spoken.inMinutes);
  const at =
    minutes > 0 ? now + minutes * MINUTE_MS : clockTimeOf(textOf(spoken.time), textOf(spoken.date), now);
  if (Number.isNaN(new Date(at).getTime())) throw new PlainError("That time could not be understood.");
  return at;
}

function clockTimeOf(time: string, date: string, now: number): number {
  if (!time.trim()) throw new PlainError("Ask the user when.");
  const [, hourText = "", minuteText = "0", half = ""] =
    /^(\d{1,2})(?:[:.](\d{2}))?\s*(?:([ap])\.?\s*m\.?)?$/i.exec(time.trim()) ?? [];
  const hour = Number(hourText);
  const minute = Number(minuteText);
  if (!hourText || hour > 23 || minute > 59 || (half && (hour < 1 || hour > HALF_DAY)))
    throw new PlainError("That time could not be understood.");

  const isBare = !half && hour >= 1 && hour <= HALF_DAY && !hourText.startsWith("0");
  const morning = half ? (hour % HALF_DAY) + (/p/i.test(half) ? HALF_DAY : 0) : hour;
  const hours = isBare ? [hour % HALF_DAY, (hour % HALF_DAY) + HALF_DAY] : [morning];

  const days = daysOf(date.trim().toLowerCase(), now);
  const isAnotherDay = date.trim() !== "" && dayStart(now, 0) < days[0]!;
  const wanted = isBare && isAnotherDay ? [hour < FIRST_MORNING_HOUR ? hours[1]! : hour] : hours;
  const next = days
    .flatMap((day) => wanted.map((each) => new Date(day).setHours(each, minute, 0, 0)))
    .find((at) => at > now);
  if (!next) throw new PlainError("That time has passed already.");
  return next;
}

/** The starts of the days that are meant, soonest first. */
function daysOf(date: string, now: number): number[] {
  if (!date) return [dayStart(now, 0), dayStart(now, 1)];
  if (date === "today") return [dayStart(now, 0)];
  if (date === "tomorrow") return [dayStart(now, 1)];
  const weekday = DAY_NAMES.findIndex((name) => name.toLowerCase() === date);
  if (weekday >= 0) {
    const ahead = (weekday - new Date(now).getDay() + 7) % 7;
    return [dayStart(now, ahead), dayStart(now, ahead + 7)];
  }
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(date) ?? [];
  const start = new Date(Number(year), Number(month) - 1, Number(day));
  // The calendar would take the 31st of February for a day in March.
  if (start.getDate() !== Number(day)) throw new PlainError("That day could not be understood.");
  return [start.getTime()];
}

function dayStart(now: number, ahead: number): number {
  const day = new Date(now);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + ahead).getTime();
}

/** As in "at 6:00 PM", "tomorrow at 6:00 PM" or "on Monday, 4 January at 6:00 PM". */
export function whenText(at: number, now: number): string {
  const time = `at ${clockTime(at)}`;
  if (at < dayStart(now, 1)) return time;
  if (at < dayStart(now, 2)) return `tomorrow ${time}`;
  const day = new Date(at).toLocaleDateString("en-GB", { weekday: "long", day: "numeric", month: "long" });
  return `on ${day} ${time}`;
}
