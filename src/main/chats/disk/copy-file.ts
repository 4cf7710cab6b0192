/** The writer thread's part in keeping a second copy of each chat. */
import {
  constants,
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { readJsonFile } from "../../base/whole-file.ts";

/** Names the project of a folder of copies. No chat's file has a name without an ending. */
export const PROJECT_FILE = "project";

/**
 * Gives the file its second name. It is called before the file takes the place of an older one, so that words which the
 * user has deleted are never left in the copy alone. A copy that can't be made fails no save, but an old one must go.
 */
export function keepCopy(file: string, copy: string, repoPath: string): void {
  const temporary = `${copy}.tmp`;
  try {
    if (!existsSync(dirname(copy))) {
      mkdirSync(dirname(copy), { recursive: true, mode: 0o700 });
      writeFileSync(join(dirname(copy), PROJECT_FILE), repoPath, { mode: 0o600 });
    }
    rmSync(temporary, { force: true });
    try {
      linkSync(file, temporary);
    } catch {
      copyFileSync(file, temporary, constants.COPYFILE_FICLONE);
    }
    renameSync(temporary, copy);
  } catch {
    for (const stale of [temporary, copy]) rmSync(stale, { force: true });
  }
}

/** For a chat that was written by an older version, by another copy of the app, or just before a crash. */
export function renewCopy(file: string, copy: string, repoPath: string): void {
  // What somebody has damaged must not take the place of the last good one.
  if (!isAlike(file, copy) && (!existsSync(copy) || readJsonFile(file).state === "read"))
    keepCopy(file, copy, repoPath);
}

/** For a file that grows where it is: its second name grows with it, and a real copy is made again. */
export function keepAlike(file: string, copy: string, repoPath: string): void {
  if (!isAlike(file, copy)) keepCopy(file, copy, repoPath);
}

/** Also when there is nothing to copy. */
function isAlike(file: string, copy: string): boolean {
  const [own, second] = [file, copy].map((path) => lstatSync(path, { throwIfNoEntry: false }));
  if (!own?.isFile()) return true;
  if (!second) return false;
  const isSame = own.ino === second.ino && own.dev === second.dev;
  return isSame || (own.size === second.size && own.mtimeMs <= second.mtimeMs);
}
