/** What a text loses before it may leave the computer. The rules lean towards removing too much. */
import { isFields } from "../loose-json.ts";

const MOST_CHARS = 262_144;
const MOST_ENTRIES = 100;
const DEEPEST = 6;
const MOST_NAME_CHARS = 100;

const TOKEN_MARK = "<REDACTED_TOKEN>";

/** Where things lie on this computer. */
export interface Places {
  home: string;
  /** The app's own code, whose file names make a call stack worth reading. Empty when nothing tells of it. */
  app?: string;
}

/** A line that may hold the user's own words. It is dropped whole. */
const PRIVATE_LINE =
  /\[learn\]|(?:clipboard(?: contents?| text)?|raw|formatted|transcript(?:ion)?|dictation text)"?\s*[:=]/i;

/** A field with such a name loses its value. */
const PRIVATE_NAME =
  /audio|recording|transcript|dictation.?text|raw.?text|formatted.?text|clipboard|selection|password|passcode|authorization|cookie|api.?key|secret|access.?token|refresh.?token|id.?token|environment|sqlite|database.?content|request.?header|\benv\b/i;

/** No end of a word, a quote or a part of a path. */
const NAME = String.raw`[^\s'"<>()\`,;:/\\]`;
/** Up to a quote, a bracket or the end; a blank belongs to the path when a further separator follows. */
const REST_OF_PATH = String.raw`[^\s'"<>()\`,;]*(?: ${NAME}*[\\/][^\s'"<>()\`,;]*)*`;
/** An apostrophe in a folder's name doesn't end the quote. */
const APOSTROPHE = String.raw`['"\`](?=\w)`;
/** The system's own folders, and the routes of our services, tell nothing of the user. */
const PUBLIC_ROOTS =
  "usr|bin|sbin|lib|lib64|etc|dev|proc|sys|Applications|System|Library|api|auth|me|events|support|catalog|connectors|remote";

/** Tokens that begin with their service's mark. Names of functions and packages may begin with it too. */
const TOKENS: [RegExp, string][] = [
  [
    /\b(?:sk-|gh[a-z]_|github_pat_|glpat-|gl[a-z]+t-|xox[a-z]-|[a-z]{2,5}_(?:live|test)_|whsec_|hf_)(?=[\w-]{0,60}(?:\d|[a-z][A-Z]))[\w-]{8,}/g,
    TOKEN_MARK,
  ],
  [/\bA[KSRI][A-Z]{2}[A-Z\d]{16}\b/g, TOKEN_MARK],
  [/\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}\b/g, TOKEN_MARK],
];

/**
 * In this order, each on what the one before has left. The app waits while they run, so none may look at a long text
 * again from each of its places: a picture in an error's message would hold up everything for a minute.
 */
