/** A workbook, one sheet at a time, in the colours that it saved. */
import type { WorkbookSheet } from "../../../../common/contract/records/preview.ts";
import { columnName } from "../../../../common/rules/preview/delimited.ts";
import { h } from "../../../design/elements.ts";
import { countLabel, sizeLabel } from "../../../shared/formats.ts";
import type { TabView } from "../model/preview/tabs.ts";
import { changeNote } from "../turns/changes/file-marks.ts";
import { fileKind, metaLine, type OpenFile, whenShown } from "./file-tab.ts";
import { columnsMeta, createGrid } from "./grid.ts";

export const workbookTab = fileKind({ draw: sheetView });

function sheetView(open: OpenFile): TabView {
  const { sheets = [], size } = open.file;
  const offered = sheets.every(({ hidden }) => hidden) ? sheets : sheets.filter(({ hidden }) => !hidden);
  // By its name, since an agent may add a sheet before it.
  const viewOf = (one: WorkbookSheet) => `sheet:${one.name}`;
  const sheet = offered.find((one) => viewOf(one) === open.view) ?? offered[0];
  if (!sheet)
    return { body: { kind: "error", title: "This workbook is empty", text: "There are no sheets to show." } };

  const tabs = offered.map((one) => {
    const marks = {
      "aria-selected": String(one === sheet),
      "data-tip": one.name,
      click: () => open.setView(viewOf(one)),
    };
    return h("button", { type: "button", role: "tab", ...marks }, one.name);
  });
  const strip = h("div", { class: "agent-sheet-tabs", role: "tablist", "aria-label": "Sheets" }, ...tabs);
  const hadFocus = document.activeElement?.closest(".agent-sheet-tabs");
  whenShown(strip, () => {
    const current = tabs[offered.indexOf(sheet)]!;
    current.scrollIntoView({ block: "nearest", inline: "nearest" });
    if (hadFocus) current.focus();
  });
  const cells = sheet.rows.length > 0 ? gridOf(sheet) : changeNote("This sheet is empty.");
  const meta = metaLine(
    sizeLabel(size),
    countLabel(sheet.rows.length, "row"),
    countLabel(sheet.columns, "column"),
    offered.length > 1 && countLabel(offered.length, "sheet"),
    columnsMeta(sheet.columns),
    sheet.truncated && "sheet cut short to stay fast",
    "Excel",
  );
  return { body: h("div", { class: "agent-sheet" }, cells, offered.length > 1 && strip), meta };
}

function gridOf({ name, rows, columns, merges, styles, cellStyles }: WorkbookSheet): HTMLElement {
  return createGrid({
    label: name,
    columns,
    merges,
    firstNumber: 1,
    rowCount: () => rows.length,
    text: (row, column) => (row < 0 ? columnName(column) : (rows[row]?.[column] ?? "")),
    decorate(cell, row, column) {
      const style = styles[cellStyles[row]?.[column] ?? -1];
      // The colours were chosen for paper, so they don't follow the app's theme.
      if (style)
        Object.assign(cell.style, { background: style.background ?? "#fff", color: style.color ?? "#000" });
    },
  }).element;
}
