/**
 * A project's worktree. A folder that is no repository but holds several gets one worktree of each, side by side as
 * they lie in the folder, and the rest of its top level as links.
 */
import { existsSync } from "node:fs";
import { copyFile, link, mkdir, readdir, rmdir, symlink } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import type { Answer } from "../../../common/contract/answers.ts";
import type { RepoFolder, WorktreeRow } from "../../../common/contract/records/project.ts";
import type { Os } from "../../../platform/desktop.ts";
import { reasonOf } from "../../base/page-registry.ts";
import type { Git } from "../git.ts";
import { checkProjectFolder, isFolder } from "../project-folder.ts";
import { LEGACY_DIRS, MANAGED_EXCLUDES, NEW_DIR, STATE_EXCLUDES } from "../state-folder.ts";
import { branchNameFrom, freeSlug } from "./branch-names.ts";
import {
  branchName,
  branchRefs,
  createWorktree,
  hasCommit,
  listWorktrees,
  WORKTREE_DIR_NAME,
  worktreeFolder,
} from "./git-worktrees.ts";
import { worktreesIn } from "./worktree-records.ts";

const EXCLUDES = [`${WORKTREE_DIR_NAME}/`, ...STATE_EXCLUDES, ...MANAGED_EXCLUDES];
const NEVER_LINKED = [WORKTREE_DIR_NAME, NEW_DIR, ...LEGACY_DIRS];

export interface WorktreeParts {
  git: Git;
  os: Os;
}

export interface MadeWorktree extends Pick<WorktreeRow, "path" | "branchSlug" | "repos"> {
  notes: string[];
}

/** The sentences in which a row's worktree and a single agent's differ. */
export interface WorktreeWords {
  /** What to do about a folder without a repository. */
  instead: string;
  /** Stands before the branch that was made in the place of the one asked for. */
  renamed: string;
  /** Where uncommitted changes stay. */
  origin: string;
}

interface Wanted {
  wanted: string;
  typedName?: string;
  /** Then no branch that is there already is meant. */
  isMadeUp?: boolean;
  takenSlugs: string[];
  words: WorktreeWords;
}

const ROW_WORDS: WorktreeWords = {
  instead: "Run agents in the project folder itself instead.",
  renamed: "this worktree is",
  origin: "the project",
};

export async function createProjectWorktree(
  parts: WorktreeParts,
  request: Pick<Wanted, "isMadeUp" | "takenSlugs"> & { repoPath: string; name: string; useWorktree: boolean },
): Promise<Answer<Omit<WorktreeRow, "id"> & { notes: string[] }>> {
  const { repoPath, isMadeUp, takenSlugs } = request;
  const name = request.name.trim();
  if (!repoPath.trim() || !existsSync(repoPath)) return { ok: false, error: "That project folder is gone." };
  if (!isFolder(repoPath)) return { ok: false, error: "That is a file, not a folder." };
  if (!request.useWorktree) {
    const notes = [
      "This folder has no worktree of its own, so agents in it edit the files in the folder itself.",
    ];
    return { ok: true, name, branchSlug: "", path: repoPath, repos: [], isWorktree: false, notes };
  }

  const wanted = branchNameFrom(name);
  if (!wanted) return { ok: false, error: "That name has no letters or digits in it. Try another." };
  const how = { wanted, typedName: name, isMadeUp, takenSlugs, words: ROW_WORDS };
  const made = await makeWorktree(parts, repoPath, how);
  if (!made.ok) return made;
  // If the name was taken, the row is named as its branch, or two rows would have the same name.
  return { ...made, name: made.branchSlug === wanted ? name : made.branchSlug, isWorktree: true };
}

/** Makes one at a time, since two at once would both find the same name free. */
export function makeWorktree(
  parts: WorktreeParts,
  folder: string,
  how: Wanted,
): Promise<Answer<MadeWorktree>> {
  return parts.git.oneAtATime(folder, async () => {
    const { git } = parts;
    const { wanted, takenSlugs, words } = how;
    const repos = await repositoriesOf(git, folder);
    if (repos.length === 0) {
      const problem = `${basename(folder)} is not a git repository and holds none, so there is nothing to branch from.`;
      return { ok: false, error: `${problem} ${words.instead}` };
    }

    const taken = [...takenSlugs, ...(await namesInUse(git, folder, repos))];
    if (how.isMadeUp)
      for (const { path } of repos) taken.push(...(await branchRefs(git, path)).map(branchName));
    const slug = freeSlug(wanted, taken);
    const typedName = slug === wanted ? how.typedName : "";
    const made =
      repos[0]?.path === folder
        ? await createSingleWorktree(git, folder, { slug, typedName, words })
        : await createMultiRepoWorktrees(parts, folder, repos, { slug, typedName });
    if (made.ok && slug !== wanted) made.notes.unshift(`"${wanted}" was taken, so ${words.renamed} ${slug}.`);
    return made;
  });
}

export async function inspectWorktreeFolder(
  git: Git,
  folder: string,
): Promise<Answer<{ hasRepositories: boolean; canCreateWorktree: boolean }>> {
  if (!isFolder(folder)) return { ok: false, error: "Choose an existing folder for this worktree." };
  const repos = await repositoriesOf(git, folder);
  for (const { path } of repos)
    if (await hasCommit(git, path)) return { ok: true, hasRepositories: true, canCreateWorktree: true };
  const error = await git.whyRefused(repos[0]?.path ?? folder);
  if (error) return { ok: false, error };
  return { ok: true, hasRepositories: repos.length > 0, canCreateWorktree: false };
}

