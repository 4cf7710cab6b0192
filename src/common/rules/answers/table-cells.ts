/** Reading a table that is written as rows of pipes, with a divider row under its header. */

export type CellAlign = "" | "center" | "right";

/** Cells as the agent wrote them. The header says how many columns there are; a row may have more or fewer. */
export interface PipeTable {
  header: string[];
  aligns: CellAlign[];
  rows: string[][];
}

const NUMERIC_CELL = /^[+\-−]?[$€£₹¥]?\s?\d[\d,]*(?:\.\d+)?\s?(?:%|[a-z]{1,3})?$/i;

export function isTableStart(lines: readonly string[], index: number): boolean {
  return lines[index]?.includes("|") === true && isTableDivider(lines[index + 1] ?? "");
}

export function isTableDivider(line: string): boolean {
  if (!line.includes("|") || !line.includes("-")) return false;
  const cells = tableCells(line);
  return cells.length > 1 && cells.every((cell) => /^:?-+:?$/.test(cell));
}

export function tableCells(line: string): string[] {
  return writtenCells(line).map((cell) => cell.replaceAll("\\|", "|"));
}

/** An escaped pipe keeps its backslash. */
export function writtenCells(line: string): string[] {
  return line
    .trim()
    .replace(/^\|/, "")
    .replace(/(?<=[^\\])\|$/, "")
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim());
}

export function cellAlign(spec: string): CellAlign {
  if (!spec.endsWith(":")) return "";
  return spec.startsWith(":") ? "center" : "right";
}

/** What the divider asks for; where it asks for nothing, a column of numbers stands to the right. */
export function columnAligns({ header, aligns, rows }: PipeTable): CellAlign[] {
  return header.map((_, column) => {
    if (aligns[column]) return aligns[column];
    const filled = rows.map((row) => plainCell(row[column] ?? "")).filter(Boolean);
    return filled.length > 0 && filled.every((cell) => NUMERIC_CELL.test(cell)) ? "right" : "";
  });
}

/** A cell for a spreadsheet. Underscores stay: they are never drawn as marks, and `__init__.py` needs them. */
export function plainCell(cell: string): string {
  return cell
    .replaceAll(/<br\s*(?:\/\s*)?>/gi, " ")
    .replaceAll(/\*\*|`/g, "")
    .replaceAll(/\[([^[\]]*)\]\((?:[^()]|\([^()]*\))+\)/g, "$1")
    .replaceAll(/[\t\n]/g, " ")
    .trim();
}
