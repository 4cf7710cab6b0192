/** Follows the file on show, whoever writes it: an agent's tool, a command that it runs, or the user's own editor. */
import { statSync, unwatchFile, watchFile } from "node:fs";
import { dirname } from "node:path";
import type { PreviewFileKind } from "../../../common/contract/records/preview.ts";
import { kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import { attempt } from "../../base/thrown.ts";
import { commitLogOf } from "../../projects/index.ts";

/** Only one file is on show, so a look costs next to nothing, and it works on every disk. */
const LOOK_MS = 200;
/**
 * A program may write a large file piece by piece, and half a workbook can't be read. So a change is reported
 * once the file has been quiet for this long, or after the most looks, since a log may never be quiet.
 */
const SETTLE_MS = 120;
const MOST_LOOKS = 5;
/** The kinds of files that can be shown with their changes since the last commit. */
const SHOWN_WITH_CHANGES: PreviewFileKind[] = ["html", "markdown", "csv", "code", "text"];

export function versionOf(path: string): string {
  return sourcesOf(path).map(stampOf).join(" ");
}

export function followShownFile(written: (path: string) => void) {
  let stop = () => {};
  return (shown: { path: string; version: string } | null): void => {
    stop();
    stop = () => {};
    if (!shown) return;
    const { path, version } = shown;
    const sources = sourcesOf(path);
    let settling: NodeJS.Timeout | undefined;
    const settle = (last: string, looks: number) => {
      settling = setTimeout(() => {
        const now = versionOf(path);
        settling = undefined;
        if (now === last || looks === 0) written(path);
        else settle(now, looks - 1);
      }, SETTLE_MS);
    };
    const look = () => {
      const now = versionOf(path);
      if (now !== version && !settling) settle(now, MOST_LOOKS);
    };
    for (const source of sources) watchFile(source, { interval: LOOK_MS, persistent: false }, look);
    stop = () => {
      clearTimeout(settling);
      for (const source of sources) unwatchFile(source, look);
    };
    // The file may have been written while it was read, or while another tab was in front.
    look();
  };
}

function sourcesOf(path: string): string[] {
  const log = SHOWN_WITH_CHANGES.includes(kindForPath(path)) && commitLogOf(dirname(path));
  return log ? [path, log] : [path];
}

function stampOf(file: string): string {
  const found = attempt(() => statSync(file));
  return found ? `${found.size}:${found.mtimeMs}` : "none";
}
