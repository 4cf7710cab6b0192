import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";

const FOLDER_BRANCH_FRESH_MS = 5000;

export const branches = ownState(() => ({
  /** What Git last said about each folder. */
  byFolder: new Map<string, { branch: string; askedAt: number; asking: boolean }>(),
}));

/** The last that Git said, and never a stored name: the user may have checked out another branch meanwhile. */
export function folderBranchOf(folder: string): string {
  const known = branches.byFolder.get(folder);
  const isStale = !known || (!known.asking && Date.now() - known.askedAt > FOLDER_BRANCH_FRESH_MS);
  if (folder && isStale) void askBranch(folder, known?.branch ?? "");
  return known?.branch ?? "";
}

/** Asks Git even if its last answer is fresh. For after a turn: its agent may have changed the branch. */
export function askFolderBranchAnew(folder: string): void {
  if (folder) void askBranch(folder, branches.byFolder.get(folder)?.branch ?? "");
}

export function forgetFolderBranch(folder: string): void {
  branches.byFolder.delete(folder);
}

async function askBranch(folder: string, before: string): Promise<void> {
  branches.byFolder.set(folder, { branch: before, askedAt: Date.now(), asking: true });
  const answer = await window.zpAgent.folderBranch({ folder }).catch(() => null);
  const branch = answer?.ok ? answer.branch : "";
  branches.byFolder.set(folder, { branch, askedAt: Date.now(), asking: false });
  if (branch !== before) redraw.lists();
}
