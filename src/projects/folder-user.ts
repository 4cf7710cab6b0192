/** A domain that runs or keeps something in projects' folders, and so has a say when one is moved or deleted. */
export interface FolderUser {
  /** What it runs in this folder or below. Both keep the folder from moving; a terminal also keeps it from the Trash. */
  worksIn?(folder: string): "terminal" | "server" | undefined;
  moved?(move: { source: string; destination: string }): unknown;
  /** `worktreeId` is empty when whole projects went, and otherwise names the one row of the one project. */
  deleted?(deletion: { folders: string[]; projectIds: string[]; worktreeId: string }): unknown;
}
