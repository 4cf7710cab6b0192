/**
 * A cell as Excel last saved it: a formula is its result and a date is a date. Nothing is calculated. So a formula that
 * was never calculated stands there itself.
 */
import { format, getFormatFromId, isValidFormat } from "numfmt";
import { child, firstElement, type XmlNode } from "./xml.ts";

const DAY_MS = 86_400_000;
/** What Excel itself shows, so that 0.1 + 0.2 is 0.3. */
const SIGNIFICANT_DIGITS = 15;

export type NumberKind = "number" | "date" | "time" | "elapsed" | { format: string };

export interface CellContext {
  strings: string[];
  /** The kind of number that each cell style shows. */
  kinds: NumberKind[];
  date1904: boolean;
  /** The workbook comes from a program that can't calculate, and leaves that to Excel. */
  isUncalculated: boolean;
}

export function cellText(cell: XmlNode, { strings, kinds, date1904, isUncalculated }: CellContext): string {
  const { t: type, s: style = 0 } = cell.attributes;
  if (type === "inlineStr") return stringItemText(child(cell, "is"));
  const value = unescaped(child(cell, "v")?.text ?? "");
  const formula = child(cell, "f")?.text;
  // Where the result is missing, some programs write a 0.
  if (formula && type !== "str" && (!value || (isUncalculated && value === "0"))) return `=${formula}`;
  if (!value || type === "str" || type === "e") return value;
  if (type === "s") return strings[Number(value)] ?? "";
  if (type === "b") return value === "1" ? "TRUE" : "FALSE";
  if (type === "d") return value.replace(/(?:T00:00:00(?:\.0+)?)?Z?$/, "").replace("T", " ");
  return numberText(value, kinds[Number(style)] ?? "number", date1904);
}

/** The text of a string item: its runs joined, without the guides to pronunciation. */
export function stringItemText(item: XmlNode | undefined): string {
  if (!item || item.name === "rPh") return "";
  return item.name === "t" ? unescaped(item.text) : item.children.map(stringItemText).join("");
}

export function styleKinds(styles: string): NumberKind[] {
  const formats = firstElement(styles, "numFmts")?.children ?? [];
  const custom = new Map(
    formats.map(({ attributes }) => [Number(attributes.numFmtId), attributes.formatCode ?? ""]),
  );
  return (firstElement(styles, "cellXfs")?.children ?? []).map(({ attributes }) => {
    const id = Number(attributes.numFmtId ?? 0);
    return formatKind(custom.get(id) ?? getFormatFromId(id) ?? "General");
  });
}

export function formatKind(code: string): NumberKind {
  const bare = code.replaceAll(/"[^"]*"|\\.|\[(?![hms]+\])[^\]]*\]/gi, "");
  if (/^\s*general\s*$/i.test(bare)) return "number";
  if (/\[[hms]+\]/i.test(bare)) return "elapsed";
  if (/[dy]/i.test(bare)) return "date";
  if (/[hs]/i.test(bare)) return "time";
  if (/m/i.test(bare)) return "date";
  // A currency's country would bring its own points and commas, where Excel uses the computer's.
  const plain = code.replaceAll(/\[\$([^\]-]*)-[^\]]*\]/g, "[$$$1]").replaceAll("[$]", "");
  return isValidFormat(plain) ? { format: plain } : "number";
}

export function numberText(raw: string, kind: NumberKind, date1904: boolean): string {
  const value = Number(raw);
  if (!Number.isFinite(value)) return raw;
  if (typeof kind === "object") return format(kind.format, value).trim();
  if (kind === "number" || value < 0) return String(Number(value.toPrecision(SIGNIFICANT_DIGITS)));

  const seconds = Math.round((value * DAY_MS) / 1000);
  if (kind === "elapsed" || (kind === "time" && value < 1)) return clockText(seconds);
  const day = dayText(Math.floor((seconds * 1000) / DAY_MS), date1904);
  if (!day) return raw;
  return Number.isInteger(value) ? day : `${day} ${clockText(seconds % (DAY_MS / 1000))}`;
}

function clockText(seconds: number): string {
  const parts = [
    Math.floor(seconds / 3600),
    Math.floor(seconds / 60) % 60,
    ...(seconds % 60 ? [seconds % 60] : []),
  ];
  return parts.map((part) => String(part).padStart(2, "0")).join(":");
}

/** Excel's 1900 has a day 0 and a 29 February. Empty beyond any calendar. */
function dayText(serial: number, date1904: boolean): string {
  if (!date1904 && serial === 0) return "1900-01-00";
  if (!date1904 && serial === 60) return "1900-02-29";
  const start = date1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, serial < 61 ? 31 : 30);
  const date = new Date(start + serial * DAY_MS);
  return date.getUTCFullYear() <= 9999 ? date.toISOString().slice(0, 10) : "";
}

/** Decodes the format's own escapes for characters that XML can't hold, such as `_x0007_`. */
function unescaped(text: string): string {
  return text.replaceAll(/_x([\da-f]{4})_/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));
}
