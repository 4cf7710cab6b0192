/** Numbered, coloured lines: the same in an edit's card, in the Changes tab and in a file's own tab. */
import "./code-lines.css";
import { type DiffLine, lineNumber, SIGNS } from "../../../../../common/rules/preview/diff-layout.ts";
import { h } from "../../../../design/elements.ts";
import { asItReads } from "../../../../shared/read-first.ts";
import { type CodeRun, codeTokens } from "../markdown/code-tokens.ts";

const CHUNK_ROWS = 100;
/** Beyond this many rows, a chunk is built only when it comes into sight. */
const EAGER_ROWS = 1000;

/**
 * The browser draws nothing of a line of 2.2 million letters, such as a JSON answer that was saved as it came. So a
 * longer line than this wraps.
 */
const LONGEST_ROW_CHARS = 2_000_000;

type RowOf = (at: number) => Node;
/** Without the row at `to`. */
interface Stretch {
  from: number;
  to: number;
}
export type Colours = Map<DiffLine, CodeRun[]>;

/** The text is coloured whole, so that a comment over several lines is read as one. */
export function runsByLine(text: string, language: string): CodeRun[][] {
  const lines: CodeRun[][] = [[]];
  for (const { kind, text: run } of codeTokens(text, language)) {
    for (const [at, piece] of run.split("\n").entries()) {
      if (at > 0) lines.push([]);
      if (piece) lines.at(-1)!.push({ kind, text: piece });
    }
  }
  return lines;
}

/** Each side of a block is a stretch of one version of the file. Unchanged lines take the new side's colours. */
export function colourLines(lines: DiffLine[], language: string): Colours {
  const colours: Colours = new Map();
  for (const other of ["add", "del"]) {
    const side = lines.filter(({ t }) => t !== other);
    const runs = runsByLine(side.map(({ s }) => s).join("\n"), language);
    for (const [at, line] of side.entries()) colours.set(line, runs[at] ?? []);
  }
  return colours;
}

export function diffRow(
  line: DiffLine,
  colours: Colours,
  numbers: (number | undefined)[] = [lineNumber(line)],
): HTMLElement {
  const row = lineRow(numbers, colours.get(line) ?? [], SIGNS[line.t]);
  row.dataset.kind = line.t;
  return row;
}

export function lineRow(numbers: (number | undefined)[], runs: CodeRun[], sign?: string): HTMLElement {
  const code = runs.map(({ kind, text }) => {
    const shown = asItReads(text);
    return kind ? h("span", { class: `agent-tok-${kind}` }, shown) : shown;
  });
  const isEndless = runs.reduce((length, { text }) => length + text.length, 0) > LONGEST_ROW_CHARS;
  return h(
    "div",
    { class: isEndless ? "agent-line is-endless" : "agent-line" },
    ...numbers.map((number) => h("span", { class: "agent-line-number" }, String(number || ""))),
    sign && h("span", { class: "agent-line-sign" }, sign),
    h("span", { class: "agent-line-code" }, ...(code.length > 0 ? code : [" "])),
  );
}

/** `largest` is the highest number that the rows show. */
export function linesNode(largest: number, rows: Node[]): HTMLElement {
  return h("div", { class: "agent-lines", style: `--digits: ${String(largest).length}` }, ...rows);
}

/** Rows in chunks that the browser skips while they are out of sight. The one with the row `wanted` is built at once. */
export function inChunks<Item>(items: Item[], rowOf: (item: Item, at: number) => Node, wanted = 0): Node[] {
  if (items.length <= CHUNK_ROWS) return items.map(rowOf);
  return chunksOf((at) => rowOf(items[at]!, at), { from: 0, to: items.length }, wanted);
}

/**
 * Draws the rows from the one at `from` on, also over older ones. Those before it stay, with what the user has selected
 * in them.
 */
export function drawChunks(node: HTMLElement, rowOf: RowOf, { from, to }: Stretch, wanted = 0): void {
  let next = from - (from % CHUNK_ROWS);
  const [chunk, ...later] = [...node.children].slice(next / CHUNK_ROWS) as HTMLElement[];
  for (const old of later) old.remove();
  if (chunk?.firstChild && from > next) {
    while (chunk.childElementCount > from - next) chunk.lastChild!.remove();
    next = Math.min(next + CHUNK_ROWS, to);
    chunk.append(...rowsOf(rowOf, { from, to: next }));
    // Out of sight, the browser would go on with the height that it has seen last.
    chunk.style.contentVisibility = "visible";
  } else chunk?.remove();
  node.append(...chunksOf(rowOf, { from: next, to }, wanted));
}

function chunksOf(rowOf: RowOf, { from, to }: Stretch, wanted: number): HTMLElement[] {
  return Array.from({ length: Math.ceil((to - from) / CHUNK_ROWS) }, (_, index) => {
    const start = from + index * CHUNK_ROWS;
    const own = { from: start, to: Math.min(start + CHUNK_ROWS, to) };
    const chunk = h("div", { class: "agent-line-chunk", style: `--rows: ${own.to - own.from}` });
    const fill = () => chunk.firstChild || chunk.append(...rowsOf(rowOf, own));
    if (start < EAGER_ROWS || (wanted >= own.from && wanted < own.to)) fill();
    else whenInSight(chunk, fill);
    return chunk;
  });
}

const rowsOf = (rowOf: RowOf, { from, to }: Stretch) =>
  Array.from({ length: to - from }, (_, at) => rowOf(from + at));

/** `chunk` has the class of one, and room for its rows. */
export function whenInSight(chunk: HTMLElement, fill: () => unknown): void {
  chunk.addEventListener("contentvisibilityautostatechange", (event) => {
    if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) fill();
  });
}
