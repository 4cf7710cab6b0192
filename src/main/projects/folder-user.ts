import { resolve } from "node:path";
import { isInside } from "./project-folder.ts";

/** A domain that runs or keeps something in projects' folders, and so has a say when one is moved or deleted. */
export interface FolderUser {
  /** What it runs in this folder or below. Both keep the folder from moving; a terminal also keeps it from the Trash. */
  worksIn?(folder: string): "terminal" | "server" | undefined;
  moved?(move: { source: string; destination: string }): unknown;
  deleted?(deletion: FolderDeletion): unknown;
}

export interface FolderDeletion {
  /** The folders of the projects that went. None for a row, which `worktreeId` then names. */
  repoPaths: string[];
  projectIds: string[];
  worktreeId: string;
  /** Whether what runs in this folder belonged to what went. Inside it may lie another project, which stays. */
  covers(folder: string): boolean;
}

/** Of all projects and rows around a folder, it belongs to the innermost. One that is listed twice stays. */
export function belongsTo(gone: readonly string[], kept: readonly string[]): (folder: string) => boolean {
  const depthIn = (owners: readonly string[], folder: string) =>
    Math.max(0, ...owners.filter((owner) => isInside(folder, owner)).map((owner) => resolve(owner).length));
  return (folder) => depthIn(gone, folder) > depthIn(kept, folder);
}
