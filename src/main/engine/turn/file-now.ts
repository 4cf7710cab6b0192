import { readFileSync, statSync } from "node:fs";
import { resolve } from "node:path";
import type { FileNow } from "../../../common/rules/approvals/approval-claude.ts";

const MOST_BYTES = 512 * 1024;

/** The present text of a file that a call would change, for the card that asks about the call. */
export function fileNow(path: string, cwd: string): FileNow {
  if (!path) return undefined;
  try {
    const found = statSync(resolve(cwd, path), { throwIfNoEntry: false });
    if (!found) return undefined;
    // Reading a pipe would wait until somebody writes to it.
    if (!found.isFile() || found.size > MOST_BYTES) return null;
    const text = readFileSync(resolve(cwd, path), "utf8");
    return text.includes("\0") ? null : text;
  } catch {
    return null;
  }
}
