/** Finds a file that an answer names loosely: by its bare name, or from a folder that it doesn't say. */
import { readdir, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, normalize, sep } from "node:path";
import type { Clock } from "../../base/clock.ts";
import { isInside, isPrivateMediaFolder } from "../../projects/index.ts";

const SEARCH_SKIP = new Set("node_modules dist build release venv __pycache__ target vendor Pods".split(" "));
const OWN_FOLDERS = [".tamsel", ".quenbar"];
const SEARCH_CACHE_MS = 10_000;
const SEARCH_MAX_FILES = 40_000;
const NAMED_FOLDERS_MAX = 8;

/** The paths under a folder, by the name of their file. */
type Files = Map<string, string[]>;

export class FileSearch {
  readonly #home: string;
  readonly #clock: Pick<Clock, "now">;
  readonly #walks = new Map<string, { at: number; files: Promise<Files> }>();

  constructor(home: string, clock: Pick<Clock, "now">) {
    this.#home = home;
    this.#clock = clock;
  }

  /**
   * Looks for a file in folders that the answer names. They may lie anywhere, so they aren't walked through,
   * and the name can't lead out of them.
   */
  async inNamedFolders(folders: readonly unknown[], name: string): Promise<string | undefined> {
    if (!isRelative(name)) return undefined;
    for (const written of folders.slice(0, NAMED_FOLDERS_MAX)) {
      if (typeof written !== "string" || isRelative(written)) continue;
      const folder = written.startsWith("~/") ? join(this.#home, written.slice(2)) : written;
      const path = join(folder, name);
      if (isInside(path, folder) && (await stat(path).catch(() => null))?.isFile()) return path;
    }
    return undefined;
  }

  /**
   * The file whose path ends as written, or else one of that name, since an agent may have its folder a
   * little wrong. Of several, the one that lies least deep is taken. If two lie equally deep, there is no
   * answer.
   */
  async under(base: string, written: string): Promise<string | undefined> {
    if (!base || !isRelative(written)) return undefined;
    const wanted = normalize(written);
    const named = (await this.#filesUnder(base)).get(basename(wanted)) ?? [];
    const asWritten = named.filter((path) => path.endsWith(sep + wanted));
    const depth = (path: string) => path.split(sep).length;
    const [best, next] = (asWritten.length > 0 ? asWritten : named).toSorted(
      (one, other) => depth(one) - depth(other),
    );
    return best && next && depth(best) === depth(next) ? undefined : best;
  }

  /** All files under a folder. The names in one answer are looked up together, and share one walk. */
  #filesUnder(base: string): Promise<Files> {
    const now = this.#clock.now();
    for (const [folder, { at }] of this.#walks) if (now - at >= SEARCH_CACHE_MS) this.#walks.delete(folder);
    const walk = this.#walks.get(base) ?? { at: now, files: this.#walk(base) };
    this.#walks.set(base, walk);
    return walk.files;
  }

  async #walk(base: string): Promise<Files> {
    const files: Files = new Map();
    const folders = [base];
    let count = 0;
    for (let folder = folders.pop(); folder; folder = folders.pop()) {
      const own: string[] = [];
      for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
        const { name } = entry;
        const path = join(folder, name);
        if (entry.isDirectory() && OWN_FOLDERS.includes(name)) own.push(path);
        else if (name.startsWith(".")) continue;
        else if (entry.isDirectory() && !this.#isSkipped(path)) folders.push(path);
        else if (entry.isFile()) {
          const named = files.get(name) ?? [];
          named.push(path);
          files.set(name, named);
          if (++count === SEARCH_MAX_FILES) return files;
        }
      }
      // These are read next, so that the app's own files are found before a large project reaches the limit.
      folders.push(...own);
    }
    return files;
  }

  #isSkipped(folder: string): boolean {
    const name = basename(folder);
    return SEARCH_SKIP.has(name) || isPrivateMediaFolder(dirname(folder), name, this.#home);
  }
}

function isRelative(path: string): boolean {
  return !isAbsolute(path) && !path.startsWith("~/");
}
