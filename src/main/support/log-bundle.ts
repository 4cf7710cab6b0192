/** The app's logs as one scrubbed text: a few facts, and then the end of each file. */
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { type Places, sanitizeLog, sanitizeString } from "../../common/rules/reports/scrubbing.ts";
import { readTail } from "../base/files/log-tail.ts";

const MOST_BYTES_A_FILE = 1024 * 1024;
const LOG_NAME = /^([\w.-]+\.log)(?:\.(\d+))?$/;

export interface BundleParts {
  /** The first one that holds logs is read. */
  logFolders: readonly string[];
  places: Places;
  /** The lines of the head. An empty one is left out. */
  facts: Record<string, string>;
}

interface LogFile {
  name: string;
  base: string;
  rotation: number;
  size: number;
}

export async function buildLogBundle({
  logFolders,
  places,
  facts,
}: BundleParts): Promise<{ text: string; files: number }> {
  let logDir = "";
  let files: LogFile[] = [];
  for (const folder of logFolders) {
    logDir = folder;
    files = await listLogFiles(folder);
    if (files.length > 0) break;
  }
  const head = Object.entries({ ...facts, "Log folder": sanitizeString(logDir, places) }).filter(
    ([, value]) => value,
  );
  const lines = ["Tamsel log bundle", ...head.map(([name, value]) => `${name}: ${value}`)];
  for (const { name, size } of files) {
    const kept = size > MOST_BYTES_A_FILE ? `, last ${MOST_BYTES_A_FILE} bytes kept` : "";
    const tail = await readTail(join(logDir, name), MOST_BYTES_A_FILE);
    lines.push("", `===== ${name} (${size} bytes${kept}) =====`, sanitizeLog(tail, places));
  }
  return { text: lines.join("\n"), files: files.length };
}

/** Older rotations come first, so that the bundle reads in the order of time. A link might lead to any file. */
async function listLogFiles(folder: string): Promise<LogFile[]> {
  const files: LogFile[] = [];
  for (const name of await readdir(folder).catch(() => [])) {
    const [, base, rotation = 0] = LOG_NAME.exec(name) ?? [];
    const status = base ? await lstat(join(folder, name)).catch(() => null) : null;
    if (base && status?.isFile() && status.size > 0)
      files.push({ name, base, rotation: Number(rotation), size: status.size });
  }
  return files.sort((one, other) => one.base.localeCompare(other.base) || other.rotation - one.rotation);
}
