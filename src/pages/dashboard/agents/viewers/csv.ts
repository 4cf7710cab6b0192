/** A CSV or TSV file as a table, with its first line as the header. */
import {
  csvEditBlock,
  DELIMITER_NAMES,
  type DelimitedTable,
  MAX_TABLE_ROWS,
  parseDelimited,
} from "../../../../common/rules/preview/delimited.ts";
import { countLabel, fmtInt } from "../../../shared/formats.ts";
import { flashNote } from "../model/notes.ts";
import type { TabView } from "../model/preview/tabs.ts";
import { csvEditor } from "./csv-editor.ts";
import { startEditing } from "./editing.ts";
import { fileKind, metaLine, type OpenFile } from "./file-tab.ts";
import { columnsMeta, createGrid } from "./grid.ts";
import { linesView } from "./source.ts";

export const csvTab = fileKind({
  views: ({ diff, missing }): Record<string, string> =>
    missing
      ? { diff: "Changes", raw: "Deleted file" }
      : { table: "Table", raw: "Raw", ...(diff && { diff: "Changes" }) },
  draw: (open) => (open.view === "table" ? tableView(open) : linesView(open)),
  edit,
});

function tableView(open: OpenFile): TabView {
  const table = tableOf(open);
  if (table instanceof Error) {
    const action = { label: "Show raw file", run: () => open.setView("raw") };
    return { body: { kind: "error", title: "CSV could not be read", text: table.message, action } };
  }
  const { rows, columns, delimiter, truncated } = table;
  const tools = open.editButton("Edit cells in this table", () => edit(open));
  if (!open.file.content)
    return {
      body: { kind: "error", title: "This file is empty", text: "There are no rows to show." },
      tools,
    };
  const { element } = createGrid({
    label: open.tab.label,
    columns,
    firstNumber: 2,
    rowCount: () => rows.length - 1,
    text: (row, column) => rows[row + 1]![column] || (row < 0 ? `Column ${column + 1}` : ""),
  });
  const meta = metaLine(
    countLabel(rows.length - 1, "row"),
    countLabel(columns, "column"),
    `${DELIMITER_NAMES[delimiter]} separated`,
    columnsMeta(columns),
    truncated && `showing first ${fmtInt(MAX_TABLE_ROWS)} rows`,
  );
  return { body: element, tools, meta };
}

function edit(open: OpenFile): void {
  const table = tableOf(open);
  const block = csvEditBlock(table instanceof Error ? undefined : table);
  if (block || table instanceof Error) flashNote(block, "error");
  else startEditing(open, (changed) => csvEditor(open, table, changed));
}

function tableOf({ file: { content = "", path } }: OpenFile): DelimitedTable | Error {
  try {
    return parseDelimited(content, path);
  } catch (error) {
    return error as Error;
  }
}
