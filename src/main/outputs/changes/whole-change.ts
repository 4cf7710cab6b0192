/**
 * All that changed in a turn's repositories, by whatever tool or command, but for what other chats wrote there. A
 * reviewer judges the whole of it.
 */
import { lstatSync } from "node:fs";
import { dirname, join } from "node:path";
import type { ToolMessage } from "../../../common/contract/records/chat-message.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { RepoRoot } from "../../projects/index.ts";
import { type Surroundings, type TurnSnapshot, treesWith } from "./collect.ts";
import { ownEdits } from "./own-edits.ts";
import { outsideRepos, repoRootOf, skipsGit } from "./repositories.ts";
import { type FileDiff, getTurnDiff, snapshotSince } from "./snapshot.ts";

/** A turn may unpack thousands of files. Git is started for each one that is compared, and may print all of it. */
const MAX_FILES = 500;
const MAX_BYTES = 32 * 1024 * 1024;

export interface ChangedRepository extends RepoRoot {
  /** Whether the repository lies beside the chat's folder. */
  outside: boolean;
  files: FileDiff[];
  /** Changed files that were not read. */
  more: number;
}

export interface ChangedPlace {
  folder: string;
  before: TurnSnapshot | null;
  /** When the turn began. The files' times then stand in for a snapshot that is missing. */
  since: number;
  toolRows: ToolMessage[];
  /** The files that other chats have written meanwhile, by real path. */
  elsewhere?: ReadonlySet<string>;
}

/** A repository that git can't read is left out. */
export async function wholeChange(
  { git, home }: Surroundings,
  { folder: given, before, since, toolRows, elsewhere }: ChangedPlace,
): Promise<ChangedRepository[]> {
  const folder = realPathIfMade(given);
  const { paths: written } = ownEdits(toolRows, given, home);

  const sinceMs = before?.at ?? since;

  async function read(tree: RepoRoot, outside: boolean): Promise<ChangedRepository[]> {
    const { path } = tree;
    let [count, bytes, more] = [0, 0, 0];
    /** Each folder's repository. A look at the disk blocks, and there may be tens of thousands of files. */
    const roots = new Map<string, string>();
    function isRead(rel: string): boolean {
      const file = join(path, rel);
      const folder = dirname(file);
      const root = roots.get(folder) ?? repoRootOf(folder, home);
      roots.set(folder, root);
      if (root !== path) return false;
      if (written.has(file)) return true;
      if (elsewhere?.has(file)) return false;
      if (++count <= MAX_FILES) bytes += lstatSync(file, { throwIfNoEntry: false })?.size ?? 0;
      const fits = count <= MAX_FILES && bytes <= MAX_BYTES;
      if (!fits) more++;
      return fits;
    }
    try {
      const start = before?.repos.get(path) ?? (await snapshotSince(git, path, sinceMs));
      const files = await getTurnDiff(git, path, start, { sinceMs, wanted: isRead });
      // The others may be hundreds, such as what a build has made before there is a `.gitignore`.
      const isOther = ({ rel }: FileDiff) => Number(!written.has(join(path, rel)));
      files.sort((one, other) => isOther(one) - isOther(other));
      return [{ ...tree, outside, files, more }];
    } catch {
      return [];
    }
  }

  const inside = skipsGit(given, home) ? [] : await treesWith(written, folder, home);
  const beside = outsideRepos(toolRows, folder, home);
  const lists = await Promise.all([
    ...inside.map((tree) => read(tree, false)),
    ...beside.map((tree) => read(tree, true)),
  ]);
  return lists.flat().filter(({ files }) => files.length > 0);
}
