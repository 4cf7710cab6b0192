/** Reads from a minidump which program crashed, and when. */

const HEADER_BYTES = 32;
const SIGNATURE = "MDMP";
const VERSION = 0xa793;
const MODULE_LIST = 4;
const MODULE_BYTES = 108;
const MOST_ENTRIES = 4096;
const MOST_NAME_BYTES = 65_536;

export interface CrashMetadata {
  /** The whole path of the program. */
  executable: string;
  occurredAt: string | null;
}

/** Null for anything that is no sound dump. */
export function crashMetadata(dump: Buffer): CrashMetadata | null {
  try {
    const executable = programIn(dump);
    const seconds = dump.readUInt32LE(20);
    return executable
      ? { executable, occurredAt: seconds ? new Date(seconds * 1000).toISOString() : null }
      : null;
  } catch {
    // A length or an offset led past the end.
    return null;
  }
}

/** The first module is the program itself. */
function programIn(dump: Buffer): string {
  if (dump.length < HEADER_BYTES || dump.toString("latin1", 0, 4) !== SIGNATURE) return "";
  if ((dump.readUInt32LE(4) & 0xffff) !== VERSION) return "";
  const streams = dump.readUInt32LE(8);
  const directory = dump.readUInt32LE(12);
  if (streams < 1 || streams > MOST_ENTRIES) return "";
  for (let at = directory; at < directory + streams * 12; at += 12) {
    if (dump.readUInt32LE(at) !== MODULE_LIST) continue;
    const size = dump.readUInt32LE(at + 4);
    const list = dump.readUInt32LE(at + 8);
    const modules = dump.readUInt32LE(list);
    if (
      modules < 1 ||
      modules > MOST_ENTRIES ||
      4 + modules * MODULE_BYTES > size ||
      list + size > dump.length
    )
      return "";
    return nameAt(dump, dump.readUInt32LE(list + 4 + 20));
  }
  return "";
}

function nameAt(dump: Buffer, at: number): string {
  const bytes = dump.readUInt32LE(at);
  if (bytes < 2 || bytes % 2 === 1 || bytes > MOST_NAME_BYTES || at + 4 + bytes > dump.length) return "";
  const name = dump.toString("utf16le", at + 4, at + 4 + bytes).replace(/\0+$/, "");
  return name.includes("\0") ? "" : name;
}
