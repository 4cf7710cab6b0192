/** Documents that a command or a script made while the chat worked, which none of its rows names. */
import { readdir, stat } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import type { Clock } from "../../base/clock.ts";
import { type Git, isPrivateMediaFolder } from "../../projects/index.ts";
import { repoRootOf } from "../changes/repositories.ts";
import { inWindows, type TurnWindow } from "./chat-sources.ts";
import { kindOf } from "./kinds.ts";
import type { OtherChat } from "./other-chats.ts";

const WALK_BUDGET_MS = 1500;
const WALK_MAX_ENTRIES = 60_000;
/** More new files than this in one folder is a checkout, an unzip or a build. */
const BULK_PER_DIR = 40;
const GIT_TIMEOUT_MS = 10_000;
const PATHS_PER_RUN = 200;
export const STATE_DIRS = [".tamsel", ".quenbar"];
const SKIP_DIRS = new Set(
  `node_modules .git venv .venv env __pycache__ .pytest_cache .mypy_cache dist build out .next .nuxt .cache
  .parcel-cache .turbo coverage target Pods DerivedData .gradle .idea .vscode .Trash vendor site-packages .tox
  .svn .hg`.split(/\s+/),
);
/** A log that some users have their agents write after every task. */
const TASK_LOG = /[/\\]tasks[/\\][^/\\]*_\d{4}-\d\d-\d\d_\d\d-\d\d-\d\d\.md$/;

/** Breadth first, so a walk that runs out of budget has seen the proof folder and the nearest ones. */
export async function changedDocuments(
  { clock, home }: { clock: Clock; home: string },
  [proof, cwd]: [proof: string, cwd: string],
  windows: TurnWindow[],
): Promise<{ files: string[]; complete: boolean }> {
  const files: string[] = [];
  const queue = cwd && windows.length > 0 ? [proof, cwd] : [];
  const deadline = clock.now() + WALK_BUDGET_MS;
  let read = 0;
  for (const folder of queue) {
    if (clock.now() > deadline || read > WALK_MAX_ENTRIES) return { files, complete: false };
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    read += entries.length;
    for (const { name } of entries.filter((entry) => entry.isDirectory())) {
      const isHidden = folder === cwd ? STATE_DIRS.includes(name) : name.startsWith(".");
      if (!isHidden && !SKIP_DIRS.has(name) && !isPrivateMediaFolder(folder, name, home))
        queue.push(join(folder, name));
    }
    const paths = entries
      .filter((entry) => entry.isFile() && kindOf(entry.name))
      .map(({ name }) => join(folder, name));
    const facts = await Promise.all(paths.map((path) => stat(path).catch(() => null)));
    files.push(...paths.filter((_, index) => inWindows(facts[index]?.birthtimeMs ?? 0, windows)));
  }
  return { files, complete: true };
}

/** Drops what came in bulk, what another chat made, and what a checkout wrote. */
export async function ownDocuments(
  { git, home }: { git: Git; home: string },
  found: string[],
  otherChats: () => Promise<OtherChat[]>,
): Promise<string[]> {
  const few = [...Map.groupBy(found, (path) => dirname(path)).values()].filter(
    (files) => files.length <= BULK_PER_DIR,
  );
  const fresh = few.flat().filter((path) => !TASK_LOG.test(path));
  if (fresh.length === 0) return [];
  const others = await otherChats();
  const isOthers = (path: string) =>
    others.some(({ claims, named }) => claims(path) || (!proofOf(path) && named.has(basename(path))));
  const own = fresh.filter((path) => !isOthers(path));
  const checkedOut = await checkedOutFiles(git, own, home);
  return own.filter((path) => !checkedOut.has(path));
}

/** The folder in which a chat keeps proof of its work, for a file in it. */
export function proofOf(path: string): { folder: string; chatId: string } | undefined {
  const parts = path.split(sep);
  const at = parts.findLastIndex((part, index) => STATE_DIRS.includes(part) && parts[index + 1] === "proof");
  if (at < 0 || at + 3 >= parts.length) return undefined;
  return { folder: parts.slice(0, at + 3).join(sep), chatId: parts[at + 2]! };
}

/** Tracked and unchanged: a new worktree or another branch wrote these, whatever their times say. */
async function checkedOutFiles(git: Git, paths: string[], home: string): Promise<Set<string>> {
  const found = new Set<string>();
  for (const [root, files] of Map.groupBy(paths, (path) => repoRootOf(dirname(path), home))) {
    for (let at = 0; root && at < files.length; at += PATHS_PER_RUN) {
      const chunk = files.slice(at, at + PATHS_PER_RUN).map((path) => relative(root, path));
      const ask = async (...args: string[]) => {
        const line = ["--no-optional-locks", "--literal-pathspecs", ...args, "-z", "--", ...chunk];
        return (await git.output(root, line, { timeoutMs: GIT_TIMEOUT_MS, onlyLooks: true })).split("\0");
      };
      const [tracked = [], status = []] = await Promise.all([
        ask("ls-files"),
        ask("status", "--porcelain=v1", "--no-renames"),
      ]).catch(() => []);
      const changed = new Set(status.map((entry) => entry.slice(3)));
      for (const rel of tracked) if (!changed.has(rel)) found.add(join(root, rel));
    }
  }
  return found;
}
