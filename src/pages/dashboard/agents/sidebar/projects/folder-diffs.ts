/** The uncommitted lines of a row's folder. Only rows in sight ask, since only they are drawn. */
import { ownState } from "../../model/own-state.ts";
import { redraw } from "../../model/redraw.ts";
import type { LineChanges } from "../list/change-numbers.ts";

const FOLDER_DIFF_FRESH_MS = 10_000;
const FOLDER_DIFF_PARALLEL = 3;

export const FOLDER_DIFFS = Symbol("folder diffs");

export const folderDiffs = ownState(() => ({
  /** `staleAt` is infinite from the moment a folder is queued until its answer has come. */
  byFolder: new Map<string, { stat: LineChanges | null; staleAt: number }>(),
  waiting: [] as string[],
  running: 0,
}));

/** What is known now. It asks again when that is old. */
export function folderDiffOf(folder: string): LineChanges | null {
  const { stat = null, staleAt = 0 } = folderDiffs.byFolder.get(folder) ?? {};
  if (folder && Date.now() > staleAt) {
    folderDiffs.byFolder.set(folder, { stat, staleAt: Number.POSITIVE_INFINITY });
    folderDiffs.waiting.push(folder);
    if (folderDiffs.running < FOLDER_DIFF_PARALLEL) void askWaiting();
  }
  return stat;
}

async function askWaiting(): Promise<void> {
  const { byFolder, waiting } = folderDiffs;
  folderDiffs.running++;
  for (let folder = waiting.shift(); folder; folder = waiting.shift()) {
    const answer = await window.zpAgent.folderDiffStat({ folder }).catch(() => null);
    const stat = answer?.ok ? answer.stat : null;
    if (JSON.stringify(stat) !== JSON.stringify(byFolder.get(folder)?.stat)) redraw.topic(FOLDER_DIFFS);
    byFolder.set(folder, { stat, staleAt: Date.now() + FOLDER_DIFF_FRESH_MS });
  }
  folderDiffs.running--;
}
