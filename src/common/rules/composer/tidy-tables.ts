/** Lines up the columns of the Markdown tables in a text, and leaves all else as it is. */
import { cellAlign, isTableStart, writtenCells } from "../answers/table-cells.ts";

const NO_ROW = /^\s*```|^ {0,3}#{1,6}\s/;

export function containsMarkdownTable(text: string): boolean {
  return text.includes("|") && text.split("\n").some((_, index, lines) => isTableStart(lines, index));
}

export function tidyMarkdownTables(text: string): string {
  const lines = text.split(/\r?\n/);
  const tidied: string[][] = [];
  for (let at = 0, end = 1; at < lines.length; at = end++) {
    const isTable = isTableStart(lines, at);
    while (isTable && lines[end]?.includes("|") && !NO_ROW.test(lines[end]!)) end++;
    tidied.push(isTable ? tidyTable(lines.slice(at, end)) : [lines[at]!]);
  }
  return tidied.flat().join("\n");
}

function tidyTable(lines: string[]): string[] {
  const rows = lines.map(writtenCells);
  const count = Math.max(...rows.map((cells) => cells.length));
  const columns = Array.from({ length: count }, (_, at) => tidyColumn(rows.map((cells) => cells[at] ?? "")));
  return rows.map((_, row) => `| ${columns.map((column) => column[row]).join(" | ")} |`);
}

function tidyColumn([header = "", divider = "", ...cells]: string[]): string[] {
  const [left, right] = [divider.startsWith(":") ? ":" : "", divider.endsWith(":") ? ":" : ""];
  const colons = left.length + right.length;
  const width = Math.max(3 + colons, header.length, ...cells.map((cell) => cell.length));
  const shareBefore = { "": 0, center: 0.5, right: 1 }[cellAlign(divider)];
  const padded = (cell: string) =>
    (" ".repeat(Math.floor((width - cell.length) * shareBefore)) + cell).padEnd(width);
  return [padded(header), left + "-".repeat(width - colons) + right, ...cells.map(padded)];
}
