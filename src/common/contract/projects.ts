import type { Answer, Cancelable, Refusal } from "./answers.ts";
import { packed, request } from "./operations.ts";
import type {
  GitWorktree,
  PreparedSession,
  ProjectFolders,
  WorktreeRow,
  WorktreeStatus,
} from "./records/project.ts";

/** Projects, their folders and worktrees. */
export const projectOperations = {
  prepareAgent: request<[payload: SessionRequest], Answer<PreparedSession>>(),
  createProjectWorktree: request<
    [
      payload: {
        repoPath: string;
        name: string;
        /** The user hasn't chosen the name, so it means no branch that is there already. */
        isMadeUp?: boolean;
        useWorktree?: boolean;
        takenSlugs?: string[];
      },
    ],
    MadeRow
  >(),
  /**
   * Worktree rows that no list has yet, since the page that asked for them was gone before they were made.
   * The answer waits for rows that are still being made.
   */
  unlistedRows: request<[], { repoPath: string; made: MadeRow }[]>(),
  /** What a folder of the project is, to list it as a row again. It may have moved with a renamed project. */
  inspectProjectRow: request<
    [payload: { repoPath: string; folder: string }],
    Answer<Omit<WorktreeRow, "id" | "name">>
  >(),
  inspectWorktreeFolder: request<
    [payload: { repoPath: string }],
    Answer<{ hasRepositories: boolean; canCreateWorktree: boolean }>
  >(),
  /** Uncommitted lines; null when Git gives no answer in time. */
  folderDiffStat: request<
    [payload: { folder: string }],
    Answer<{ stat: { added: number; removed: number } | null }>
  >(),
  /** Empty outside Git and on a detached head. */
  folderBranch: request<[payload: { folder: string }], Answer<{ branch: string }>>(),
  initProjectGit: request<[payload: { folder: string }], GitStart>(),
  moveProject: request<[payload: ProjectMove], ProjectMoved>(),
  deleteProject: request<[payload: ProjectDeletion], Answer<{ chatIds: string[]; folderTrashed: boolean }>>(),
  /** The user's own Default project, or that of a team workspace. Its folder is made if there is none. */
  defaultProject: packed((workspaceId?: string) => ({ workspaceId: workspaceId || "" })).answers<
    Answer<{ id: string; name: string; path: string }>
  >(),
  listWorktrees: request<[repoPath: string], Answer<{ worktrees: GitWorktree[] }>>(),
  createWorktree: request<
    [payload: { repoPath: string; branch: string; commitish?: string }],
    Answer<{ worktree: { worktreePath: string; branch: string; reused: boolean } }>
  >(),
  getWorktreeStatus: request<[worktreePath: string], Answer<{ status: WorktreeStatus }>>(),
  getWorktreeDiff: request<[worktreePath: string], Answer<{ diff: string }>>(),
  /**
   * Where a project had this folder before it was moved or renamed outside the app. Empty for any other. Refused while an
   * agent still works there.
   */
  formerProjectFolder: request<[folder: string], Answer<{ path: string }>>(),
  pickSpaceFolder: request<[payload: FolderQuestion], Cancelable<PickedFolder>>(),
};

export interface SessionRequest {
  repoPath: string;
  agentName: string;
  /** A new worktree, unless this is false; then `cwd` says where the agent runs. */
  useWorktree?: boolean;
  cwd?: string;
  coderChoiceId: string;
  reviewerChoiceId?: string;
  fullPermissions?: boolean;
}

export type MadeRow = Answer<Omit<WorktreeRow, "id"> & { notes: string[] }>;

/**
 * What came of turning a folder into a Git repository. `ok` is also true where `reason` says why the folder
 * was left alone.
 */
export interface GitStart {
  ok: boolean;
  initialized: boolean;
  reason?:
    | "no-folder"
    | "not-a-folder"
    | "too-broad"
    | "already-git"
    | "holds-repositories"
    | "no-git"
    | "init-failed";
  error?: string;
}

export interface ProjectMove {
  sourceId: string;
  targetId: string;
  sourcePath: string;
  targetPath: string;
  /** The project and all that are nested in it. */
  projects: ProjectFolders[];
}

/** `moved`: the folder is at `path`, but what the app keeps about it could not follow. */
export type ProjectMoved =
  | { ok: true; path: string; projects: ProjectFolders[]; chatIds: string[] }
  | (Refusal & { busy?: true; moved?: true; path?: string });

export interface ProjectDeletion {
  /** The project and all that are nested in it; for a row only the project that has it. */
  projects: ProjectFolders[];
  /** The row to delete; empty for the projects themselves. */
  worktreeId: string;
  deleteFolder: boolean;
  /** The folders of everything that stays. */
  keptPaths: string[];
}

export interface FolderQuestion {
  title?: string;
  startIn?: string;
  multi?: boolean;
  /** The project folder that must hold the chosen one, and its name for a refusal. */
  within?: string;
  withinName?: string;
  /** The project folder itself will do too. */
  allowProject?: boolean;
}

export interface PickedFolder {
  path: string;
  /** All chosen folders. `path` is the first of them. */
  paths: string[];
  name: string;
  /** The path from the project folder that `within` has named. Without `within`, there is the branch. */
  relative?: string;
  branch?: string;
}
