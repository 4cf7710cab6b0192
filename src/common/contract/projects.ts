import type { Answer, Cancelable, Done, Refusal } from "./answers.ts";
import { given, packed, push, request } from "./operations.ts";
import type {
  AgentCli,
  AgentProfile,
  AgentStatus,
  EnvScope,
  EnvVariable,
  InstallState,
  ModelCatalog,
  ModelCheck,
  OutputMode,
  SignInOutput,
  SignInProvider,
  Skill,
} from "./records/clis.ts";
import type {
  GitWorktree,
  PreparedSession,
  ProjectFolders,
  WorktreeRow,
  WorktreeStatus,
} from "./records/project.ts";
import type { AgentUsageSummary, LoginUsage, SignedInLogin, UsageLogin } from "./records/usage.ts";

/** Projects and their folders; variables; the agent CLIs with their logins, models and skills; usage. */
export const agentProjects = {
  prepareAgent: request<[payload: SessionRequest], Answer<PreparedSession>>(),
  createProjectWorktree: request<
    [payload: { repoPath: string; name: string; useWorktree?: boolean; takenSlugs?: string[] }],
    Answer<Omit<WorktreeRow, "id"> & { notes: string[] }>
  >(),
  /** What a folder of the project is, for a row that the list has lost. It may have moved, when the project's was renamed. */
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
  /** The personal one, or a team workspace's. Makes the folder when it is not there. */
  defaultProject: packed((workspaceId?: string) => ({ workspaceId: workspaceId || "" })).answers<
    Answer<{ id: string; name: string; path: string }>
  >(),
  /** The file that an agent's printed path means. `searched`: it was found elsewhere than the text says. */
  resolvePath: request<
    [payload: { id?: string; cwd?: string; path: string; dirs?: string[] }],
    { ok: true; path: string; isDirectory: boolean; searched?: true } | { ok: false; path?: string }
  >(),
  listWorktrees: request<[repoPath: string], Answer<{ worktrees: GitWorktree[] }>>(),
  createWorktree: request<
    [payload: { repoPath: string; branch: string; commitish?: string }],
    Answer<{ worktree: { worktreePath: string; branch: string; reused: boolean } }>
  >(),
  getWorktreeStatus: request<[worktreePath: string], Answer<{ status: WorktreeStatus }>>(),
  getWorktreeDiff: request<[worktreePath: string], Answer<{ diff: string }>>(),
  pickSpaceFolder: request<[payload: FolderQuestion], Cancelable<PickedFolder>>(),

  envList: request<[payload: EnvScope], Variables>(),
  /** Without `secret` a variable stays what it was, and of a new one the name decides. */
  envSet: request<[payload: EnvScope & { name: string; value: string; secret?: boolean }], Variables>(),
  envSetSecret: request<[payload: EnvScope & { name: string; secret: boolean }], Variables>(),
  envRemove: request<[payload: EnvScope & { name: string }], Variables>(),
  envReveal: request<[payload: EnvScope & { name: string }], Answer<{ value: string }>>(),
  /** Those of the texts that hold a secret variable's value, of whichever project or chat. */
  envTextsWithSecrets: request<[texts: string[]], Answer<{ texts: string[] }>>(),
  /** The main process lets the user choose the file and reads it. `skipped`: the names not taken. */
  envImport: request<
    [payload: EnvScope],
    Cancelable<{ added: number; updated: number; skipped: string[]; vars: EnvVariable[] }>
  >(),

  /** `fresh` reads the login shell's PATH again first. */
  authStatus: packed((payload: { fresh?: boolean } = {}) => payload).answers<
    Answer<{ agents: AgentStatus[] }>
  >(),
  installState: request<[], InstallState>(),
  install: request<[payload: { cli: AgentCli } | { clis: AgentCli[] }], Answer<InstallState>>(),
  /** Without a state when nothing was ever installed. */
  installCancel: request<[payload: { cli: AgentCli }], { ok: true } & Partial<InstallState>>(),
  onInstallState: push<InstallState>(),
  /** Ends the sign-in that runs. Only OpenCode has providers. */
  authLogin: request<[payload: LoginAddress & { provider?: string }], Done>(),
  authProviders: packed((payload: Partial<LoginAddress> = {}) => payload).answers<
    Answer<{ providers: SignInProvider[] }>
  >(),
  /** `raw` sends single keys, without the Enter. */
  authInput: request<[payload: { text: string; raw?: boolean }], Done>(),
  authCancel: request<[], Done>(),
  /** `output` is what the CLI said, a failure included. */
  authLogout: request<[payload: LoginAddress], { ok: boolean; output?: string; error?: string }>(),
  profileAdd: request<[payload: { cli: AgentCli; label: string }], ChangedLogin>(),
  profileRename: request<[payload: { cli: AgentCli; id: string; label: string }], ChangedLogin>(),
  /** Deletes the login's folder too. */
  profileRemove: request<[payload: { cli: AgentCli; id: string }], ChangedLogin>(),
  profileSetActive: request<[payload: { cli: AgentCli; id: string }], ChangedLogin>(),
  onAuthOutput: push<SignInOutput>(),

  /** Asks every CLI, which takes seconds. */
  listModels: request<[], Answer<ModelCatalog>>(),
  /** The last known list, at once. */
  listSavedModels: request<[], Answer<ModelCatalog>>(),
  refreshModels: packed((cli: AgentCli) => ({ cli })).answers<Answer<ModelCatalog>>(),
  onModelsChanged: push<{ models: { model: string; accepted: boolean }[] }>(),
  onModelsChecked: push<{ checks: ModelCheck[] }>(),
  skillsList: request<[payload: { repoPath: string }], Answer<{ skills: Skill[] }>>(),
  modes: given<OutputMode[]>(),
  /** Empty when the page was started without one. */
  defaultMode: given<string>(),
  /** Retired mode ids, with the mode each became. */
  legacyModes: given<Record<string, string>>(),

  /** Without a login: everyone's. */
  usageSummary: request<
    [payload: { repoPaths: string[]; login?: UsageLogin | null }],
    Answer<{ summary: AgentUsageSummary; logins: SignedInLogin[] }>
  >(),
  usageWindows: request<[payload: { force?: boolean }], Answer<{ accounts: LoginUsage[]; at: number }>>(),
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

/** Mostly there is a reason to leave the folder alone, and that is no failure. */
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
  /** All that were chosen. */
  paths: string[];
  name: string;
  /** The way from the project folder, when one was asked for; otherwise there is the branch. */
  relative?: string;
  branch?: string;
}

export type Variables = Answer<{ vars: EnvVariable[] }>;

export type LoginAddress = { cli: AgentCli; profileId: string };

export type ChangedLogin = Answer<{ profile: AgentProfile }>;
