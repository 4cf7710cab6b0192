/** What a log loses before it may leave the computer. The rules lean towards removing too much. */

const MOST_CHARS = 262_144;

/** Such a line may hold the user's own words, and is dropped whole. */
const PRIVATE_LINE =
  /\[learn\]|(?:clipboard(?: contents?| text)?|raw|formatted|transcript(?:ion)?|dictation text)"?\s*[:=]/i;

/** In this order, each on what the one before has left. */
const RULES: [RegExp, string][] = [
  [/\b[a-z]:(?:\\\\?|\/)Users(?:\\\\?|\/)[^\\/\s"'<>]+/gi, "<HOME>"],
  [/\/(?:Users|home)\/[^/\s]+/g, "<HOME>"],
  [/(:\/\/)[^/\s@]+@/g, "$1<REDACTED>@"],
  [/\b(Bearer|Basic)\s+[\w.~+/-]+=*/gi, "$1 <REDACTED>"],
  [/\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}\b/g, "<REDACTED_TOKEN>"],
  [
    /(password|passcode|authorization|cookie|secret|api[_-]?key|(?:access|refresh|id)[_-]?token)\\?["']?\s*[:=]\s*(?:"(?:[^"\\]|\\.)*"|'[^']*'|[^\s,;]+)/gi,
    "$1=<REDACTED>",
  ],
  [/([?&](?:token|key|secret|password|code|signature|credential)=)[^&#\s]+/gi, "$1<REDACTED>"],
];

/** A token when it has both letters and digits. */
const LONG_RUN = /\b[\w+/-]{32,}\b/g;

export function sanitizeString(text: string, home: string): string {
  const cut = text.slice(0, MOST_CHARS);
  // A home folder at the root would be found in every path.
  const withoutHome = home.length > 1 ? cut.replaceAll(home, "<HOME>") : cut;
  return RULES.reduce((rest, [pattern, mark]) => rest.replace(pattern, mark), withoutHome).replace(
    LONG_RUN,
    (run) => (/[a-z]/i.test(run) && /\d/.test(run) ? "<REDACTED_TOKEN>" : run),
  );
}

export function sanitizeLog(text: string, home: string): string {
  return text
    .split(/\r?\n/)
    .filter((line) => !PRIVATE_LINE.test(line))
    .map((line) => sanitizeString(line, home))
    .join("\n");
}
