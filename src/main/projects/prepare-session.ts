/** What a new agent session needs before its agent starts: its folder, its branch and its variables. */
import { resolve } from "node:path";
import type { Answer } from "../../common/contract/answers.ts";
import type { SessionRequest } from "../../common/contract/projects.ts";
import type { PreparedSession } from "../../common/contract/records/project.ts";
import { splitChoiceId } from "../../common/rules/clis/agent-clis.ts";
import { listOf, textOf } from "../../common/rules/loose-json.ts";
import type { Log } from "../base/reporting.ts";
import { isFolder, PROJECT_GONE } from "./project-folder.ts";
import {
  MANAGED_EXCLUDES,
  migrateStateFolder,
  NEW_DIR,
  STATE_EXCLUDES,
  stateFolderName,
} from "./state-folder.ts";
import { branchNameFrom } from "./worktrees/branch-names.ts";
import {
  type MadeWorktree,
  makeWorktree,
  type WorktreeParts,
  type WorktreeWords,
} from "./worktrees/project-worktrees.ts";

const SESSION_WORDS: WorktreeWords = {
  instead: 'Untick "Create a new git work tree" to run the agent in the folder itself.',
  renamed: "this agent works on",
  origin: "the main folder",
};

export interface SessionParts extends WorktreeParts {
  log: Log;
  /** Writes all unsaved changes into the project's state folder, and returns whether all of them arrived. */
  flushProject(repoPath: string): Promise<boolean>;
}

/** `takenSlugs` are branch names in use that git may not know of yet. */
export async function prepareSession(
  request: SessionRequest & { takenSlugs?: string[] },
  parts: SessionParts,
): Promise<Answer<PreparedSession>> {
  const { log, flushProject } = parts;
  const repoPath = textOf(request.repoPath);
  if (!isFolder(repoPath)) return { ok: false, error: PROJECT_GONE };
  // A save that is still queued would make the old folder anew, where nobody looks any more.
  if (stateFolderName(repoPath) !== NEW_DIR && (await flushProject(repoPath)))
    migrateStateFolder(repoPath, (line) => log(`[tamsel] ${line}`));

  const agentName = textOf(request.agentName).trim();
  if (!agentName) return { ok: false, error: "Give the agent a name." };
  const wanted = branchNameFrom(agentName);
  if (!wanted) return { ok: false, error: "That agent name has no letters or digits in it. Try another." };

  const inWorktree = request.useWorktree !== false;
  const takenSlugs = listOf(request.takenSlugs).map(textOf);
  const place = inWorktree
    ? await makeWorktree(parts, repoPath, { wanted, takenSlugs, words: SESSION_WORDS })
    : await placeInFolder(parts, repoPath, textOf(request.cwd));
  if (!place.ok) return place;

  const { path: cwd, repos, notes } = place;
  const branchSlug = place.branchSlug || wanted;
  const coderChoiceId = textOf(request.coderChoiceId).trim();
  const fullPermissions = request.fullPermissions !== false;
  if (fullPermissions)
    notes.push("This agent acts without asking. It can change files and run commands on its own.");

  return {
    ok: true,
    cwd,
    repoPath,
    worktreePath: inWorktree ? cwd : "",
    // The names stand before the paths of changed files, and one repository needs none.
    worktrees: repos.map(({ name, path }) => ({ name: path === cwd ? "" : name, path })),
    branchSlug,
    agentName,
    coderChoiceId,
    reviewerChoiceId: textOf(request.reviewerChoiceId).trim(),
    fullPermissions,
    coderCli: splitChoiceId(coderChoiceId)?.cli ?? "",
    env: sessionVariables({ repoPath, branchSlug, agentName }),
    notes,
  };
}

async function placeInFolder(
  { git }: SessionParts,
  repoPath: string,
  cwd: string,
): Promise<Answer<MadeWorktree>> {
  const path = isFolder(cwd) ? cwd : repoPath;
  const [branchSlug] = await Promise.all([
    git.currentBranch(path),
    git.ensureGitExcludes(path, [...STATE_EXCLUDES, ...MANAGED_EXCLUDES]),
  ]);
  const notes =
    resolve(path) === resolve(repoPath)
      ? ["This agent edits the project folder directly. Its work is not isolated from yours."]
      : [];
  return { ok: true, path, branchSlug, repos: [], notes };
}

export function sessionVariables({
  repoPath,
  branchSlug,
  agentName,
}: Pick<PreparedSession, "repoPath" | "branchSlug" | "agentName">): Record<string, string> {
  return {
    TAMSEL_MEMORY_REPO: repoPath,
    ...(branchSlug && { TAMSEL_MEMORY_BRANCH: branchSlug }),
    ...(agentName && { TAMSEL_AGENT_NAME: agentName }),
  };
}
