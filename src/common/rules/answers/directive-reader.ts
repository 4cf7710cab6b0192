/**
 * Codex writes directives for a screen that is not ours: `:codex-name[label]{payload}`. Here each becomes the words a
 * user can read.
 */

export const DIRECTIVE_PREFIX = /:codex-/i;
export const BEGINNING_OF_PREFIX = /:(?:c|co|cod|code|codex)?$/;

const MARKER = /:codex-([a-z0-9-]*)/gi;
const PATH_ATTRIBUTE = /(?:^|\s)path\s*=\s*(["'])/;

/** Each search for the end of a group that never closes reads the whole run, so there are only this many. */
const MOST_UNCLOSED = 8;

interface Span {
  text: string;
  end: number;
}

/**
 * One run of prose without its directives. While it is still arriving, an unfinished directive is held back with all
 * that follows it. Once it is final only the marker goes: the rest is the agent's words, and the result is saved.
 */
export function withoutDirectives(run: string, arriving: boolean): string {
  let clean = "";
  let at = 0;
  let unclosed = 0;
  for (const marker of run.matchAll(MARKER)) {
    if (marker.index < at) continue;
    clean += run.slice(at, marker.index);
    at = marker.index + marker[0].length;
    const name = marker[1]?.toLowerCase() ?? "";
    const readable = name && at < run.length && unclosed < MOST_UNCLOSED;
    const directive = readable ? readDirective(run, at, name) : null;
    if (directive) {
      clean += directive.text;
      at = directive.end;
    } else if (arriving) return clean;
    else if (readable) unclosed++;
  }
  const rest = run.slice(at);
  return clean + (arriving ? rest.replace(BEGINNING_OF_PREFIX, "") : rest);
}

/** What stands for the label and payload after a name; null when one of them does not close. */
function readDirective(run: string, start: number, name: string): Span | null {
  const label = run[start] === "[" ? group(run, start, "]") : { text: "", end: start };
  if (!label) return null;
  const words = label.text.replace(/\\([\\[\]])/g, "$1").trim();
  if (run[label.end] !== "{") return { text: words, end: label.end };
  const payload = group(run, label.end, "}");
  if (!payload) return null;
  const path = name === "file-citation" ? pathOf(payload.text) : "";
  return { text: path ? fileCitation(path) : words, end: payload.end };
}

/** The inside of the brackets that open at `start`. They nest, and count neither in quotes nor after a backslash. */
function group(run: string, start: number, closing: string): Span | null {
  let depth = 0;
  for (let at = start; at < run.length; at++) {
    const character = run[at];
    if (character === "\\") at++;
    else if (character === '"' || character === "'") at = closingQuote(run, at);
    else if (character === run[start]) depth++;
    else if (character === closing && --depth === 0) return { text: run.slice(start + 1, at), end: at + 1 };
  }
  return null;
}

/** Where the quote that opens at `start` closes; the text's length when it never does. */
function closingQuote(text: string, start: number): number {
  for (let at = start + 1; at < text.length; at++) {
    if (text[at] === "\\") at++;
    else if (text[at] === text[start]) return at;
  }
  return text.length;
}

function pathOf(payload: string): string {
  const attribute = PATH_ATTRIBUTE.exec(payload);
  if (!attribute) return "";
  const start = attribute.index + attribute[0].length;
  const end = closingQuote(payload, start - 1);
  if (end === payload.length) return "";
  return payload
    .slice(start, end)
    .replace(/\\([\\"'])/g, "$1")
    .trim();
}

function fileCitation(path: string): string {
  // A link's target can't hold these, and a code span stays readable.
  if (/[\s`)]/.test(path)) return `\`${path.replaceAll("`", "'")}\``;
  const file = path.split(/[\\/]/).findLast(Boolean) ?? path;
  return `[${file.replace(/[[\]]/g, "") || "Open file"}](${path})`;
}