const RULES: [RegExp, string][] = [
  [/\b[a-z]:(?:\\\\?|\/)Users(?:\\\\?|\/)[^\\/\s"'<>]+/gi, "<HOME>"],
  [/\/(?:Users|home)\/[^/\s'"]+/g, "<HOME>"],
  [/(^|[\s='"`([{,:])~(?=[\\/])/gm, "$1<HOME>"],
  // The folders and files of the user have names that they chose.
  [
    new RegExp(
      String.raw`(['"\`])((?:file://)?(?:<HOME>|[a-z]:)?)[\\/](?:[^'"\`\n\\/]|${APOSTROPHE})*[\\/](?:[^'"\`\n]|${APOSTROPHE})*\1`,
      "gi",
    ),
    "$1$2/<PATH>$1",
  ],
  // A home's own name can hold blanks too, or begin with the name of this one.
  [
    new RegExp(String.raw`<HOME>${NAME}*(?: ${NAME}+){0,2}[\\/](?!<PATH>)${REST_OF_PATH}`, "g"),
    "<HOME>/<PATH>",
  ],
  [
    new RegExp(String.raw`(^|[\s=(\[{,:]|file://)/(?!(?:${PUBLIC_ROOTS})\b|[\s/])${REST_OF_PATH}`, "gm"),
    "$1<PATH>",
  ],
  [new RegExp(String.raw`\b[a-z]:\\(?!Windows|Program)${REST_OF_PATH}`, "gi"), "<PATH>"],
  // A share of another computer, also as JSON writes it.
  [new RegExp(String.raw`(^|[\s=(\[{,:'"])(?:\\\\){1,2}(?=[\w.])${REST_OF_PATH}`, "gm"), "$1<PATH>"],
  [new RegExp(String.raw`\bfile://(?=[\w.])${REST_OF_PATH}`, "gi"), "file://<PATH>"],
  // What a parser could not read is quoted in its message: at most some forty characters, line ends among them.
  [/(?:\.{3})?".{0,80}?"(?:\.{3})? is not valid JSON/gs, "<REDACTED> is not valid JSON"],
  // Git quotes the names of branches and files.
  [/\b((?:fatal|error): [^'\n]{0,200})'[^'\n]*'/g, "$1'<REDACTED>'"],
  [/(:\/\/)[^/\s@]{1,500}@/g, "$1<REDACTED>@"],
  [/(?<![\w.+-])[\w.+-]{1,64}@(?=[\w-]{1,63}\.[a-z])/gi, "<REDACTED>@"],
  [/\b(Bearer|Basic)\s+[\w.~+/-]+=*/gi, "$1 <REDACTED>"],
  ...TOKENS,
  [
    /(password|passcode|passphrase|authorization|cookie|secret|api[_-]?key|(?:access|refresh|id)[_-]?token|(?<=[a-z\d][_-])(?:token|key|pass))\\?["']?\s*[:=]\s*(?:"(?:[^"\\]|\\.)*"|'[^']*'|[^\s,;]+)/gi,
    "$1=<REDACTED>",
  ],
  [/([?&](?:token|key|secret|password|code|signature|credential)=)[^&#\s]+/gi, "$1<REDACTED>"],
];

/** A token when it has both letters and digits. */
const LONG_RUN = /\b[\w+/-]{32,}\b/g;
/** Many services make shorter tokens that have no mark of their own. */
const SHORT_RUN = /\b[\w-]{20,}\b/g;
/** The address of the app's pages, which is the same on every computer. */
const PAGES_ORIGIN = /https:\/\/app\.tamsel\.invalid(?=\/)/g;

export function sanitizeString(value: unknown, { home, app = "" }: Places): string {
  const cut = String(value ?? "")
    .slice(0, MOST_CHARS)
    .replace(PAGES_ORIGIN, "<APP>");
  const marked = withoutFolder(withoutFolder(cut, app, "<APP>"), home, "<HOME>");
  const clean = RULES.reduce((rest, [pattern, mark]) => rest.replace(pattern, mark), marked);
  const withoutLong = clean.replace(LONG_RUN, (run, at: number) => {
    const isToken = /[a-z]/i.test(run) && /\d/.test(run) && !clean.startsWith("<APP>/", at - 6);
    return isToken ? TOKEN_MARK : run;
  });
  return withoutRandom(withoutLong, SHORT_RUN);
}

/** For a text that stays here and is shown to others. Paths, names and the hashes of commits stay in it. */
export function withoutTokens(text: string): string {
  const unmarked = TOKENS.reduce((rest, [pattern, mark]) => rest.replace(pattern, mark), text);
  return withoutRandom(withoutRandom(unmarked, LONG_RUN), SHORT_RUN);
}

/** Call stacks have a folder's path in an address too, with blanks and umlauts written as numbers. */
function withoutFolder(text: string, folder: string, mark: string): string {
  // A folder at the root would be found in every path.
  if (folder.length < 2) return text;
  const inAddress = encodeURI(folder).replaceAll("#", "%23").replaceAll("?", "%3F");
  return text.replaceAll(folder, mark).replaceAll(inAddress, mark);
}

/** A long token may have a slash in it, and a path has many. */
function withoutRandom(text: string, runs: RegExp): string {
  return text.replace(runs, (run) =>
    run.split("/").some((part) => part.length > 11 && looksRandom(part)) ? TOKEN_MARK : run,
  );
}

/** In a name that a person made up, capitals begin words. In a random text, such words have two or three letters. */
function looksRandom(run: string): boolean {
  if (!/[a-z]/.test(run) || !/[A-Z]/.test(run)) return false;
  const words = run.match(/[A-Z]?[a-z]+|[A-Z]+/g) ?? [];
  return words.join("").length / words.length < (/\d/.test(run) ? 3.6 : 3.2);
}

/** A record of any shape. Its size is bounded, and a cycle in it does no harm. */
export function sanitizeValue(value: unknown, places: Places): unknown {
  const met = new Set<object>();

  function walk(value: unknown, depth: number): unknown {
    if (value === undefined || value === null || typeof value === "boolean") return value;
    if (typeof value === "number") return Number.isFinite(value) ? value : null;
    if (typeof value === "string") return sanitizeString(value, places);
    if (value instanceof Error) return error(value, depth);
    if (typeof value !== "object" || depth >= DEEPEST) return "[TRUNCATED]";
    if (met.has(value)) return "[CIRCULAR]";
    met.add(value);
    if (Array.isArray(value)) return value.slice(0, MOST_ENTRIES).map((entry) => walk(entry, depth + 1));
    return Object.fromEntries(Object.entries(value).slice(0, MOST_ENTRIES).map(field(depth)));
  }

  function error({ name, message, stack, cause }: Error, depth: number): unknown {
    return {
      name: sanitizeString(name || "Error", places).slice(0, 160),
      message: sanitizeString(message, places),
      stack: sanitizeString(stack, places),
      cause: depth < DEEPEST - 1 ? walk(cause, depth + 1) : undefined,
    };
  }

  const field =
    (depth: number) =>
    ([name, value]: [string, unknown]): [string, unknown] => {
      const cleanName = sanitizeString(name, places).slice(0, MOST_NAME_CHARS);
      return [cleanName, PRIVATE_NAME.test(cleanName) ? "<REDACTED_PRIVATE_FIELD>" : walk(value, depth + 1)];
    };

  return walk(value, 0);
}

export function sanitizeRecord(value: unknown, places: Places): Record<string, unknown> {
  const clean = sanitizeValue(value, places);
  return isFields(clean) ? { ...clean } : {};
}

export function sanitizeLog(text: string, places: Places): string {
  return text
    .split(/\r?\n/)
    .filter((line) => !PRIVATE_LINE.test(line))
    .map((line) => sanitizeString(line, places))
    .join("\n");
}

/**
 * A stack that is the same for every build and user, so that repeats of an error are known by it. The service groups
 * the reports of all versions by these texts, odd as their ends are.
 */
export function normalizeStack(cleanStack: string): string {
  return cleanStack
    .replaceAll(/-[A-Z\d]{8}(?=\.(?:chunk\.)?m?js\b)/g, "")
    .replaceAll(/:\d+:\d+/g, ":#:1")
    .replaceAll(/:\d+\)?$/gm, ":#)")
    .replaceAll(/\b0x[\da-f]+\b/gi, "0x#")
    .slice(0, 65_536);
}
