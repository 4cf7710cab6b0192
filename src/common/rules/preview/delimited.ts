/** CSV and TSV: reading them, and writing an edit back so that every byte outside the edited cells stays. */
import { extension } from "./file-kinds.ts";
import { bomOf, lineBreakOf } from "./text-form.ts";

export const MAX_TABLE_ROWS = 100_000;
export const MAX_TABLE_COLUMNS = 200;
const SAMPLE_CHARS = 128 * 1024;
const SAMPLE_ROWS = 25;
export const DELIMITER_NAMES = { ",": "comma", "\t": "tab", ";": "semicolon" };

export type Delimiter = keyof typeof DELIMITER_NAMES;

export interface DelimitedTable {
  delimiter: Delimiter;
  /** They may differ in length. */
  rows: string[][];
  columns: number;
  truncated: boolean;
}

export interface TableEditRow {
  /** Its place among the rows that were read; null for an added one. */
  origin: number | null;
  cells: string[];
}

/** A row as the file spells it, quotes included. */
interface WrittenRow {
  fields: string[];
  /** Empty for a last row without a break. */
  lineBreak: string;
}

/** Throws a sentence for the user when a quote is never closed. */
export function parseDelimited(text: string, path: string): DelimitedTable {
  const delimiter = extension(path) === "tsv" ? "\t" : detectDelimiter(text);
  const table: DelimitedTable = { delimiter, rows: [], columns: 0, truncated: false };
  for (const { fields } of writtenRows(text, delimiter)) {
    if (table.rows.length === MAX_TABLE_ROWS) return { ...table, truncated: true };
    table.rows.push(fields.map(cellOf));
    table.columns = Math.max(table.columns, fields.length);
  }
  return table;
}

/** Why the table can't be edited, or nothing: saving a part of it would lose the rest. */
export function csvEditBlock(table: DelimitedTable | undefined): string {
  if (!table) return "This file could not be read as a table.";
  if (table.truncated) return "This file is too long to edit here. Open it in its usual app instead.";
  return table.columns > MAX_TABLE_COLUMNS
    ? `Files with more than ${MAX_TABLE_COLUMNS} columns cannot be edited here.`
    : "";
}

export function writeDelimited(text: string, delimiter: Delimiter, rows: TableEditRow[]): string {
  const written = [...writtenRows(text, delimiter)];
  const usual = lineBreakOf(text);
  const endsInBreak = Boolean(written.at(-1)?.lineBreak);
  const lines = rows.map(({ origin, cells }, at) => {
    const { fields = [], lineBreak = "" } = written[origin ?? -1] ?? {};
    const line = cells.map((cell, column) => {
      const field = fields[column];
      return field !== undefined && cellOf(field) === cell ? field : csvField(cell, delimiter);
    });
    return line.join(delimiter) + (at < rows.length - 1 || endsInBreak ? lineBreak || usual : "");
  });
  return bomOf(text) + lines.join("");
}

/** The letters above a spreadsheet's column, which is counted from 0. */
export function columnName(index: number): string {
  return index < 0 ? "" : columnName(Math.floor(index / 26) - 1) + String.fromCharCode(65 + (index % 26));
}

/**
 * The delimiter that gives the most rows the same number of cells. A tie goes to the comma, and so does a
 * file of nothing but numbers.
 */
function detectDelimiter(text: string): Delimiter {
  const sample = text.slice(0, SAMPLE_CHARS);
  // Much of the world writes "Bread;3,50".
  const withoutDecimals = sample.replace(/(?<=\d),(?=\d)/g, ".");
  const delimiters = Object.keys(DELIMITER_NAMES) as Delimiter[];
  const scores = delimiters.map((delimiter) => delimiterScore(withoutDecimals, delimiter));
  return delimiters[scores.indexOf(Math.max(...scores))]!;
}

function delimiterScore(sample: string, delimiter: Delimiter): number {
  const rowsByWidth = new Map<number, number>();
  let read = 0;
  try {
    for (const { fields } of writtenRows(sample, delimiter)) {
      const width = fields.length;
      if (width > 1 && fields.some(cellOf)) rowsByWidth.set(width, (rowsByWidth.get(width) ?? 0) + 1);
      if (++read === SAMPLE_ROWS) break;
    }
  } catch {
    // The sample may end inside a quote. The rows before that still count.
  }
  return Math.max(0, ...[...rowsByWidth].map(([width, rows]) => rows * 1000 + width));
}

/** Only a quote that begins a field encloses it. Any other is a character, as in the size of a screen: 24" */
function* writtenRows(text: string, delimiter: Delimiter): Generator<WrittenRow> {
  const start = bomOf(text).length;
  let fields: string[] = [];
  let from = start;
  for (let at = start; at < text.length; at++) {
    const letter = text[at];
    if (letter === '"' && at === from) {
      do at = text.indexOf('"', at + 1);
      while (at >= 0 && text[at + 1] === '"' && ++at);
      if (at < 0) throw new Error(`A quoted value is not closed near line ${text.split(/\r\n?|\n/).length}.`);
    } else if (letter === delimiter) {
      fields.push(text.slice(from, at));
      from = at + 1;
    } else if (letter === "\n" || letter === "\r") {
      const lineBreak = letter === "\r" && text[at + 1] === "\n" ? "\r\n" : letter;
      fields.push(text.slice(from, at));
      yield { fields, lineBreak };
      fields = [];
      from = at + lineBreak.length;
      at = from - 1;
    }
  }
  if (from < text.length || fields.length > 0 || from === start)
    yield { fields: [...fields, text.slice(from)], lineBreak: "" };
}

function cellOf(field: string): string {
  return field.replace(/^"([^"]*(?:""[^"]*)*)"/, (_, quoted: string) => quoted.replaceAll('""', '"'));
}

function csvField(cell: string, delimiter: Delimiter): string {
  return cell.includes(delimiter) || /["\r\n]/.test(cell) ? `"${cell.replaceAll('"', '""')}"` : cell;
}
