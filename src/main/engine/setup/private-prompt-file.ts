/** A prompt can hold pasted code and secrets, and any list of processes shows a command line. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

/** Returns the file's path; empty when it could not be written. */
export function writeMusePromptFile(text: string): string {
  let file = "";
  try {
    file = join(mkdtempSync(join(tmpdir(), "tamsel-muse-")), "prompt.md");
    writeFileSync(file, text, { mode: 0o600 });
    return file;
  } catch {
    removeMusePromptFile(file);
    return "";
  }
}

export function removeMusePromptFile(file: string): void {
  try {
    if (file) rmSync(dirname(file), { recursive: true, force: true });
  } catch {
    // The system clears its temporary folder in the end.
  }
}
