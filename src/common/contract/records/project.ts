/** A project as the Agents view keeps it. */
export interface ProjectSpace {
  id: string;
  name: string;
  /** Empty for a project without a folder. */
  path: string;
  branch: string;
  /** The project it is nested in. */
  parentId?: string;
  /** Its folder and worktree rows, in the order shown. */
  workspaces?: WorktreeRow[];
  /** Further source folders. */
  extraDirs: string[];
  pinned?: boolean;
  isDefault?: boolean;
  /** The user named this Default project, so its name stays. */
  renamed?: boolean;
  /** Only the top-level project's counts; missing for the personal workspace. */
  teamWorkspaceId?: string;
  workspaceName?: string;
}

/** A folder or worktree under a project. */
export interface WorktreeRow {
  id: string;
  name: string;
  path: string;
  /** Empty for a plain folder. */
  branchSlug: string;
  /** One for each repository of a worktree made over several. */
  repos: RepoFolder[];
  /** Missing on old rows, which are worktrees. */
  isWorktree?: boolean;
}

export interface RepoFolder {
  name: string;
  path: string;
}

/** What moving and deleting need of a project. */
export type ProjectFolders = Pick<ProjectSpace, "id" | "path" | "workspaces">;

/** Where a new agent session runs, and with what. */
export interface PreparedSession {
  cwd: string;
  repoPath: string;
  /** Empty, like `worktrees`, when no worktree was made. */
  worktreePath: string;
  worktrees: RepoFolder[];
  /** The branch's name in short. It also names the session's memory. */
  branchSlug: string;
  agentName: string;
  coderChoiceId: string;
  reviewerChoiceId: string;
  fullPermissions: boolean;
  coderCli: string;
  /** The command line that starts the agent in a terminal. */
  coderCommand?: string;
  env: Record<string, string>;
  /** The folder of the agent's commands. */
  binDir?: string;
  hookPath?: string;
  /** Sentences for the user about what was done. */
  notes: string[];
}

/** A worktree as Git lists it. */
export interface GitWorktree {
  worktreePath: string;
  head: string;
  branch: string;
  isBare: boolean;
  isMain: boolean;
}

export interface WorktreeStatus {
  worktreePath: string;
  clean: boolean;
  fileCount: number;
  files: {
    status: "added" | "deleted" | "modified";
    /** Git's status letters. */
    rawCode: string;
    /** From the repository's top folder. */
    path: string;
    fullPath: string;
    isNew: boolean;
    isModified: boolean;
    isDeleted: boolean;
  }[];
  diffSummary: string;
}

/** The notes that all agents of a project share, newest branch first. */
export interface ProjectMemory {
  global: GlobalMemory;
  branches: BranchMemory[];
}

export interface GlobalMemory {
  repoPath: string;
  rules: string[];
  conventions: string[];
  traps: string[];
  graduatedDecisions: string[];
  /** Which of the lines the user has written. */
  typed?: string[];
  retired: RetiredNote[];
  updatedAt: number;
}

export interface BranchMemory {
  branch: string;
  goal: string;
  agentName: string;
  activePlan: { step: number; text: string; done: boolean; agent: string }[];
  peerReviewFindings: {
    id: string;
    severity: string;
    file: string;
    line: number | null;
    issue: string;
    suggestion: string;
    agent: string;
    resolved: boolean;
    resolvedAt?: number;
    timestamp: number;
  }[];
  deadEnds: string[];
  typed?: string[];
  filesTouched: string[];
  facts: {
    id: string;
    content: string;
    category: string;
    confidence: number;
    seen: number;
    createdAt: number;
    updatedAt: number;
  }[];
  retired: RetiredNote[];
  seq: number;
  updatedAt: number;
  archived?: boolean;
  archivedAt?: number;
}

/** A note that turned out to be untrue. */
export interface RetiredNote {
  text: string;
  /** The list it was in. */
  kind: "rules" | "conventions" | "traps" | "graduatedDecisions" | "deadEnds";
  at: number;
}

/** The project list as the main process keeps it: ids made safe, folders as clean absolute paths. */
export interface CompactSpace {
  id: string;
  path: string;
  /** The project it is nested in; empty for a top-level one. */
  parentId: string;
  worktrees: PlaceFolder[];
}

export interface Place {
  /** `<project>`; in a worktree row `<project>/wt:<row>`; in any other folder `<project>/dir:<folder>`. */
  key: string;
  projectId: string;
  /** The top-level project above it, whose cookie store `partition` names. */
  rootId: string;
  partition: string;
  /** The row that holds the folder, or empty. */
  worktreeId: string;
}

export interface PlaceFolder {
  id: string;
  path: string;
}
