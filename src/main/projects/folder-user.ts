import { resolve } from "node:path";
import { isInside } from "./project-folder.ts";

/** A domain that runs or keeps something in projects' folders, and so has a say when one is moved or deleted. */
export interface FolderUser {
  /**
   * What the domain runs in this folder or below. Both a terminal and a server keep the folder from moving. A
   * terminal also keeps it from the Trash.
   */
  worksIn?(folder: string): "terminal" | "server" | undefined;
  moved?(move: { source: string; destination: string }): unknown;
  deleted?(deletion: FolderDeletion): unknown;
}

export interface FolderDeletion {
  /** The folders of the deleted projects. Empty when only a row was deleted, which `worktreeId` names. */
  repoPaths: string[];
  projectIds: string[];
  worktreeId: string;
  /** Whether this folder belonged to what was deleted. Another project may lie inside that, and stays. */
  covers(folder: string): boolean;
}

/** Whether the innermost place around a folder is gone. A place that is listed as gone and as kept stays. */
export function belongsTo(gone: readonly string[], kept: readonly string[]): (folder: string) => boolean {
  const depthIn = (owners: readonly string[], folder: string) =>
    Math.max(0, ...owners.filter((owner) => isInside(folder, owner)).map((owner) => resolve(owner).length));
  return (folder) => depthIn(gone, folder) > depthIn(kept, folder);
}
