/** A project's folder: its state folder, Git, its worktrees, and the Default project. */

import type { Answer } from "../../common/contract/answers.ts";
import type { SessionRequest } from "../../common/contract/projects.ts";
import type { PreparedSession } from "../../common/contract/records/project.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { createGit, type Git, type UserPrograms } from "./git.ts";
import { createOwnFolders, type OwnFolders } from "./own-folders.ts";
import { prepareSession, type SessionParts } from "./prepare-session.ts";
import { registerProjectOperations } from "./project-operations.ts";
import { registerWorktreeOperations } from "./worktrees/worktree-operations.ts";

export {
  defaultProjectPath,
  ensureDefaultProject,
  isDefaultProjectPath,
  workspaceProjectsRoot,
} from "./default-project.ts";
export { belongsTo, type FolderDeletion, type FolderUser } from "./folder-user.ts";
export type { Git } from "./git.ts";
export { isTracked, mayAssumeUnchanged } from "./git-index.ts";
export { commitLogOf, memoryBranchOf, UNTITLED_SLUG } from "./memory-branch.ts";
export type { OwnFolders } from "./own-folders.ts";
export { sessionVariables } from "./prepare-session.ts";
export { isPrivateMediaFolder } from "./private-folders.ts";
export {
  checkProjectFolder,
  FOLDER_UNREADABLE,
  folderAnswers,
  isFolder,
  isInside,
  PROJECT_GONE,
  realFolder,
  rewriteRootPath,
} from "./project-folder.ts";
export { findRepoRoots, type RepoRoot } from "./repositories-inside.ts";
export {
  MANAGED_EXCLUDES,
  STATE_EXCLUDES,
  stateFolder,
  unlinkedPath,
  unlinkedStateFolder,
} from "./state-folder.ts";
export { listWorktrees } from "./worktrees/git-worktrees.ts";
export { getWorktreeStatus, PATHSPEC } from "./worktrees/working-tree.ts";
export { planWorktreeRepair } from "./worktrees/worktree-links.ts";
export { planBranchRelease } from "./worktrees/worktree-records.ts";

export interface ProjectsNeeds extends Pick<SessionParts, "flushProject"> {
  /** Git is found on the user's own PATH. */
  shell: UserPrograms;
}

export interface Projects extends Domain {
  readonly git: Git;
  readonly folders: OwnFolders;
  prepareSession(request: SessionRequest & { takenSlugs?: string[] }): Promise<Answer<PreparedSession>>;
}

export function createProjects(host: Host, { shell, flushProject }: ProjectsNeeds): Projects {
  const { os, home, log } = host;
  const git = createGit(shell, host.run);
  const parts: SessionParts = { git, os, log, flushProject };

  return {
    git,
    folders: createOwnFolders(host.dataDir, host.errors.reportError),
    prepareSession: (request) => prepareSession(request, parts),
    operations(registry) {
      registerProjectOperations(registry, {
        ...parts,
        home,
        choose: (question) => host.desktop.dialog.open(host.mainWindow.window(), question),
      });
      registerWorktreeOperations(registry, { git, os });
    },
  };
}
