import { accessSync, constants } from "node:fs";

/** A variable can name the temporary folder of a session that is over. No browser starts without such a folder. */
export function forgetMissingTemporaryFolder(env: Record<string, string | undefined>): void {
  for (const name of ["TMPDIR", "TMP", "TEMP"]) {
    const folder = env[name];
    if (folder && !canWriteIn(folder)) delete env[name];
  }
}

function canWriteIn(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