/** Only a folder inside the project, wherever links lead: the chat that names it may have come with a clone. */
export async function inspectProjectRow(
  projectPath: string,
  folder: string,
): Promise<Answer<Omit<WorktreeRow, "id" | "name">>> {
  const checked = await checkProjectFolder(projectPath, folder, { allowProject: true });
  if (!checked.ok) return checked;
  const way = checked.relative.split(sep);
  const top = way.lastIndexOf(WORKTREE_DIR_NAME);
  if (top < 0) return { ok: true, path: folder, branchSlug: "", repos: [], isWorktree: false };
  const repos = (await worktreesIn(folder)).map(({ name, path }) => ({ name, path }));
  if (repos.length === 0) return { ok: false, error: "That worktree is gone." };
  return { ok: true, path: folder, branchSlug: way.slice(top + 1).join("/"), repos, isWorktree: true };
}

/** The folder itself when it is in git, else the repositories directly inside it. Deeper ones are dependencies. */
export async function repositoriesOf(git: Git, folder: string): Promise<RepoFolder[]> {
  if (await git.isInRepository(folder)) return [{ name: basename(folder), path: folder }];
  const repos: RepoFolder[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (!entry.isDirectory() || entry.name.startsWith(".") || !existsSync(join(path, ".git"))) continue;
    if (await git.isInRepository(path)) repos.push({ name: entry.name, path });
  }
  return repos;
}

/** The branch of the repository's own checkout counts too: git lets no second one have it. */
async function namesInUse(git: Git, folder: string, repos: RepoFolder[]): Promise<string[]> {
  const listed = await Promise.all(repos.map(({ path }) => listWorktrees(git, path).catch(() => [])));
  return [
    ...(await readdir(join(folder, WORKTREE_DIR_NAME)).catch(() => [])),
    ...listed
      .flat()
      .flatMap(({ branch, worktreePath, isMain }) => [branch, isMain ? "" : basename(worktreePath)]),
  ];
}

async function createSingleWorktree(
  git: Git,
  folder: string,
  { slug, typedName, words }: { slug: string; typedName?: string; words: WorktreeWords },
): Promise<Answer<MadeWorktree>> {
  try {
    const made = await createWorktree(git, folder, slug, { typedName });
    const { worktreePath: path, branch } = made;
    await git.ensureGitExcludes(folder, EXCLUDES);
    const fromHead = `The worktree branches from HEAD, so anything uncommitted in ${words.origin} is not in it.`;
    const notes = [...(made.isNewBranch ? [fromHead] : []), ...made.notes];
    return { ok: true, path, branchSlug: branch, repos: [{ name: basename(folder), path }], notes };
  } catch (error) {
    return { ok: false, error: `Could not create the worktree: ${reasonOf(error)}` };
  }
}

/** Each worktree is made in its place and not linked in: an agent that is kept to its folder could not edit it. */
async function createMultiRepoWorktrees(
  { git, os }: WorktreeParts,
  folder: string,
  sources: RepoFolder[],
  { slug: branchSlug, typedName }: { slug: string; typedName?: string },
): Promise<Answer<MadeWorktree>> {
  const root = await worktreeFolder(folder, branchSlug);
  await mkdir(root, { recursive: true });
  const repos: RepoFolder[] = [];
  const failed: string[] = [];
  const more: string[] = [];
  for (const { name, path } of sources) {
    try {
      const made = await createWorktree(git, path, branchSlug, {
        worktreePath: join(root, name),
        typedName,
      });
      await git.ensureGitExcludes(path, EXCLUDES);
      repos.push({ name, path: made.worktreePath });
      more.push(...made.notes.map((note) => `${name}: ${note}`));
    } catch (error) {
      failed.push(`${name}: ${reasonOf(error)}`);
    }
  }

  if (repos.length === 0) {
    // An empty folder would keep its name taken.
    await rmdir(root).catch(() => {});
    const more = failed.length > 1 ? ` (and ${failed.length - 1} more)` : "";
    return { ok: false, error: `No worktree could be created. ${failed[0]?.split("\n")[0]}${more}` };
  }

  const skipped = [...NEVER_LINKED, ...sources.map(({ name }) => name)];
  const others = (await readdir(folder)).filter((name) => !skipped.includes(name));
  const links = await Promise.allSettled(
    others.map((name) => linkInto(join(folder, name), join(root, name), os)),
  );
  const kind = repos.length === 1 ? "repository" : "repositories";
  const notes = [
    `Branch ${branchSlug} created in ${repos.length} ${kind}: ${repos.map(({ name }) => name).join(", ")}.`,
  ];
  if (links.some(({ status }) => status === "fulfilled"))
    notes.push(
      "Files at the top of the project folder are linked in, not copied, so edits to them are not isolated.",
    );
  if (failed.length > 0) notes.push(`Skipped: ${failed.join("; ")}`);
  return { ok: true, path: root, branchSlug, repos, notes: [...notes, ...more] };
}

/** The link is relative, so that it holds when the project moves. Windows allows links only in Developer Mode. */
async function linkInto(source: string, target: string, os: Os): Promise<void> {
  const way = relative(dirname(target), source);
  if (os !== "win32") return symlink(way, target);
  if (isFolder(source)) return symlink(source, target, "junction");
  await symlink(way, target, "file")
    .catch(() => link(source, target))
    .catch(() => copyFile(source, target));
}
