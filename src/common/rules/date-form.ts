const MINUTE_MS = 60_000;

/**
 * Writes times in one form, in the style of this computer unless a language is named, and on the clock of the given zone
 * or of this computer. Making a formatter takes a hundred times as long as using it, and lists write hundreds of times at
 * once, so one is kept for each zone.
 */
export function dateForm(form: Intl.DateTimeFormatOptions, locale?: string) {
  const writers = new Map<string | undefined, Intl.DateTimeFormat>();
  return (at: number, zone?: string): string => {
    const date = new Date(at);
    if (Number.isNaN(date.getTime())) return String(date);
    const writer = writers.get(zone) ?? new Intl.DateTimeFormat(locale, { ...form, timeZone: zone ?? "UTC" });
    writers.set(zone, writer);
    // A kept formatter doesn't notice when the computer moves to another zone, but a date does.
    const written = writer.format(zone === undefined ? at - date.getTimezoneOffset() * MINUTE_MS : at);
    // Some language data has a narrow space before AM and PM.
    return written.replaceAll(/\s/g, " ");
  };
}
