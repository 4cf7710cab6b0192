/** What a new agent session needs before its agent starts: its folder, its branch and its variables. */
import { resolve } from "node:path";
import type { Log } from "../base/reporting.ts";
import type { Answer } from "../contract/answers.ts";
import type { PreparedSession } from "../contract/records/project.ts";
import type { SessionRequest } from "../contract/zp-agent-projects.ts";
import { splitChoiceId } from "../rules/agents/agent-clis.ts";
import { textOf } from "../rules/loose-json.ts";
import type { Git } from "./git.ts";
import { migrateProjectDir, NEW_DIR, projectDirName, STATE_EXCLUDES } from "./project-dir.ts";
import { isFolder, PROJECT_GONE } from "./project-folder.ts";

const MANAGED_EXCLUDES = [".claude/settings.local.json"];

export interface SessionParts {
  git: Git;
  log: Log;
  /** Writes what is still on its way into the project's state folder, and returns whether all of it arrived. */
  flushProject(repoPath: string): Promise<boolean>;
}

export async function prepareSession(
  request: SessionRequest,
  { git, log, flushProject }: SessionParts,
): Promise<Answer<PreparedSession>> {
  const repoPath = textOf(request.repoPath);
  if (!isFolder(repoPath)) return { ok: false, error: PROJECT_GONE };
  // A save that is still queued would make the old folder anew, where nobody looks any more.
  if (projectDirName(repoPath) !== NEW_DIR && (await flushProject(repoPath)))
    migrateProjectDir(repoPath, (line) => log(`[tamsel] ${line}`));

  const agentName = textOf(request.agentName).trim();
  if (!agentName) return { ok: false, error: "Give the agent a name." };
  const wanted = branchNameFrom(agentName);
  if (!wanted) return { ok: false, error: "That agent name has no letters or digits in it. Try another." };
  if (request.useWorktree !== false) return { ok: false, error: "Worktrees are not available yet." };

  const cwd = request.cwd && isFolder(request.cwd) ? request.cwd : repoPath;
  const [branch] = await Promise.all([
    git.currentBranch(cwd),
    git.ensureGitExcludes(cwd, [...STATE_EXCLUDES, ...MANAGED_EXCLUDES]),
  ]);
  const branchSlug = branch || wanted;
  const coderChoiceId = textOf(request.coderChoiceId).trim();
  const fullPermissions = request.fullPermissions !== false;

  const notes = [];
  if (resolve(cwd) === resolve(repoPath))
    notes.push("This agent edits the project folder directly. Its work is not isolated from yours.");
  if (fullPermissions)
    notes.push("This agent acts without asking. It can change files and run commands on its own.");

  return {
    ok: true,
    cwd,
    repoPath,
    worktreePath: "",
    worktrees: [],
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

/** A name that git accepts for a branch; empty when the typed one has no letter or digit. */
export function branchNameFrom(name: string): string {
  const branch = name
    .toLowerCase()
    .replaceAll(/[^a-z0-9._/]+/g, "-")
    .replaceAll(/^-|-$/g, "")
    .split("/")
    .map((part) => part.replaceAll(/^\.+|\.+$/g, "").replace(/\.lock$/, ""))
    .filter(Boolean)
    .join("/");
  return /[a-z0-9]/.test(branch) ? branch : "";
}
