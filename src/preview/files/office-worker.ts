import { parentPort, workerData } from "node:worker_threads";
import { unzipSync, zipSync } from "fflate";
import { DAMAGED_DOCUMENT } from "../../rules/preview/file-kinds.ts";
import { type OfficeAnswers, tooLarge } from "./office-files.ts";
import { readWorkbook } from "./workbook/xlsx-reader.ts";

const MAX_DOCUMENT_BYTES = 128 * 1024 * 1024;
/** The page makes elements of all of this. */
const MAX_DOCUMENT_XML_BYTES = 32 * 1024 * 1024;

const bytes = Buffer.from(workerData.bytes);
parentPort!.postMessage(workerData.kind === "workbook" ? readWorkbook(bytes) : repacked(bytes));

/** The page unpacks a Word file without any limit, so it gets a copy whose sizes are known to be true. */
function repacked(zip: Buffer): OfficeAnswers["document"] {
  let [all, xml] = [0, 0];
  const fits = () => all <= MAX_DOCUMENT_BYTES && xml <= MAX_DOCUMENT_XML_BYTES;
  try {
    const parts = unzipSync(zip, {
      filter({ name, size, originalSize }) {
        all += Math.max(size, originalSize);
        if (/\.(?:xml|rels)$/i.test(name)) xml += Math.max(size, originalSize);
        return fits();
      },
    });
    return fits() ? { ok: true, bytes: zipSync(parts, { level: 1 }) } : tooLarge("document");
  } catch {
    return { ok: false, code: "unreadable", error: DAMAGED_DOCUMENT };
  }
}
