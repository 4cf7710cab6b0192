import { dateForm } from "../../common/rules/date-form.ts";
import { dateLocale } from "../../common/rules/date-locale.ts";

const CLOCK = { hour: "numeric", minute: "2-digit" } as const;
/** Further away, a day of the week may name two days. */
const NEAR_MS = 6 * 24 * 60 * 60 * 1000;

/** For texts that the user reads: in the style of the computer's region, as the pages write times too. */
export function regionTime(at: number, form: Intl.DateTimeFormatOptions = CLOCK): string {
  return dateForm(form, dateLocale(process.env))(at);
}

/** "at 3:00 PM" on the same day, "Mon at 6:29 PM" in the next ones, else "Jan 4 at 6:29 PM". */
export function resetWords(when: number, now: number): string {
  const time = `at ${regionTime(when)}`;
  if (new Date(when).toDateString() === new Date(now).toDateString()) return time;
  const isNear = when - now < NEAR_MS;
  return `${regionTime(when, isNear ? { weekday: "short" } : { month: "short", day: "numeric" })} ${time}`;
}
