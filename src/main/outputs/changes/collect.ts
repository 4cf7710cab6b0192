/** What one turn changed: git compares the folder before and after, and where it can't, the agent's word counts. */
import { readFile, stat } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import type { ToolMessage } from "../../../common/contract/records/chat-message.ts";
import type {
  RecordedFile,
  TurnChangesRecord,
  TurnChangesSummary,
} from "../../../common/contract/records/turn-changes.ts";
import { type Clock, within } from "../../base/clock.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { findRepoRoots, type Git, isFolder, isInside, type RepoRoot } from "../../projects/index.ts";
import { keepOwnDiff, type OwnEdits, ownEdits } from "./own-edits.ts";
import { outsideRepos, repoRootOf, skipsGit } from "./repositories.ts";
import {
  getTurnDiff,
  MAX_READ_BYTES,
  sha1,
  snapshotSince,
  snapshotWorktree,
  type WorktreeSnapshot,
} from "./snapshot.ts";

export const SNAPSHOT_LIMIT_MS = 4000;
const MAX_SUMMARY_FILES = 100;
const MAX_FILE_DIFF_CHARS = 1024 * 1024;
const MAX_TURN_DIFF_CHARS = 4 * 1024 * 1024;

export interface Surroundings {
  git: Git;
  clock: Clock;
  home: string;
}

export interface TurnSnapshot {
  /** The repositories by their top folder. Null for one that could not be read. */
  repos: Map<string, WorktreeSnapshot | null>;
  at: number;
}

export interface EndedTurn {
  folder: string;
  before: TurnSnapshot | null;
  toolRows: ToolMessage[];
  /** The files that other chats have written meanwhile, by real path. */
  elsewhere(): Promise<ReadonlySet<string>>;
  mask(text: string): string;
}

/**
 * The folder as it is, or as it was at `at`, a moment ago. Null for a folder in which git is never run. A
 * repository that is slow costs only its own snapshot.
 */
export async function snapshotWithin(
  { git, clock, home }: Surroundings,
  given: string,
  { at, outside, limitMs = SNAPSHOT_LIMIT_MS }: { at?: number; outside: RepoRoot[]; limitMs?: number },
): Promise<TurnSnapshot | null> {
  if (skipsGit(given, home) || !isFolder(given)) return null;
  const folder = realPathIfMade(given);
  const snapshot: TurnSnapshot = { repos: new Map(), at: at ?? clock.now() };
  const reading = new AbortController();
  async function take(root: string): Promise<void> {
    if (!root || snapshot.repos.has(root)) return;
    snapshot.repos.set(root, null);
    snapshot.repos.set(root, await snapshotWorktree(git, root, at, reading.signal).catch(() => null));
  }
  const takeAll = (trees: RepoRoot[]) => Promise.all(trees.map(({ path }) => take(path)));
  // The folder's own repository is known at once, so git reads it while the search for nested ones runs.
  const own = Promise.all([take(repoRootOf(folder, home)), treesOf(folder, home).then(takeAll)]);
  await Promise.all([within(clock, limitMs, own, null), within(clock, limitMs, takeAll(outside), null)]);
  // Nobody would use the rest, and in a folder with many new files it keeps a core busy for a minute.
  reading.abort();
  // A copy, because what arrives from now on may hold the agent's work already.
  return { ...snapshot, repos: new Map(snapshot.repos) };
}

/**
 * Null when the turn changed nothing of its own. `outside` are the repositories beside the folder that it worked in.
 */
export async function collect(surroundings: Surroundings, turn: EndedTurn) {
  const own = ownEdits(turn.toolRows, turn.folder, surroundings.home);
  if (own.paths.size === 0) return null;
  const compared = await fromGit(surroundings, turn, own);
  const found = compared?.files ?? [...own.reported.values()];
  const files = withinLimits(
    found.filter((file) => file.binary || file.added + file.removed > 0 || file.status !== "modified"),
  );
  if (files.length === 0) return null;
  const source = compared ? "git" : "edits";
  const record: TurnChangesRecord = { v: 1, source, folder: turn.folder, files };
  const isRefused = !compared && (await surroundings.git.whyRefused(turn.folder)) !== "";
  const summary = { ...summaryOf(record), ...(isRefused && { refused: true as const }) };
  return { record, summary, outside: compared?.outside ?? [] };
}

