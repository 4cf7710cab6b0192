/** What has changed in a working tree. The state folder is never the user's work, so it is always left out. */
import { copyFile, rm, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import type { WorktreeStatus } from "../../../common/contract/records/project.ts";
import { withoutLineEnd } from "../../base/files/lines.ts";
import type { Git } from "../git.ts";
import { isFolder } from "../project-folder.ts";
import { LEGACY_DIRS, NEW_DIR } from "../state-folder.ts";

export const PATHSPEC = [
  "--",
  ".",
  ...[NEW_DIR, ...LEGACY_DIRS].flatMap((name) => [`:(exclude)${name}`, `:(exclude)${name}/**`]),
];
/** An agent's own git command must never wait for the index because of a look of ours. */
const NO_LOCKS = "--no-optional-locks";
/** A repository inside this one may name filters and watchers of its own, which a look into it would run. */
const NOT_INSIDE = "--ignore-submodules=all";
/** A row shows no figures rather than wait for a huge repository. */
const STAT_TIMEOUT_MS = 2000;

export async function getWorktreeStatus(git: Git, worktreePath: string): Promise<WorktreeStatus> {
  if (!isFolder(worktreePath)) throw new Error(`Worktree path does not exist: ${worktreePath}`);
  const ask = (...args: string[]) => git.output(worktreePath, [NO_LOCKS, ...args], { onlyLooks: true });
  const [status, top, summary] = await Promise.all([
    ask("status", "--porcelain=v1", "-z", "-uall", NOT_INSIDE, ...PATHSPEC),
    ask("rev-parse", "--show-toplevel").then(withoutLineEnd),
    ask("diff", "--stat", NOT_INSIDE, "HEAD", ...PATHSPEC)
      .catch(() => ask("diff", "--stat", NOT_INSIDE, ...PATHSPEC))
      .catch(() => ""),
  ]);

  const files: WorktreeStatus["files"] = [];
  const entries = status.split("\0").filter(Boolean);
  for (let at = 0; at < entries.length; at++) {
    const file = changedFile(entries[at]!, top);
    files.push(file);
    // A rename or a copy is followed by the old path.
    if (/[RC]/.test(file.rawCode)) at++;
  }
  return {
    worktreePath,
    clean: files.length === 0,
    fileCount: files.length,
    files,
    diffSummary: summary.trim(),
  };
}

/** New files show in full. They are marked for that in a copy of the index, so the user's own stays as it is. */
export async function getWorktreeDiff(git: Git, worktreePath: string): Promise<string> {
  if (!isFolder(worktreePath)) return "";
  const index = withoutLineEnd(await git.output(worktreePath, ["rev-parse", "--git-path", "index"]));
  const scratch = git.newScratch("diff");
  const env = { GIT_INDEX_FILE: join(scratch, "index") };
  const newFiles = join(scratch, "new-files");
  const ask = (...args: string[]) => git.output(worktreePath, args, { env, onlyLooks: true });
  try {
    // A repository without a commit may have no index yet.
    await copyFile(resolve(worktreePath, index), env.GIT_INDEX_FILE).catch(() => {});
    // Named one by one, since git would look into every inner repository for what is new there.
    const listed = await ask("ls-files", "--others", "--exclude-standard", "-z", ...PATHSPEC).catch(() => "");
    const names = listed.split("\0").filter((name) => name && !name.endsWith("/"));
    await writeFile(newFiles, names.join("\0"));
    const add = ["add", "--intent-to-add", `--pathspec-from-file=${newFiles}`, "--pathspec-file-nul"];
    if (names.length > 0) await ask("--literal-pathspecs", ...add).catch(() => {});
    const diff = ["diff", "--no-ext-diff", "--no-textconv", NOT_INSIDE];
    return (await ask(...diff, "HEAD", ...PATHSPEC).catch(() => ask(...diff, ...PATHSPEC))).trim();
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
}

/** The uncommitted lines of tracked files. Null where git has no answer, or none in time. */
export async function folderDiffStat(git: Git, folder: string) {
  if (!isFolder(folder)) return null;
  // Unlike `git diff`, this command never writes the index.
  const args = ["diff-index", "--numstat", "--find-renames", NOT_INSIDE, "HEAD", "--", "."];
  const printed = await git
    .output(folder, args, { timeoutMs: STAT_TIMEOUT_MS, onlyLooks: true })
    .catch(() => null);
  if (printed === null) return null;
  const stat = { added: 0, removed: 0 };
  for (const [, added, removed] of printed.matchAll(/^(\d+)\t(\d+)\t/gm)) {
    stat.added += Number(added);
    stat.removed += Number(removed);
  }
  return stat;
}

function changedFile(entry: string, top: string): WorktreeStatus["files"][number] {
  const rawCode = entry.slice(0, 2).trim();
  const path = entry.slice(3);
  const isNew = /[?A]/.test(rawCode);
  const isDeleted = !isNew && rawCode.includes("D");
  const isModified = !isNew && !isDeleted;
  const status = (isNew && "added") || (isDeleted && "deleted") || "modified";
  return { status, rawCode, path, fullPath: join(top, path), isNew, isModified, isDeleted };
}
