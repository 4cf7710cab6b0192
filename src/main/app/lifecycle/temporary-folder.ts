import { accessSync, constants } from "node:fs";

/** A variable can name the temporary folder of a session that is over. No browser starts without such a folder. */
export function forgetMissingTemporaryFolder(env: Record<string, string | undefined>): void {
  for (const name of ["TMPDIR", "TMP", "TEMP"]) {
    try {
      accessSync(env[name] ?? "", constants.W_OK);
    } catch {
      delete env[name];
    }
  }
}
