/**
 * The marks within a line of Markdown: code, emphasis by CommonMark's rule of opening and closing runs, links, addresses
 * and escapes. Underscores are no marks, since agents write `__init__.py`, and a tag shows as it was typed.
 */
import { BARE_ADDRESS, trimWebAddress } from "./web-address.ts";

export type Inline = string | Leaf | Phrase;

type Leaf =
  | { kind: "code"; text: string }
  | { kind: "math"; text: string }
  | { kind: "break" }
  /** One in pointed brackets was certainly meant to be an address. */
  | { kind: "address"; address: string; bracketed: boolean };

export interface Phrase {
  kind: "strong" | "em" | "struck" | "link";
  /** Where a link leads. */
  target?: string;
  content: Inline[];
}

type Emphasis = Exclude<Phrase["kind"], "link">;

/** A run of asterisks or tildes. */
interface Run {
  mark: string;
  at: number;
  length: number;
  /** The characters that no phrase has used up, and which therefore show. */
  left: number;
  canOpen: boolean;
  canClose: boolean;
  /** How many phrases end here. */
  closes: number;
  /** The innermost first. */
  opens: Emphasis[];
}

interface Bracket {
  text: string;
  /** How many runs stood before it. */
  runs: number;
  /** Present once it has turned out to open a link. */
  target?: string;
}

type Piece = string | Leaf | { run: Run } | { bracket: Bracket } | { kind: "link end" };

