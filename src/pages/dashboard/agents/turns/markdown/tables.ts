import {
  cellAlign,
  columnAligns,
  type PipeTable,
  plainCell,
  tableCells,
} from "../../../../../common/rules/answers/table-cells.ts";
import { h } from "../../../../design/elements.ts";
import { copyButton } from "../copy-button.ts";
import { type Block, endOfRun, plainBlock } from "./block.ts";
import { framedBlock, frameOf } from "./code-block.ts";
import { inlineMarkdown } from "./inline.ts";
import { isFence, isHeadingLine, isQuote } from "./line-kinds.ts";

/** Short rows are filled up, so a wide header over many of them would turn a few kilobytes into millions of cells. */
const MOST_CELLS_PER_WRITTEN = 4;
/** "12 cm" stays in one line, however narrow the pane. */
const MOST_SHORT_CHARS = 12;

export function readTable(lines: string[], at: number): Block {
  const end = endOfRun(lines, at + 2, isRow);
  const own = lines.slice(at, end);
  const cells = own.map(tableCells);
  const [header = [], divider = [], ...rows] = cells;
  if (header.length * rows.length > MOST_CELLS_PER_WRITTEN * cells.flat().length)
    return { node: plainBlock(own.join("\n")), end };
  return { node: tableBoxNode({ header, aligns: divider.map(cellAlign), rows }), end };
}

function isRow(line: string): boolean {
  return line.includes("|") && !isFence(line) && !isHeadingLine(line) && !isQuote(line);
}

function tableBoxNode(table: PipeTable): HTMLElement {
  const { length } = table.rows;
  const title = length === 1 ? "1 row" : `${length} rows`;
  return framedBlock(title, [copyButton("Copy table", tabSeparated)], tableNode(table));
}

export function tableNode(table: PipeTable): HTMLElement {
  const aligns = columnAligns(table);
  const rowNode = (tag: "th" | "td", row: string[]) => {
    const cells = cellsUnder(table.header, row);
    return h(
      "tr",
      { "data-plain": cells.map(plainCell).join("\t") },
      ...cells.map((cell, column) => {
        const isShort = cell.length <= MOST_SHORT_CHARS && "is-short";
        return h(tag, { class: isShort, "data-align": aligns[column] || null }, inlineMarkdown(cell));
      }),
    );
  };
  return h(
    "div",
    { class: "agent-md-table", tabindex: 0, role: "group", "aria-label": "Table" },
    h(
      "table",
      { class: "t-table", dir: "auto" },
      h("thead", {}, rowNode("th", table.header)),
      h("tbody", {}, ...table.rows.map((row) => rowNode("td", row))),
    ),
  );
}

/** A `|` that the agent forgot to escape, as in `string | null`, makes a cell too many, whose words belong to the last. */
function cellsUnder({ length }: string[], row: string[]): string[] {
  const surplus = row.slice(length).filter(Boolean);
  return Array.from({ length }, (_, column) =>
    [row[column] ?? "", ...(column === length - 1 ? surplus : [])].join(" | "),
  );
}

/** The table as a text that a spreadsheet splits into cells when it is pasted. */
function tabSeparated(button: HTMLElement): string {
  return [...frameOf(button).querySelectorAll("tr")].map((row) => row.dataset.plain).join("\n");
}
