import { mkdtempSync, realpathSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** An empty folder that goes when the test is over. */
export function scratchFolder(t: { after(cleanUp: () => void): void }, top = tmpdir()): string {
  const folder = realpathSync(mkdtempSync(join(top, "tamsel-test-")));
  t.after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }));
  return folder;
}

/** The reason to skip a test in which a file or a folder is known by its time of birth, or false. */
export const lacksBirthTimes = () =>
  statSync(tmpdir()).birthtimeMs === 0 && "needs a disk that keeps times of birth";

/** The reason to skip a test in which a file's name isn't text, or false. */
export const lacksAnyName = () => process.platform === "darwin" && "needs a disk that takes any name";
