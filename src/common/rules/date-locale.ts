/**
 * The language for dates and times: English, as the rest of the app, with the order and the clock of the computer's region.
 * Germany gets "28 Dec, 18:05".
 */
export function dateLocale({ LC_ALL, LC_TIME }: Record<string, string | undefined> = {}): string {
  const own = knownTag(LC_ALL || LC_TIME) ?? systemLocale();
  const locale = new Intl.Locale(own);
  if (locale.language === "en") return own;
  const regional = `en-${locale.maximize().region}`;
  if (Intl.DateTimeFormat(regional).resolvedOptions().locale === regional) return regional;
  // Few regions have an English of their own. These two are the world's, with 24 and with 12 hours.
  const { hourCycle } = new Intl.DateTimeFormat(own, { hour: "numeric" }).resolvedOptions();
  return hourCycle === "h23" ? "en-150" : "en-001";
}

/**
 * The system's language. Any `Intl` object knows it, but the first one for dates takes 20 ms and 4 MB, and
 * there may be no date to write.
 */
export function systemLocale(): string {
  return new Intl.PluralRules().resolvedOptions().locale;
}

/** "de_DE.UTF-8" is "de-DE". "C" names no language. */
function knownTag(posix = ""): string | undefined {
  const tag = posix.replace(/[.@].*/, "").replace("_", "-");
  try {
    return Intl.PluralRules.supportedLocalesOf(tag)[0];
  } catch {
    return undefined;
  }
}
