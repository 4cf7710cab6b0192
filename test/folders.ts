import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** An empty folder that goes when the test is over. */
export function scratchFolder(t: { after(cleanUp: () => void): void }, top = tmpdir()): string {
  const folder = realpathSync(mkdtempSync(join(top, "tamsel-test-")));
  t.after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }));
  return folder;
}