/** Undefined for a file that is gone, or too large to be read for its lines. */
export async function readSmallFile(path: string): Promise<Buffer | undefined> {
  const facts = await stat(path).catch(() => null);
  return facts?.isFile() && facts.size <= MAX_READ_BYTES ? readFile(path).catch(() => undefined) : undefined;
}

/** The repositories in the folder, after the one around it, whose files are named from its own top. */
async function treesOf(folder: string, home: string): Promise<RepoRoot[]> {
  const around = repoRootOf(folder, home);
  const inside = await findRepoRoots(folder, home);
  return around && around !== folder ? [{ name: "", path: around }, ...inside] : inside;
}

/**
 * The folder's repositories, and then further ones that hold a written path. The search skips hidden folders,
 * but agents make worktrees there, and from a worktree they may write to the project around it.
 */
export async function treesWith(written: Set<string>, folder: string, home: string): Promise<RepoRoot[]> {
  const trees = await treesOf(folder, home);
  const roots = new Set([...written].map((path) => repoRootOf(dirname(path), home)));
  for (const { path } of trees) roots.delete(path);
  const unsearched = [...roots].filter((path) => path && (isInside(path, folder) || isInside(folder, path)));
  return [...trees, ...unsearched.map((path) => ({ name: relative(folder, path), path }))];
}

async function fromGit({ git, home }: Surroundings, turn: EndedTurn, own: OwnEdits) {
  const { before, toolRows, mask } = turn;
  if (!before?.repos.size) return null;
  const folder = realPathIfMade(turn.folder);
  const elsewhere = await turn.elsewhere();

  /** Null when git can't read it. */
  const filesOf = async ({ name, path: root }: RepoRoot): Promise<RecordedFile[] | null> => {
    // A file belongs to the nearest repository, even when one further out tracks it too.
    const wanted = (rel: string) =>
      own.paths.has(join(root, rel)) && repoRootOf(dirname(join(root, rel)), home) === root;
    try {
      // A repository without a snapshot was made by the turn, lies outside or was slow. The files' times must do for it.
      const start = before.repos.get(root) ?? (await snapshotSince(git, root, before.at, wanted));
      const files: RecordedFile[] = [];
      for (const diff of await getTurnDiff(git, root, start, { sinceMs: before.at, wanted })) {
        const full = join(root, diff.rel);
        const facts = fileFacts(diff.binary ? undefined : await readSmallFile(full));
        const file = { ...diff, ...facts, path: join(name, diff.rel), root, diff: mask(diff.diff) };
        files.push(keepOwnDiff(file, own.reported.get(full), elsewhere.has(full)));
      }
      return files;
    } catch {
      return null;
    }
  };

  const inside = await Promise.all((await treesWith(own.paths, folder, home)).map(filesOf));
  if (!inside.some(Boolean)) return null;
  const outside = outsideRepos(toolRows, folder, home);
  const lists = [...inside, ...(await Promise.all(outside.map(filesOf)))];
  return { files: lists.flatMap((files) => files ?? []), outside };
}

function fileFacts(bytes: Buffer | undefined): Pick<RecordedFile, "hash" | "lines"> {
  if (!bytes) return { hash: "", lines: 0 };
  const pieces = bytes.toString().split("\n");
  return { hash: sha1(bytes), lines: pieces.length - (pieces.at(-1) === "" ? 1 : 0) };
}

/** A file whose diff doesn't fit keeps its counts. */
function withinLimits(files: RecordedFile[]): RecordedFile[] {
  let room = MAX_TURN_DIFF_CHARS;
  return files.map((file) => {
    if (file.diff.length > Math.min(room, MAX_FILE_DIFF_CHARS)) return { ...file, diff: "", cut: true };
    room -= file.diff.length;
    return file;
  });
}

function summaryOf({ source, files }: TurnChangesRecord): TurnChangesSummary {
  return {
    source,
    ownership: "answer",
    added: files.reduce((sum, file) => sum + file.added, 0),
    removed: files.reduce((sum, file) => sum + file.removed, 0),
    files: files.slice(0, MAX_SUMMARY_FILES).map(({ path, status, added, removed, binary }) => ({
      path,
      status,
      added,
      removed,
      ...(binary && { binary }),
    })),
    count: files.length,
  };
}
