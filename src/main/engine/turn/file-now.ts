import { readFileSync, statSync } from "node:fs";
import { resolve } from "node:path";
import type { FileNow } from "../../../common/rules/approvals/approval-claude.ts";

const MOST_BYTES = 512 * 1024;

/** What the file holds that a call would change, for the card that asks about it. */
export function fileNow(path: string, cwd: string): FileNow {
  if (!path) return undefined;
  try {
    const found = statSync(resolve(cwd, path), { throwIfNoEntry: false });
    if (!found) return undefined;
    // To read a pipe would wait for somebody to write there.
    if (!found.isFile() || found.size > MOST_BYTES) return null;
    const text = readFileSync(resolve(cwd, path), "utf8");
    return text.includes("\0") ? null : text;
  } catch {
    return null;
  }
}