const TOKENS = [
  /\\[!-/:-@[-`{-~\n]/,
  /`+/,
  /\*+|~+/,
  /!?\[|\]/,
  /<br\s*(?:\/\s*)?>/,
  /<https?:\/\/[^\s<>]+>/,
  /<\/?[a-z][a-z\d-]*(?:\s+[a-z_:][\w:.-]*(?:=(?:"[^"<>]*"|'[^'<>]*'|[^\s"'=<>`]+))?)*\s*\/?>/,
  /\$(?=[^$\n]*\\[a-z])[^$\n]*\$/,
  new RegExp(`(?<![\\w@/.-])${BARE_ADDRESS.source}`),
];
const TOKEN = new RegExp(TOKENS.map(({ source }) => source).join("|"), "gi");

const BLANK = /^$|\s/;
const PUNCTUATION = /[\p{P}\p{S}]/u;
/** These scripts put no blanks between words, so a mark beside them opens or closes all the same. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef“”‘’…—]/u;

/** Asterisks between a slash and this are part of a file pattern. */
const REST_OF_PATTERN = /^(?:\/|\.\w)/;

const DEEPEST_PHRASE = 16;
const DEEPEST_PARENTHESIS = 32;

export function readInline(text: string): Inline[] {
  return phrasesOf(new Reader(text).read());
}

/** The words alone. */
export function plainText(parts: Inline[]): string {
  return parts
    .map((part) => {
      if (typeof part === "string") return part;
      if ("content" in part) return plainText(part.content);
      if ("address" in part) return part.address;
      return "text" in part ? part.text : "\n";
    })
    .join("");
}

/** Reads each character a fixed number of times at most, whatever marks are left open. */
class Reader {
  readonly #text: string;
  readonly #pieces: Piece[] = [];
  readonly #runs: Run[] = [];
  readonly #brackets: Bracket[] = [];
  /** How many of the open brackets have a link inside them. They are no links, since links don't nest. */
  #aroundLink = 0;
  #lastBackquotes: Map<number, number> | undefined;

  constructor(text: string) {
    this.#text = text;
  }

  read(): Piece[] {
    const text = this.#text;
    let at = 0;
    TOKEN.lastIndex = 0;
    for (let found = TOKEN.exec(text); found; found = TOKEN.exec(text)) {
      if (found.index > at) this.#pieces.push(text.slice(at, found.index));
      at = this.#readToken(found[0], found.index);
      TOKEN.lastIndex = at;
    }
    this.#pieces.push(text.slice(at));
    pairRuns(this.#runs);
    return this.#pieces;
  }

  /** Returns where reading goes on. */
  #readToken(token: string, start: number): number {
    const end = start + token.length;
    switch (token[0]) {
      case "`":
        return this.#readCode(token, end);
      case "]":
        return this.#endBracket(end);
      case "*":
      case "~":
        this.#addRun(token, start);
        return end;
      case "!":
      case "[":
        this.#addBracket(token);
        return end;
      case "\\":
        this.#pieces.push(token.slice(1));
        return end;
      case "$":
        this.#pieces.push({ kind: "math", text: token });
        return end;
      case "<":
        this.#pieces.push(tagPiece(token));
        return end;
      default: {
        const address = trimWebAddress(token);
        this.#pieces.push({ kind: "address", address, bracketed: false });
        return start + address.length;
      }
    }
  }

  #readCode(opener: string, from: number): number {
    const close = this.#findBackquotes(opener.length, from);
    this.#pieces.push(close < 0 ? opener : { kind: "code", text: codeText(this.#text.slice(from, close)) });
    return close < 0 ? from : close + opener.length;
  }

  /**
   * The next run of exactly this many backquotes, or -1. `#lastBackquotes` has the last run of each length,
   * so that a run that never comes isn't searched for again and again.
   */
  #findBackquotes(length: number, from: number): number {
    const runs = /`+/g;
    this.#lastBackquotes ??= new Map(
      Array.from(this.#text.matchAll(runs), ({ 0: run, index }) => [run.length, index]),
    );
    if ((this.#lastBackquotes.get(length) ?? -1) < from) return -1;
    runs.lastIndex = from;
    let run = runs.exec(this.#text);
    while (run && run[0].length !== length) run = runs.exec(this.#text);
    return run?.index ?? -1;
  }

  #addRun(written: string, at: number): void {
    const before = this.#text[at - 1] ?? "";
    const behind = this.#text.slice(at + written.length, at + written.length + 2);
    const after = behind[0] ?? "";
    const isMark =
      written === "~~" || (written[0] === "*" && !(before === "/" && REST_OF_PATTERN.test(behind)));
    const run = {
      mark: written[0]!,
      at,
      length: written.length,
      left: written.length,
      canOpen: holds(after, before),
      // Agents forget the blank in "**Note:**the".
      canClose: holds(before, after) || (written.length > 1 && /[.:!?]/.test(before)),
      closes: 0,
      opens: [],
    };
    if (isMark) this.#runs.push(run);
    this.#pieces.push({ run });
  }

  #addBracket(text: string): void {
    const bracket = { text, runs: this.#runs.length };
    this.#brackets.push(bracket);
    this.#pieces.push({ bracket });
  }

  #endBracket(end: number): number {
    const bracket = this.#brackets.pop();
    const isAroundLink = this.#aroundLink > this.#brackets.length;
    if (isAroundLink) this.#aroundLink--;
    const target = bracket && !(isAroundLink && bracket.text === "[") && readTarget(this.#text, end);
    if (!target) {
      this.#pieces.push("]");
      return end;
    }
    // Marks pair up within the label or outside of it, never across its edge.
    pairRuns(this.#runs, bracket.runs);
    bracket.target = target.text;
    if (bracket.text === "[") this.#aroundLink = this.#brackets.length;
    this.#pieces.push({ kind: "link end" });
    return target.end;
  }
}

function tagPiece(tag: string): Piece {
  if (/^<br\b/i.test(tag)) return { kind: "break" };
  if (/^<https?:/i.test(tag)) return { kind: "address", address: tag.slice(1, -1), bracketed: true };
  return tag;
}

/** A blank at each end isn't part of the code. It keeps a backquote in the code apart from the marks. */
function codeText(written: string): string {
  const text = written.replaceAll("\n", " ");
  return text.startsWith(" ") && text.endsWith(" ") && text.trim() ? text.slice(1, -1) : text;
}

/** Whether a run of marks can open or close a phrase, given its neighbours inside and outside of it. */
function holds(inside: string, outside: string): boolean {
  if (BLANK.test(inside)) return false;
  return (
    [inside, outside].some((side) => UNSPACED.test(side)) ||
    !PUNCTUATION.test(inside) ||
    BLANK.test(outside) ||
    PUNCTUATION.test(outside)
  );
}

/** Ends a phrase at each run that can close one, from the run `first` on. All these runs are then used up. */
function pairRuns(runs: Run[], first = 0): void {
  const open: Run[] = [];
  /** For each sort of run, how far up an earlier search has found no opener. The next one can stop there. */
  const searched = new Map<string, number>();
  for (const run of runs.splice(first)) {
    const key = `${run.mark}${run.canOpen}${run.length % 3}`;
    while (run.canClose && run.left > 0) {
      let at = open.length - 1;
      while (at >= 0 && open[at]!.at >= (searched.get(key) ?? 0) && !fits(open[at]!, run)) at--;
      const opener = open[at];
      if (!opener || opener.at < (searched.get(key) ?? 0)) {
        searched.set(key, run.at);
        break;
      }
      const length = Math.min(opener.left, run.left, 2);
      opener.opens.push(run.mark === "~" ? "struck" : length === 2 ? "strong" : "em");
      run.closes++;
      opener.left -= length;
      run.left -= length;
      open.length = opener.left > 0 ? at + 1 : at;
    }
    if (run.canOpen && run.left > 0) open.push(run);
  }
}

/** CommonMark's rule for runs that could both open and close a phrase. It keeps `*a**b*` one phrase. */
function fits(opener: Run, closer: Run): boolean {
  if (opener.mark !== closer.mark) return false;
  const isUnclear = (opener.canClose || closer.canOpen) && (opener.length + closer.length) % 3 === 0;
  return !isUnclear || opener.length % 3 === 0;
}

/** What stands in parentheses behind a label. A title is read, and dropped. */
function readTarget(text: string, at: number): { text: string; end: number } | null {
  const start = matchAt(/\(\s*/y, text, at);
  if (!start) return null;
  const from = at + start[0].length;
  const bracketed = matchAt(/<([^<>\n]*)>/y, text, from);
  const to = bracketed
    ? from + bracketed[0].length
    : text[from] === "<"
      ? from
      : endOfTarget(text, from, /\s/);
  const end =
    to > from &&
    matchAt(/(?:\s+(?:"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|\((?:[^()\\]|\\.)*\)))?\s*\)/y, text, to);
  if (end) return { text: bracketed?.[1] ?? unescaped(text.slice(from, to)), end: to + end[0].length };
  // No valid target, but agents write file names with blanks in this way. It counts if it ends like a file's
  // name.
  const endOfName = endOfTarget(text, from, /\n/);
  const name = text.slice(from, endOfName);
  return /\S\.[a-z]\w{0,7}(?:[:#(]\S*)?$/i.test(name) ? { text: unescaped(name), end: endOfName + 1 } : null;
}

/** Up to the parenthesis that closes the link, or to one of the `breaks`. */
function endOfTarget(text: string, from: number, breaks: RegExp): number {
  let depth = 0;
  for (let at = from; at < text.length; at++) {
    const character = text[at]!;
    if (character === "\\") at++;
    else if (character === ")" && depth-- === 0) return at;
    else if (character === "(" && ++depth > DEEPEST_PARENTHESIS) return from;
    else if (breaks.test(character)) return depth ? from : at;
  }
  return from;
}

/** In a Windows path the backslashes separate folders, and escape nothing. */
function unescaped(target: string): string {
  return /^[a-z]:\\/i.test(target) ? target : target.replaceAll(/\\([!-/:-@[-`{-~])/g, "$1");
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

function phrasesOf(pieces: Piece[]): Inline[] {
  const whole: Inline[] = [];
  const around = [whole];
  const add = (part: Inline) => {
    const content = around.at(-1)!;
    const last = content.at(-1);
    if (typeof part === "string" && typeof last === "string") content[content.length - 1] = last + part;
    else if (part) content.push(part);
  };
  const enter = (kind: Phrase["kind"], target?: string) => {
    const content = around.length > DEEPEST_PHRASE ? around.at(-1)! : [];
    if (content !== around.at(-1)) add({ kind, target, content });
    around.push(content);
  };

  for (const piece of pieces) {
    if (typeof piece === "string") add(piece);
    else if ("run" in piece) {
      const { mark, left, closes, opens } = piece.run;
      for (let count = closes; count > 0; count--) around.pop();
      add(mark.repeat(left));
      for (const kind of opens.toReversed()) enter(kind);
    } else if ("bracket" in piece) {
      const { text, target } = piece.bracket;
      if (target === undefined) add(text);
      else enter("link", target);
    } else if (piece.kind === "link end") around.pop();
    else add(piece);
  }
  return whole;
}
