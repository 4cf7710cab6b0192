/** The worktrees of one repository. Failures are thrown in git's own words. */
import { existsSync, realpathSync } from "node:fs";
import { join, resolve } from "node:path";
import type { GitWorktree } from "../../../common/contract/records/project.ts";
import { sanitizeSlug } from "../../../common/rules/projects/branch-slug.ts";
import { withoutLineEnd } from "../../base/files/lines.ts";
import { isLink } from "../../base/files/links.ts";
import { messageOf } from "../../base/page-registry.ts";
import type { Git } from "../git.ts";
import { isFolder } from "../project-folder.ts";

export const WORKTREE_DIR_NAME = ".worktrees";

const NO_COMMITS =
  'This repository has no commits yet. Make the first commit, then create a worktree. Or uncheck "Create a new git work tree" to work in the current folder.';

/** The repository's own checkout comes first. `isMain` marks the folder that was asked about. */
export async function listWorktrees(git: Git, repoPath: string): Promise<GitWorktree[]> {
  const list = ["worktree", "list", "--porcelain"];
  // Only a git from 2.36 on knows -z, without which a line break in a path ends it.
  const fields = await git
    .output(repoPath, [...list, "-z"])
    .then(
      (text) => text.split("\0"),
      async () => (await git.output(repoPath, list)).split(/\r?\n/),
    )
    .catch((error) => {
      throw new Error(`Failed to list worktrees: ${messageOf(error)}`);
    });

  const rows: GitWorktree[] = [];
  for (const field of fields) {
    const [, name, value = ""] = /^(\S+)(?: (.*))?$/s.exec(field) ?? [];
    const row = rows.at(-1);
    if (name === "worktree") {
      const isMain = isSameFolder(value, repoPath);
      rows.push({ worktreePath: value, head: "", branch: "(detached)", isBare: false, isMain });
    } else if (row && name === "HEAD") row.head = value;
    else if (row && name === "branch") row.branch = value.replace(/^refs\/heads\//, "");
    else if (row && name === "bare") row.isBare = true;
  }
  return rows;
}

/**
 * A branch of that name that exists already is checked out, and `baseRef` is then not used. One that is called exactly
 * as the user has typed it comes first, also if only a remote has it.
 */
export async function createWorktree(
  git: Git,
  repoPath: string,
  branchSlug: string,
  { baseRef = "HEAD", worktreePath = "", typedName = "" } = {},
): Promise<{ worktreePath: string; branch: string; isNewBranch: boolean; reused: boolean; notes: string[] }> {
  const slug = sanitizeSlug(branchSlug);
  if (!slug) throw new Error("Branch slug must be a non-empty string");
  if (baseRef.startsWith("-")) throw new Error(`"${baseRef}" is not a commit or a branch.`);
  if (baseRef === "HEAD" && (await isUnborn(git, repoPath))) throw new Error(NO_COMMITS);
  // This also keeps ".." from leading the folder out of the project.
  await git.output(repoPath, ["check-ref-format", "--branch", slug]);

  const destination = worktreePath || (await worktreeFolder(repoPath, slug));
  const standing = (await listWorktrees(git, repoPath)).find((row) =>
    isSameFolder(row.worktreePath, destination),
  );
  if (standing) {
    const { branch } = standing;
    return { worktreePath: destination, branch, isNewBranch: false, reused: true, notes: [] };
  }

  const refs = await branchRefs(git, repoPath);
  const typed = refs.filter((ref) => branchName(ref) === typedName);
  // Of several remotes that have the typed branch, nobody can tell which one is meant.
  const meant = [`refs/heads/${typedName}`, typed.length === 1 ? typed[0]! : "", `refs/heads/${slug}`];
  const existing = meant.find((ref) => refs.includes(ref)) ?? "";
  const isLocal = existing.startsWith("refs/heads/");
  const branch = branchName(existing) || slug;
  const words = isLocal
    ? ["--", destination, branch]
    : ["-b", branch, "--", destination, existing || baseRef];
  // A large checkout takes minutes, and one that is cut off leaves half a worktree.
  const added = await git.runWith(repoPath, ["worktree", "add", "--quiet", ...words], { timeoutMs: 0 });
  const said = added.stderr.trim();
  if (!added.ok && !(await isComplete(git, repoPath, destination)))
    throw new Error(said || "Git gave no reason.");

  const notes: string[] = [];
  if (existing) {
    const shown = existing.replace(/^refs\/\w+\//, "");
    const pushes = isLocal ? "" : ", and pushes go to it";
    notes.push(`The branch ${shown} was there already, so the worktree shows it as it stands${pushes}.`);
  }
  if (!added.ok)
    notes.push(`The repository's post-checkout hook failed${said ? `: ${said.split("\n").at(-1)}` : "."}`);
  if (existsSync(join(destination, ".gitmodules")))
    notes.push('Submodules are empty in it until "git submodule update --init" is run there.');
  return { worktreePath: destination, branch, isNewBranch: !existing, reused: false, notes };
}

/** The branches here and on the remotes. */
export async function branchRefs(git: Git, repoPath: string): Promise<string[]> {
  const list = ["for-each-ref", "--format=%(refname)", "refs/heads", "refs/remotes"];
  return (await git.run(repoPath, ...list)).stdout.split("\n").filter(Boolean);
}

/** What the branch is called where it is. */
export function branchName(ref: string): string {
  return ref.replace(/^refs\/(heads|remotes\/[^/]+)\//, "");
}

/**
 * Git answers with the exit code of the repository's post-checkout hook, which it runs once the worktree is made. After
 * a failure of its own it takes the worktree away, or leaves it locked when it was killed.
 */
async function isComplete(git: Git, repoPath: string, worktreePath: string): Promise<boolean> {
  const rows = await listWorktrees(git, repoPath);
  if (!rows.some((row) => isSameFolder(row.worktreePath, worktreePath))) return false;
  const lock = await git.run(worktreePath, "rev-parse", "--git-path", "locked");
  return lock.ok && !existsSync(resolve(worktreePath, withoutLineEnd(lock.stdout)));
}

/** Where a branch's worktree belongs. A clone can bring a link on the way there, which would put it anywhere. */
export async function worktreeFolder(projectFolder: string, branch: string): Promise<string> {
  let folder = projectFolder;
  for (const name of [WORKTREE_DIR_NAME, ...branch.split("/")]) {
    folder = join(folder, name);
    if (isLink(folder)) throw new Error(`${folder} is a link, so no worktree is made there.`);
  }
  return folder;
}

export async function hasCommit(git: Git, folder: string): Promise<boolean> {
  return (await git.run(folder, "rev-parse", "--verify", "HEAD^{commit}")).ok;
}

async function isUnborn(git: Git, folder: string): Promise<boolean> {
  return !(await hasCommit(git, folder)) && (await git.run(folder, "symbolic-ref", "--quiet", "HEAD")).ok;
}

/** Git prints real paths. A folder that is gone is the same as none. */
function isSameFolder(one: string, other: string): boolean {
  return (
    isFolder(one) &&
    isFolder(other) &&
    realpathSync.native(resolve(one)) === realpathSync.native(resolve(other))
  );
}
