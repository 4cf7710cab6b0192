/** One repository as a turn found it, and what differs from that later. Nothing here writes to the repository. */
import { createHash } from "node:crypto";
import { lstat, readFile, readlink, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { RecordedFile } from "../../../common/contract/records/turn-changes.ts";
import type { RunResult } from "../../base/programs/run-program.ts";
import { type Git, mayAssumeUnchanged, PATHSPEC } from "../../projects/index.ts";

const SNAPSHOT_FILE_BYTES = 1024 * 1024;
const SNAPSHOT_TOTAL_BYTES = 32 * 1024 * 1024;
/** A larger file is known by its size and time, since reading it would hold up every turn. */
export const MAX_READ_BYTES = 8 * 1024 * 1024;
const READ_BATCH = 16;
/** An agent's own git command must never wait for the index because of a look of ours. */
const NO_LOCKS = "--no-optional-locks";
/** The counts come first, so they are known also when the lines are too many to be read. */
const DIFF_FORM = ["--numstat", "--patch", "--unified=3", "--no-color", "--no-ext-diff", "--no-textconv"];
const PLAIN_DIFF = ["--literal-pathspecs", "-c", "diff.suppressBlankEmpty=false"];
/** In git's status, a changed or an unmerged file: so many fields, and then its path. */
const CHANGED = /^(?:1(?: [^ ]+){7}|u(?: [^ ]+){9}) (.+)$/s;
const UNTRACKED = /^\? (.+)$/s;
/** Before there is a `.gitignore`, thousands of these are untracked. To read them would hold up each message. */
const INSTALLED_PACKAGE = /(?:^|\/)(?:node_modules|site-packages)\//;
/** Two marks make git overlook a file's changes, and an agent can set them. These settings cancel one. */
const HEED_NO_MARKS = ["core.sparseCheckout=true", "sparse.expectFilesOutsideOfPatterns=false"].flatMap(
  (setting) => ["-c", setting],
);
/** A file with the other mark, as git lists it. */
const ASSUMED_UNCHANGED = /(?<![^\0])h ([^\0]+)/g;
/** In HEAD's log, the moves that only bring earlier commits: a remote's, another branch's, or what a rebase repeats. */
const BRINGS = /^\w+ (?:pull\b|merge (?:origin|upstream)\/|checkout:|rebase[^(:]*\((?:start|pick)\))/;
const MISSING = "missing";

interface FileState {
  hash: string;
  content?: Buffer;
  mtimeMs?: number;
}

export interface WorktreeSnapshot {
  /** Empty before the first commit. */
  head: string;
  /** Every file that differed from that commit. */
  files: Map<string, FileState>;
}

export type FileDiff = Pick<RecordedFile, "rel" | "status" | "binary" | "added" | "removed" | "diff">;

export const sha1 = (bytes: Buffer) => createHash("sha1").update(bytes).digest("hex");

/**
 * The repository as it is, or as it was at `atMs`, a moment ago: a file that was written since counts as
 * unchanged until then. Rejects outside a repository, and when it is told to stop.
 */
export async function snapshotWorktree(
  git: Git,
  root: string,
  atMs = Number.POSITIVE_INFINITY,
  stop?: AbortSignal,
): Promise<WorktreeSnapshot> {
  const { head, paths } = await statusOf(git, root);
  let budget = SNAPSHOT_TOTAL_BYTES;
  const states = await inBatches(paths, async (path): Promise<[string, FileState][]> => {
    stop?.throwIfAborted();
    const { content, ...state } = await fileState(join(root, path));
    // A file's time has parts of a millisecond, and `atMs` has none.
    if (Math.floor(state.mtimeMs!) > atMs) return [];
    if (!content || content.length > Math.min(budget, SNAPSHOT_FILE_BYTES)) return [[path, state]];
    budget -= content.length;
    return [[path, { ...state, content }]];
  });
  return { head, files: new Map(states.flat()) };
}

/**
 * For a repository that had no snapshot: whatever was written before the moment counts as there already. Only
 * the files that are `wanted` are read.
 */
export async function snapshotSince(
  git: Git,
  root: string,
  sinceMs: number,
  wanted: (rel: string) => boolean = () => true,
): Promise<WorktreeSnapshot> {
  const until = `--until=${new Date(sinceMs).toISOString()}`;
  const { stdout } = await git.runWith(root, ["rev-list", "-1", "--first-parent", until, "HEAD"], {
    onlyLooks: true,
  });
  const { paths } = await statusOf(git, root);
  const states = await inBatches(paths.filter(wanted), async (path) => {
    const { hash, mtimeMs = 0 } = await fileState(join(root, path));
    return mtimeMs < sinceMs ? [[path, { hash }] as const] : [];
  });
  return { head: stdout.trim(), files: new Map(states.flat()) };
}

/** What has changed since the snapshot, which is of `sinceMs`. Only the files that are `wanted` are read. */
export async function getTurnDiff(
  git: Git,
  root: string,
  before: WorktreeSnapshot,
  { sinceMs, wanted }: { sinceMs: number; wanted(rel: string): boolean },
): Promise<FileDiff[]> {
  const { head, paths: changed } = await statusOf(git, root);
  const base = before.head;
  const committed =
    head && head !== base ? withoutPackages(await committedPaths(git, root, { base, head, sinceMs })) : [];
  const paths = [...new Set([...before.files.keys(), ...changed, ...committed])].filter(wanted).sort();
  if (paths.length === 0) return [];

  const scratch = git.newScratch("turn-diff");
  // With the starting commit in an index of its own, git compares as it always does: line ends, filters, any size.
  const env = { GIT_INDEX_FILE: join(scratch, "index") };
  const own = (...args: string[]) =>
    git.runWith(root, [...PLAIN_DIFF, "-c", "core.splitIndex=false", ...args], { env, onlyLooks: true });

  async function diffOf(rel: string, index: number): Promise<FileDiff[]> {
    const prior = before.files.get(rel);
    const { hash } = await fileState(join(root, rel));
    if (prior?.hash === hash) return [];
    const exists = hash !== MISSING;
    const status = exists ? "modified" : "deleted";
    const now = exists ? join(root, rel) : "/dev/null";
    const against = (old: string) =>
      git.run(scratch, ...PLAIN_DIFF, "diff", "--no-index", ...DIFF_FORM, "--", old, now);

    if (prior?.content) {
      await writeFile(join(scratch, `before-${index}`), prior.content);
      return readDiff(rel, status, await against(`before-${index}`));
    }
    if (prior?.hash !== MISSING && inBase.has(rel))
      return readDiff(rel, status, await own("diff-files", ...DIFF_FORM, "--", rel));
    if (exists) return readDiff(rel, "added", await against("/dev/null"));
    // A file that was too large to keep and never committed has no lines to show.
    return prior ? readDiff(rel, "deleted", { ok: true, stdout: "" }) : [];
  }

  let inBase = new Set<string>();
  try {
    if (base) {
      if (!(await own("read-tree", base)).ok) await own("read-tree", "HEAD");
      inBase = new Set((await own("ls-files", "-z")).stdout.split("\0"));
    }
    return (await inBatches([...paths.entries()], ([index, rel]) => diffOf(rel, index))).flat();
  } finally {
    await rm(scratch, { recursive: true, force: true }).catch(() => {});
  }
}

/** A change of only the file's mode doesn't count. A file that git was too slow for does. */
function readDiff(
  rel: string,
  status: FileDiff["status"],
  { ok, stdout: printed }: Pick<RunResult, "ok" | "stdout">,
): FileDiff[] {
  const [, added = 0, removed = 0] = /^(\d+)\t(\d+)\t/.exec(printed) ?? [];
  const body = printed.indexOf("\n@@ ");
  const binary = body < 0 && /^Binary files /m.test(printed);
  const diff = body < 0 ? "" : printed.slice(body + 1).replace(/\n$/, "");
  if (status === "modified" && !diff && !binary && (ok || printed)) return [];
  return [{ rel, status, binary, added: Number(added), removed: Number(removed), diff }];
}

/** `head` is empty before the first commit. A path that ends in a slash is a checkout of its own. */
async function statusOf(git: Git, root: string): Promise<{ head: string; paths: string[] }> {
  const form = ["--porcelain=v2", "-z", "--branch", "--no-ahead-behind", "-uall", "--no-renames"];
  const look = (...args: string[]) =>
    git.output(root, [NO_LOCKS, ...HEED_NO_MARKS, ...args, ...PATHSPEC], { onlyLooks: true });
  const [status, index] = await Promise.all([
    look("status", ...form, "--ignore-submodules=all"),
    // Only read if files may be marked: in a large repository it would take a quarter of the time.
    mayAssumeUnchanged(root).then((may) => (may ? look("ls-files", "-v", "-z") : "")),
  ]);
  const entries = status.split("\0");
  const head = entries.map((entry) => /^# branch\.oid ([0-9a-f]+)$/.exec(entry)?.[1]).find(Boolean) ?? "";
  const pathsOf = (form: RegExp) => entries.flatMap((entry) => form.exec(entry)?.[1] ?? []);
  const paths = [...pathsOf(CHANGED), ...withoutPackages(pathsOf(UNTRACKED))];
  const assumed = [...index.matchAll(ASSUMED_UNCHANGED)].map(([, path]) => path!);
  return { head, paths: [...paths.filter((path) => !path.endsWith("/")), ...assumed] };
}

function withoutPackages(paths: string[]): string[] {
  return paths.filter((path) => !INSTALLED_PACKAGE.test(path));
}

/**
 * What commits have changed since `base`. Nothing if that commit is gone, and all files without one. What a move has only
 * brought isn't the turn's work, and counts only if the turn's own commits have changed the file too.
 */
async function committedPaths(
  git: Git,
  root: string,
  { base, head, sinceMs }: { base: string; head: string; sinceMs: number },
): Promise<string[]> {
  const look = async (...args: string[]) => (await git.runWith(root, args, { onlyLooks: true })).stdout;
  const form = ["-r", "--name-only", "-z"];
  const pathsOf = (text: string) => text.split("\0").filter(Boolean);
  if (!base) return pathsOf(await look("ls-tree", ...form, head));

  const since = `--since=${new Date(sinceMs).toISOString()}`;
  // To show signatures, git would start a program that the repository names.
  const lines = ["-z", "--no-show-signature", "--format=%H %gs"];
  const moves = pathsOf(await look("reflog", ...lines, since, "HEAD")).reverse();
  const commits = [base, ...moves.map((move) => move.split(" ", 1)[0]!)];
  const own = moves.flatMap((move, at) => (BRINGS.test(move) ? [] : [commits.slice(at, at + 2)]));
  const steps = own.length < moves.length ? own : [[base, head]];
  const found = await inBatches(steps, async (step) => pathsOf(await look("diff-tree", ...form, ...step)));
  return found.flat();
}

/** A link's content is the text of its target. */
async function fileState(path: string): Promise<FileState> {
  const facts = await lstat(path).catch(() => null);
  if (!facts) return { hash: MISSING };
  const { size, mtimeMs } = facts;
  const isRead = facts.isSymbolicLink() || (facts.isFile() && size <= MAX_READ_BYTES);
  const read = () => (facts.isFile() ? readFile(path) : readlink(path, "buffer"));
  const content = isRead ? await read().catch(() => null) : null;
  return content ? { hash: sha1(content), content, mtimeMs } : { hash: `unread:${size}:${mtimeMs}`, mtimeMs };
}

export async function inBatches<Item, Value>(
  items: Item[],
  work: (item: Item) => Promise<Value>,
): Promise<Value[]> {
  const values: Value[] = [];
  for (let at = 0; at < items.length; at += READ_BATCH)
    values.push(...(await Promise.all(items.slice(at, at + READ_BATCH).map(work))));
  return values;
}
