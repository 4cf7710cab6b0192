/** A table that has elements only for the rows in sight, however long it is. */
import "./grid.css";
import type { CellRange } from "../../../../common/contract/records/preview.ts";
import { measure } from "../../../../common/rules/diagrams/sizes.ts";
import { MAX_TABLE_COLUMNS } from "../../../../common/rules/preview/delimited.ts";
import { h } from "../../../design/elements.ts";
import { scrollArea } from "./file-tab.ts";

const ROW_HEIGHT = 30;
const OVERSCAN = 12;
/** Columns take their widths from the first rows, so that they stand still while the table scrolls. */
const SAMPLE_ROWS = 200;
const COLUMN = { least: 84, most: 360, textSize: 12, padding: 24 };

export interface GridData {
  label: string;
  /** Only the first 200 are drawn. */
  columns: number;
  /** The number of the first row under the header. */
  firstNumber: number;
  rowCount(): number;
  /** The header is row -1. */
  text(row: number, column: number): string;
  merges?: CellRange[];
  /** Gets every cell as it is made. A row's number is column -1. */
  decorate?(cell: HTMLTableCellElement, row: number, column: number): void;
}

export function createGrid(data: GridData) {
  const columns = Array.from({ length: Math.min(data.columns, MAX_TABLE_COLUMNS) }, (_, column) => column);
  const widths = [
    24 + 8 * Math.max(3, String(data.rowCount() + 1).length),
    ...columns.map((column) => widthOf(data, column)),
  ];
  const head = h("thead");
  const body = h("tbody");
  const table = h(
    "table",
    {
      class: "agent-grid",
      style: `--row: ${ROW_HEIGHT}px; width: ${widths.reduce((sum, width) => sum + width)}px`,
    },
    h("colgroup", {}, ...widths.map((width) => h("col", { style: `width: ${width}px` }))),
    head,
    body,
  );
  const [above, below] = [h("tr", { "aria-hidden": "true" }), h("tr", { "aria-hidden": "true" })];
  const element = scrollArea(data.label, table);
  const rows = new Map<number, HTMLElement>();
  let drawn = { first: 0, end: 0 };

  element.classList.add("agent-grid-area");
  body.append(above, below);
  element.addEventListener("scroll", paint, { passive: true });
  new ResizeObserver(paint).observe(element);
  redraw();
  return { element, columns: columns.length, redraw, reveal };

  function redraw(): void {
    const cells = columns.map((column) => cellOf("th", -1, column));
    head.replaceChildren(h("tr", { "aria-rowindex": 1 }, h("th", {}, "#"), ...cells));
    table.ariaRowCount = String(data.rowCount() + 1);
    dropRows(() => true);
    paint();
  }

  function reveal(row: number): void {
    const top = row * ROW_HEIGHT;
    if (row >= 0)
      element.scrollTop = Math.min(
        top,
        Math.max(element.scrollTop, top + 2 * ROW_HEIGHT - element.clientHeight),
      );
    paint();
  }

  function paint(): void {
    const count = data.rowCount();
    const first = Math.max(0, Math.min(count - 1, Math.floor(element.scrollTop / ROW_HEIGHT)) - OVERSCAN);
    const end = Math.min(count, first + Math.ceil((element.clientHeight || 600) / ROW_HEIGHT) + 2 * OVERSCAN);
    if (rows.size > 0 && first === drawn.first && end === drawn.end) return;
    drawn = { first, end };
    const merges = data.merges?.filter(({ top, bottom }) => top < end && bottom >= first) ?? [];
    // A cell that spans rows is cut to those drawn, so such rows can't be kept.
    const spansRows = merges.some(({ top, bottom }) => bottom > top);
    dropRows((row) => spansRows || row < first || row >= end);
    let previous: HTMLElement = above;
    for (let row = first; row < end; row++) {
      if (!rows.has(row)) previous.after(rows.set(row, rowOf(row, merges)).get(row)!);
      previous = rows.get(row)!;
    }
    above.style.height = `${first * ROW_HEIGHT}px`;
    below.style.height = `${(count - end) * ROW_HEIGHT}px`;
  }

  function dropRows(goes: (row: number) => boolean): void {
    for (const [row, node] of rows) {
      if (!goes(row)) continue;
      rows.delete(row);
      node.remove();
    }
  }

  function rowOf(row: number, merges: CellRange[]): HTMLElement {
    const own = merges.filter(({ top, bottom }) => row >= top && row <= bottom);
    const cells = columns.flatMap((column) => {
      const merge = own.find(({ left, right }) => column >= left && column <= right);
      if (!merge) return cellOf("td", row, column);
      if (column !== merge.left || row !== Math.max(merge.top, drawn.first)) return [];
      const colSpan = Math.min(merge.right + 1, columns.length) - column;
      return Object.assign(cellOf("td", merge.top, column), {
        colSpan,
        rowSpan: Math.min(merge.bottom + 1, drawn.end) - row,
      });
    });
    return h("tr", { "aria-rowindex": row + 2 }, cellOf("th", row, -1), ...cells);
  }

  function cellOf(tag: "th" | "td", row: number, column: number): HTMLTableCellElement {
    const text = column < 0 ? String(row + data.firstNumber) : data.text(row, column);
    const isCut =
      column >= 0 &&
      (text.includes("\n") || textWidth(text) > widths[column + 1]! || widths[column + 1] === COLUMN.most);
    const cell = h(tag, { "data-row": row, "data-column": column, "data-tip": isCut && text }, text);
    data.decorate?.(cell, row, column);
    return cell;
  }
}

function widthOf(data: GridData, column: number): number {
  const spans = data.merges?.filter(({ left, right }) => left === column && right > left) ?? [];
  let width = COLUMN.least;
  for (let row = -1; row < Math.min(data.rowCount(), SAMPLE_ROWS); row++)
    if (!spans.some(({ top }) => top === row)) width = Math.max(width, textWidth(data.text(row, column)));
  const last = data.rowCount() > 0 ? textWidth(data.text(data.rowCount() - 1, column)) : 0;
  return Math.min(Math.max(width, last), COLUMN.most);
}

const textWidth = (text: string) => Math.ceil(measure(text, COLUMN.textSize)) + COLUMN.padding;

export const columnsMeta = (columns: number) =>
  columns > MAX_TABLE_COLUMNS && `showing first ${MAX_TABLE_COLUMNS} columns`;
