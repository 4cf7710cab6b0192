import { readFileSync, statSync } from "node:fs";

const MAX_FILE_BYTES = 4 * 1024 * 1024;

/** Null for what is no regular file: a project may hold a link to a pipe or a device, which would never end. */
export function readSmallFile(path: string, maxBytes = MAX_FILE_BYTES): string | null {
  try {
    const found = statSync(path);
    return found.isFile() && found.size <= maxBytes ? readFileSync(path, "utf8") : null;
  } catch {
    return null;
  }
}
