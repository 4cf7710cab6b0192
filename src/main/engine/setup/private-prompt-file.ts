/**
 * Hands a prompt over in a file that only the user can read. A prompt can hold pasted code and secrets, and
 * any list of processes shows a command line.
 */
import { rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { attempt } from "../../base/thrown.ts";
import type { AgentShell } from "../../clis/index.ts";

/** Returns the file's path; empty when it could not be written. */
export function writePromptFile({ newScratch }: Pick<AgentShell, "newScratch">, text: string): string {
  let file = "";
  try {
    file = join(newScratch("prompt"), "prompt.md");
    writeFileSync(file, text, { mode: 0o600 });
    return file;
  } catch {
    removePromptFile(file);
    return "";
  }
}

/** If this fails, a later start of the app clears the file away. */
export function removePromptFile(file: string): void {
  if (file) attempt(() => rmSync(dirname(file), { recursive: true, force: true }));
}
