/** What the readers of office files share: how such a file begins and ends, and what they answer. */
import type { WorkbookSheet } from "../../../common/contract/records/preview.ts";

/** The old binary formats, and any file with a password. */
export const OLE_MAGIC = Buffer.from("d0cf11e0a1b11ae1", "hex");
export const ZIP_MAGIC = Buffer.from("504b0304", "hex");
/** A zip's closing record, with the longest comment that may follow it. */
export const ZIP_END_BYTES = 22 + 65_535;

/** False for a file that was cut short, or is still being written. */
export function hasZipEnd(bytes: Buffer): boolean {
  return bytes.subarray(-ZIP_END_BYTES).includes("504b0506", 0, "hex");
}

export type OfficeRefusal = { ok: false; code: "too_large" | "unreadable"; error: string };

export interface OfficeAnswers {
  workbook: { ok: true; sheets: WorkbookSheet[] } | OfficeRefusal;
  document: { ok: true; bytes: Uint8Array } | OfficeRefusal;
}

export function tooLarge(kind: keyof OfficeAnswers): OfficeRefusal {
  return { ok: false, code: "too_large", error: `This ${kind} is too large to preview once unpacked.` };
}
