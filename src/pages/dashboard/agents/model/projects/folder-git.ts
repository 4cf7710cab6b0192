/** Whether a folder holds a repository, and starting one where it holds none. */
import { answerOf } from "../../../../shared/main-answers.ts";
import { flashNote } from "../notes.ts";
import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";
import { forgetFolderBranch } from "./folder-branch.ts";

export const folderGit = ownState(() => ({
  /** As it was at the last look, so that a menu need not wait for the next. */
  hasRepositories: new Map<string, boolean>(),
}));

/** Looks at the folder, and remembers what it finds. */
export async function inspectFolderGit(repoPath: string) {
  const answer = await answerOf(window.zpAgent.inspectWorktreeFolder({ repoPath }));
  if (answer.ok) folderGit.hasRepositories.set(repoPath, answer.hasRepositories);
  else folderGit.hasRepositories.delete(repoPath);
  return answer;
}

/** Starts a repository in the folder. Mostly the main process has a reason not to, and nothing is said. */
export async function initFolderGit({ path, name }: { path: string; name: string }): Promise<void> {
  const answer = await window.zpAgent.initProjectGit({ folder: path }).catch(() => null);
  if (!answer?.initialized) return;
  folderGit.hasRepositories.clear();
  forgetFolderBranch(path);
  redraw.lists();
  flashNote(`Git is set up in ${name}.`);
}
