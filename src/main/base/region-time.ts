import { dateForm } from "../../common/rules/date-form.ts";
import { dateLocale } from "../../common/rules/date-locale.ts";

const CLOCK = { hour: "numeric", minute: "2-digit" } as const;

/** For texts that the user reads: in the style of the computer's region, as the pages write times too. */
export function regionTime(at: number, form: Intl.DateTimeFormatOptions = CLOCK): string {
  return dateForm(form, dateLocale(process.env))(at);
}
