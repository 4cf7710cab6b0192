import { parentPort, workerData } from "node:worker_threads";
import { unzipSync, zipSync } from "fflate";
import { DAMAGED_DOCUMENT } from "../../../common/rules/preview/file-kinds.ts";
import { type OfficeAnswers, tooLarge } from "./office-files.ts";
import { readWorkbook } from "./workbook/xlsx-reader.ts";

const MAX_DOCUMENT_BYTES = 128 * 1024 * 1024;
/** The page makes elements of all of this, in one piece. Some four hundred pages fit. */
const MAX_DOCUMENT_XML = { bytes: 32 * 1024 * 1024, tags: 500_000 };
const TAG_START = "<".charCodeAt(0);

const bytes = Buffer.from(workerData.bytes);
parentPort!.postMessage(workerData.kind === "workbook" ? readWorkbook(bytes) : repacked(bytes));

/** The page unpacks a Word file without any limit, so it gets a copy whose sizes are known to be true. */
function repacked(zip: Buffer): OfficeAnswers["document"] {
  let all = 0;
  try {
    const parts = unzipSync(zip, {
      filter({ size, originalSize }) {
        all += Math.max(size, originalSize);
        return all <= MAX_DOCUMENT_BYTES;
      },
    });
    const fits = all <= MAX_DOCUMENT_BYTES && canBeDrawn(Object.values(parts));
    return fits ? { ok: true, bytes: zipSync(parts, { level: 1 }) } : tooLarge("document");
  } catch {
    return { ok: false, code: "unreadable", error: DAMAGED_DOCUMENT };
  }
}

/** XML is known by how it begins, because the file may give its parts any names. */
function canBeDrawn(parts: Uint8Array[]): boolean {
  const xml = parts.filter((part) => /^\s*(?:<|$)/.test(new TextDecoder().decode(part.subarray(0, 64))));
  if (xml.reduce((sum, part) => sum + part.length, 0) > MAX_DOCUMENT_XML.bytes) return false;
  let tags = 0;
  for (const part of xml) for (const byte of part) if (byte === TAG_START) tags++;
  return tags <= MAX_DOCUMENT_XML.tags;
}
