/**
 * The files and folders by which others know what to run, as they lie on the disk: git knows neither a clone inside nor
 * what it ignores.
 */
import { constants, existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { basename, join, sep } from "node:path";
import { setImmediate } from "node:timers/promises";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import { maySteer, steeringPart } from "../../common/rules/rights/steering-files.ts";
import { upwardsFrom } from "../base/files/folders-above.ts";
import { attempt } from "../base/thrown.ts";
import { isPrivateMediaFolder } from "./private-folders.ts";

/** Every install makes them anew, and nobody works in them. */
const DEPENDENCIES = new Set(["node_modules", "__pycache__", "Pods", "DerivedData"]);
/** Of these that holds for all but the clones of packages that somebody works on: `pip install -e git+...`. */
const PYTHON_ENVIRONMENT = /^\.?venv$/;
const MOST_FOLDERS = 50_000;
const MOST_TOPS = 20;
/** The app draws nothing while it looks. */
const LONGEST_PAUSE_MS = 10;
/** The kinds of disks that are in the computer itself. Any other may be far away. */
const NEAR = /^(ext\d|btrfs|xfs|zfs|f2fs|bcachefs|overlay|tmpfs|vfat|exfat|ntfs3?|squashfs|erofs)$/;
/** What the owner of a folder needs for it. */
const MAY_LOOK_INSIDE = constants.S_IRUSR | constants.S_IXUSR;
/** Of two changes so close together, some disks note one time for both. */
const SAME_TIME_MS = 2000;

interface Folder {
  /** Of its last change, which no program can set back. */
  changedMs: number;
  lookedMs: number;
  steering: string[];
  inside: string[];
}

export class SteeringOnDisk {
  readonly #home: string;
  /** By the folder that was asked about, the last one at the end. */
  readonly #known = new Map<string, Map<string, Folder>>();

  constructor(home: string) {
    this.#home = home;
  }

  /**
   * Only a folder that has changed is read again. Null where nobody can tell: in a repository without a work tree, where
   * there are too many folders, and where a disk is mounted inside that may never answer.
   */
  async in(top: string): Promise<string[] | null> {
    if (upwardsFrom(top).some(isBareRepository) || holdsFarDisk(top)) return null;
    const before = this.#known.get(top);
    const known = new Map<string, Folder>();
    const found: string[] = [];
    const waiting = [top];
    let pause = performance.now() + LONGEST_PAUSE_MS;
    for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
      if (known.size === MOST_FOLDERS) return null;
      const folder = this.#look(top, path, before?.get(path));
      if (!folder) continue;
      known.set(path, folder);
      found.push(...folder.steering);
      waiting.push(...folder.inside);
      if (performance.now() < pause) continue;
      await setImmediate();
      pause = performance.now() + LONGEST_PAUSE_MS;
    }
    this.#known.delete(top);
    this.#known.set(top, known);
    for (const [oldest] of [...this.#known].slice(0, -MOST_TOPS)) this.#known.delete(oldest);
    return found;
  }

  /** Undefined for a folder that has just gone. */
  #look(top: string, path: string, before?: Folder): Folder | undefined {
    const found = attempt(() => statSync(path));
    if (!found) return undefined;
    const { ctimeMs: changedMs, mode, uid } = found;
    if (before?.changedMs === changedMs && before.lookedMs - changedMs > SAME_TIME_MS) return before;

    const folder: Folder = { changedMs, lookedMs: Date.now(), steering: [], inside: [] };
    // An agent could close one to hide what lies there, and open it again later.
    const isClosed = (mode & MAY_LOOK_INSIDE) !== MAY_LOOK_INSIDE && uid === process.getuid?.();
    if (isClosed && path !== top) return { ...folder, steering: [path] };
    const entries = attempt(() => readdirSync(path, { withFileTypes: true })) ?? [];
    if (entries.some(({ name }) => name === "HEAD") && isBareRepository(path))
      return { ...folder, steering: [path] };
    for (const entry of entries) {
      const { name } = entry;
      const isFolder = entry.isDirectory();
      if (!isFolder && !maySteer(name)) continue;
      const inside = path + sep + name;
      if (maySteer(name) && steeringPart(inside.slice(top.length + 1))) folder.steering.push(inside);
      else if (isFolder && this.#isSearched(path, name)) folder.inside.push(inside);
    }
    return folder;
  }

  #isSearched(folder: string, name: string): boolean {
    if (PYTHON_ENVIRONMENT.test(basename(folder))) return name === "src";
    return !DEPENDENCIES.has(name) && !isPrivateMediaFolder(folder, name, this.#home);
  }
}

/** Only Linux tells it without a look at the disk, which would hold up the whole app. */
function holdsFarDisk(top: string): boolean {
  const mounted = attempt(() => readFileSync("/proc/self/mountinfo", "utf8")) ?? "";
  return mounted.split("\n").some((line) => {
    const [, , , , place = ""] = line.split(" ");
    const path = place.replaceAll(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8)));
    return path !== top && holdsPath(top, path) && !NEAR.test(/ - (\S+)/.exec(line)?.[1] ?? "");
  });
}

/** What git takes for a repository by itself, with settings and hooks of its own. */
export function isBareRepository(folder: string): boolean {
  return ["HEAD", "objects", "refs"].every((name) => existsSync(join(folder, name)));
}
