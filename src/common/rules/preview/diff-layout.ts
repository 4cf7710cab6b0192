/** A unified diff as numbered lines, with the unchanged stretches between its hunks. */

export interface DiffLine {
  t: "add" | "del" | "ctx";
  /** Its number before the change; an added line has none. */
  o?: number;
  /** Its number after the change; a removed line has none. */
  n?: number;
  /** Without its sign. */
  s: string;
}

export interface Hunk {
  /** 0 for a side that has no lines. */
  oldStart: number;
  newStart: number;
  lines: DiffLine[];
}

export interface Gap {
  /** The index of the hunk that follows it; the number of hunks for the file's end. */
  before: number;
  /** In the new file, both included. */
  from: number;
  to: number;
  /** The old number less the new one. */
  shift: number;
}

export const SIGNS = { add: "+", del: "-", ctx: " " };

export function parseDiff(text: string): Hunk[] {
  const read: { oldStart: number; newStart: number; lines: string[] }[] = [];
  for (const line of text.split("\n")) {
    const [, oldStart, newStart] = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/.exec(line) ?? [];
    if (oldStart) read.push({ oldStart: Number(oldStart), newStart: Number(newStart), lines: [] });
    else if (/^[ +-]/.test(line)) read.at(-1)?.lines.push(line);
  }
  return read.filter(({ lines }) => lines.length > 0).map(numbered);
}

/** For lines that still begin with their signs. */
export function numbered({ oldStart, newStart, lines }: Omit<Hunk, "lines"> & { lines: string[] }): Hunk {
  let [o, n] = [oldStart, newStart];
  const numberedLines = lines.map((line): DiffLine => {
    const s = line.slice(1);
    if (line[0] === "+") return { t: "add", n: n++, s };
    return line[0] === "-" ? { t: "del", o: o++, s } : { t: "ctx", o: o++, n: n++, s };
  });
  return { oldStart, newStart, lines: numberedLines };
}

/** `totalLines` is the length of the new file, or 0 when that is not known. */
export function gapsOf(hunks: Hunk[], totalLines: number): Gap[] {
  const gaps: Gap[] = [];
  let from = 1;
  let shift = 0;
  for (const [before, { oldStart, newStart, lines }] of hunks.entries()) {
    if (newStart > from) gaps.push({ before, from, to: newStart - 1, shift: oldStart - newStart });
    const after = (start: number, other: DiffLine["t"]) =>
      start ? start + lines.filter(({ t }) => t !== other).length : 1;
    from = after(newStart, "del");
    shift = after(oldStart, "add") - from;
  }
  if (hunks.length > 0 && totalLines >= from)
    gaps.push({ before: hunks.length, from, to: totalLines, shift });
  return gaps;
}

/** Pairs each run of removed lines with the added ones that follow it. */
export function splitRows(lines: DiffLine[]): [old: DiffLine | undefined, now: DiffLine | undefined][] {
  const rows: ReturnType<typeof splitRows> = [];
  let unpaired = 0;
  for (const [at, line] of lines.entries()) {
    if (line.t === "ctx") unpaired = rows.push([line, line]);
    else if (line.t === "del") {
      if (lines[at - 1]?.t !== "del") unpaired = rows.length;
      rows.push([line, undefined]);
    } else if (unpaired < rows.length) rows[unpaired++]![1] = line;
    else unpaired = rows.push([undefined, line]);
  }
  return rows;
}

export const lineNumber = ({ o, n }: DiffLine) => n ?? o ?? 0;

/** Puts documentation, such as Markdown files, behind the code. Both keep their order. */
export function codeFirst<File extends { path: string }>(files: readonly File[]): File[] {
  const isNote = ({ path }: File) => Number(/[^/\\]\.(?:mdx?|markdown|rst|adoc)$/i.test(path));
  return files.toSorted((one, other) => isNote(one) - isNote(other));
}
