/** A domain that runs or keeps something in projects' folders, and so has a say when one is moved or deleted. */
export interface FolderUser {
  /** What it runs in this folder or below. Both keep the folder from moving; a terminal also keeps it from the Trash. */
  worksIn?(folder: string): "terminal" | "server" | undefined;
  moved?(move: { source: string; destination: string }): unknown;
  /**
   * `repoPaths` are the folders of the projects that went; none for a row, which `worktreeId` then names. `folders` has
   * those of rows too, and what lies there may be another project that stays.
   */
  deleted?(deletion: {
    folders: string[];
    repoPaths: string[];
    projectIds: string[];
    worktreeId: string;
  }): unknown;
}
