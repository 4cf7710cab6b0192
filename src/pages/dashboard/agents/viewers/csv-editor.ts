/** Editing a table cell by cell, with one box that moves from cell to cell. */

import {
  type DelimitedTable,
  type TableEditRow,
  writeDelimited,
} from "../../../../common/rules/preview/delimited.ts";
import { h } from "../../../design/elements.ts";
import { hasCommandKey } from "../../../shared/key-presses.ts";
import { textButton } from "../model/preview/controls.ts";
import { sameItems } from "../turns/kept-rows.ts";
import type { Editor } from "./editing.ts";
import type { OpenFile } from "./file-tab.ts";
import { createGrid } from "./grid.ts";

export function csvEditor({ tab, file }: OpenFile, table: DelimitedTable, changed: () => void): Editor {
  /** All rows of the file. The first is the header, which is row -1 of the grid. */
  const rows: TableEditRow[] = table.rows.map((cells, origin) => ({ origin, cells }));
  let active: { row: number; column: number; opening: string } | undefined;

  const box = h("textarea", {
    rows: 1,
    wrap: "off",
    spellcheck: "false",
    input: () => writeCell(box.value),
    keydown: onKey,
    // The box also loses the keyboard for a moment when its row is drawn again.
    blur: () => setTimeout(() => box.isConnected && document.activeElement !== box && closeCell()),
  });
  const textAt = (row: number, column: number) => rows[row + 1]?.cells[column] ?? "";
  const grid = createGrid({
    label: tab.label,
    columns: table.columns,
    firstNumber: 2,
    rowCount: () => rows.length - 1,
    text: textAt,
    decorate(cell, row, column) {
      if (column < 0) {
        const name = `Delete row ${row + 2}`;
        cell.prepend(
          h(
            "button",
            { type: "button", "aria-label": name, "data-tip": name, click: () => deleteRow(row) },
            "×",
          ),
        );
      } else if (active?.row === row && active.column === column) {
        cell.replaceChildren(box);
        queueMicrotask(() => active && box.focus({ preventScroll: true }));
      } else if (row < 0 && !cell.textContent) cell.append(h("i", {}, `Column ${column + 1}`));
    },
  });
  grid.element.classList.add("is-editable");
  grid.element.addEventListener("mousedown", onPress);
  grid.element.addEventListener("keydown", (event) => {
    if (event.target !== grid.element || event.key !== "Enter") return;
    event.preventDefault();
    openCell(Math.min(0, rows.length - 2), 0);
  });
  const add = textButton("Add row", addRow);
  add.dataset.tip = "Add an empty row at the end";

  return {
    body: grid.element,
    hint: "Click a cell to edit. Enter and Tab move, Esc undoes.",
    buttons: [add],
    focus: focusGrid,
    isDirty: () =>
      rows.length !== table.rows.length ||
      rows.some(
        ({ origin, cells }, at) =>
          origin !== at || (cells !== table.rows[at] && !sameItems(cells, table.rows[at]!)),
      ),
    text: () => writeDelimited(file.content ?? "", table.delimiter, rows),
    save: (asked) => window.zpAgent.previewSaveCsv(asked),
  };

  function focusGrid(): void {
    grid.element.focus({ preventScroll: true });
  }

  function onPress(event: MouseEvent): void {
    const target = event.target as Element;
    const { row, column = -1 } = target.closest<HTMLElement>("[data-column]")?.dataset ?? {};
    if (event.button !== 0 || target === box) return;
    // The box keeps the focus, so the row isn't drawn again under a press on its button.
    if (target.closest("button") || Number(column) >= 0) event.preventDefault();
    if (Number(column) >= 0) openCell(Number(row), Number(column));
  }

  function openCell(row: number, column: number): void {
    active = { row, column, opening: textAt(row, column) };
    box.value = active.opening;
    box.ariaLabel = `Row ${row + 2}, column ${column + 1}`;
    grid.redraw();
    grid.reveal(row);
    box.focus({ preventScroll: true });
    box.select();
    box.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  function closeCell(): void {
    const hadFocus = document.activeElement === box;
    active = undefined;
    if (hadFocus) focusGrid();
    grid.redraw();
  }

  /** Writes the open cell. Cells that this adds to a short row are dropped again once they are empty. */
  function writeCell(text: string): void {
    if (!active) return;
    const entry = rows[active.row + 1]!;
    const cells = Array.from(
      { length: Math.max(entry.cells.length, active.column + 1) },
      (_, at) => entry.cells[at] ?? "",
    );
    const least = table.rows[entry.origin ?? -1]?.length ?? table.columns;
    cells[active.column] = text;
    while (cells.length > least && cells.at(-1) === "") cells.pop();
    entry.cells = cells;
    changed();
  }

  function onKey(event: KeyboardEvent): void {
    const { key, shiftKey, isComposing } = event;
    const isOurs = ["Escape", "Enter", "Tab"].includes(key) && !hasCommandKey(event);
    if (!active || isComposing || !isOurs) return;
    event.preventDefault();
    if (key === "Escape") writeCell(active.opening);
    const step = (shiftKey ? -1 : 1) * (key === "Enter" ? grid.columns : 1);
    const next = (active.row + 1) * grid.columns + active.column + step;
    if (key === "Escape" || next < 0 || next >= rows.length * grid.columns) closeCell();
    else openCell(Math.floor(next / grid.columns) - 1, next % grid.columns);
  }

  function deleteRow(row: number): void {
    rows.splice(row + 1, 1);
    focusGrid();
    closeCell();
    changed();
  }

  function addRow(): void {
    rows.push({ origin: null, cells: Array.from({ length: table.columns }, () => "") });
    openCell(rows.length - 2, 0);
    changed();
  }
}
