/** Reads a workbook into rows of text. Every limit is there because a small file can ask for billions of cells. */
import { posix } from "node:path";
import { unzipSync } from "fflate";
import type { CellRange, CellStyle, WorkbookSheet } from "../../../../common/contract/records/preview.ts";
import { hasZipEnd, type OfficeAnswers, OLE_MAGIC, tooLarge, ZIP_MAGIC } from "../office-files.ts";
import { cellColours } from "./cell-colours.ts";
import { type CellContext, cellText, stringItemText, styleKinds } from "./cell-text.ts";
import { attribute, elementsOf, firstElement } from "./xml.ts";

const LIMITS = {
  unzippedBytes: 256 * 1024 * 1024,
  rows: 100_000,
  columns: 500,
  cells: 3_000_000,
  merges: 10_000,
};
const NOT_A_WORKBOOK = "This is not a valid Excel workbook.";
const TOO_LARGE = tooLarge("workbook");
const [STORED, DEFLATED] = [0, 8];

/** Its message is for the user. */
class WorkbookError extends Error {}

/** Empty for a part that the file doesn't have. */
type ReadPart = (name: string | undefined) => string;

interface Book extends CellContext {
  styles: CellStyle[];
  cellsLeft: number;
}

export function readWorkbook(bytes: Buffer): OfficeAnswers["workbook"] {
  try {
    return { ok: true, sheets: sheetsOf(openZip(bytes)) };
  } catch (cause) {
    const error = cause instanceof WorkbookError ? cause.message : "This workbook is damaged.";
    return error === TOO_LARGE.error ? TOO_LARGE : { ok: false, code: "unreadable", error };
  }
}

function openZip(bytes: Buffer): ReadPart {
  const beginsWith = (magic: Buffer) => magic.equals(bytes.subarray(0, magic.length));
  if (beginsWith(OLE_MAGIC))
    throw new WorkbookError(
      "This workbook is password-protected or in the old .xls format. Open it in Excel or Numbers.",
    );
  if (!beginsWith(ZIP_MAGIC) || !hasZipEnd(bytes)) throw new WorkbookError(NOT_A_WORKBOOK);
  const plain = (name: string) => name.replaceAll("\\", "/").replace(/^\//, "").toLowerCase();
  let budget = LIMITS.unzippedBytes;
  return (wanted) => {
    // A part never takes more room than its entry claims, so the claim is what counts against the budget.
    const parts = unzipSync(bytes, {
      filter({ name, size, originalSize, compression }) {
        if (!wanted || plain(name) !== plain(wanted)) return false;
        if (compression !== STORED && compression !== DEFLATED)
          throw new WorkbookError("This workbook uses compression the preview cannot read.");
        budget -= Math.max(size, originalSize);
        if (budget < 0) throw new WorkbookError(TOO_LARGE.error);
        return true;
      },
    });
    return new TextDecoder().decode(Object.values(parts).at(-1));
  };
}

function sheetsOf(read: ReadPart): WorkbookSheet[] {
  const name =
    relationships(read, "").find(({ type }) => type === "officeDocument")?.target ?? "xl/workbook.xml";
  const workbook = read(name);
  if (!workbook) throw new WorkbookError(NOT_A_WORKBOOK);
  const related = relationships(read, name);
  const part = (wanted: string) => read(related.findLast(({ type }) => type === wanted)?.target);
  const styles = part("styles");
  const isOn = (element: string, name: string) =>
    /^(?:1|true)$/i.test(firstElement(workbook, element)?.attributes[name] ?? "");
  const book: Book = {
    strings: Array.from(elementsOf(part("sharedStrings"), "si"), stringItemText),
    kinds: styleKinds(styles),
    styles: cellColours(styles, part("theme")),
    date1904: isOn("workbookPr", "date1904"),
    isUncalculated: isOn("calcPr", "fullCalcOnLoad"),
    cellsLeft: LIMITS.cells,
  };

  const sheets: WorkbookSheet[] = [];
  for (const sheet of elementsOf(workbook, "sheet")) {
    const relation = related.findLast(({ id }) => id === attribute(sheet, "id"));
    const xml = relation?.type === "worksheet" ? read(relation.target) : "";
    const { name: title, state = "" } = sheet.attributes;
    if (xml)
      sheets.push({
        name: title || `Sheet ${sheets.length + 1}`,
        hidden: /hidden/i.test(state),
        ...readSheet(xml, book),
      });
  }
  if (sheets.length === 0) throw new WorkbookError("This workbook has no sheets with cells.");
  return sheets;
}

function relationships(read: ReadPart, part: string) {
  const folder = posix.dirname(part);
  return [...elementsOf(read(posix.join(folder, "_rels", `${posix.basename(part)}.rels`)), "Relationship")]
    .filter(({ attributes }) => attributes.TargetMode !== "External")
    .map(({ attributes: { Id, Type = "", Target = "" } }) => ({
      id: Id,
      type: posix.basename(Type),
      target: posix.resolve("/", folder, Target),
    }));
}

function readSheet(xml: string, book: Book): Omit<WorkbookSheet, "name" | "hidden"> {
  const { styles } = book;
  const rows: string[][] = [];
  const cellStyles: WorkbookSheet["cellStyles"] = {};
  const merges: CellRange[] = [];
  let columns = 0;
  let index = -1;
  const sheet = (truncated: boolean) => ({ rows, cellStyles, styles, columns, merges, truncated });

  for (const { name, attributes, children } of elementsOf(xml, "row", "mergeCell")) {
    if (name === "mergeCell") {
      if (merges.length < LIMITS.merges) merges.push(...rangeOf(attributes.ref ?? ""));
      continue;
    }
    index = /^[1-9]\d*$/.test(attributes.r ?? "") ? Number(attributes.r) - 1 : index + 1;
    // LibreOffice ends some sheets with empty rows at the very bottom, which cut nothing off.
    if (children.length === 0) continue;
    if (index >= LIMITS.rows) return sheet(true);

    const cells: string[] = [];
    let column = -1;
    for (const cell of children.filter((one) => one.name === "c")) {
      column = columnOf(cell.attributes.r ?? "") ?? column + 1;
      const text = cellText(cell, book);
      const style = Number(cell.attributes.s ?? 0);
      const isColoured = Boolean(styles[style]?.background || styles[style]?.color);
      if (!text && !isColoured) continue;
      columns = Math.max(columns, column + 1);
      if (column >= LIMITS.columns) continue;
      cells[column] = text;
      if (isColoured) cellStyles[index] = Object.assign(cellStyles[index] ?? {}, { [column]: style });
    }
    if (cells.length === 0) continue;
    if (cells.length > book.cellsLeft) return sheet(true);
    book.cellsLeft -= cells.length;
    while (rows.length < index) rows.push([]);
    rows[index] = Array.from(cells, (text) => text ?? "");
  }
  return sheet(false);
}

/** The column of a reference such as "AB12", counted from 0. */
function columnOf(reference: string): number | undefined {
  const letters = /^([a-z]{1,3})\d*$/i.exec(reference)?.[1]?.toUpperCase();
  return letters
    ? [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1
    : undefined;
}

function rangeOf(reference: string): CellRange[] {
  const [, left, top, right, bottom] = /^([a-z]{1,3})(\d+):([a-z]{1,3})(\d+)$/i.exec(reference) ?? [];
  if (!left || !right) return [];
  return [
    { top: Number(top) - 1, left: columnOf(left)!, bottom: Number(bottom) - 1, right: columnOf(right)! },
  ];
}
