/** The writer thread's part in keeping a second copy of each chat. None of this may fail a save. */
import {
  constants,
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  type Stats,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { isLink } from "../../base/files/links.ts";
import { whenFree } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";
import { journalOf } from "./chat-journal.ts";

/** Names the project of a folder of copies. No chat's file has a name without an ending. */
export const PROJECT_FILE = "project";

/** A copy has its file's time in whole milliseconds. Earlier versions left it with that of its making, a moment later. */
const COPYING_MS = 100;

/**
 * Copies the file. It is called before the file takes the place of an older one, so that words which the user has deleted
 * are never left in the copy alone. When no copy can be made, the old one goes too, if it can.
 */
export function keepCopy(file: string, copy: string, repoPath: string): void {
  const temporary = halfCopyOf(copy);
  try {
    makeCopiesFolder(dirname(copy), repoPath);
    rmSync(temporary, { force: true });
    copyFileSync(file, temporary, constants.COPYFILE_FICLONE);
    const { atime, mtime } = lstatSync(file);
    utimesSync(temporary, atime, mtime);
    whenFree(() => renameSync(temporary, copy));
  } catch (error) {
    rmSync(temporary, { force: true });
    // A project that has just gone leaves the copy as the only one.
    if (existsSync(file)) rmSync(copy, { force: true });
    throw error;
  }
}

/** For a chat that its project doesn't take. The next read of the project's own file brings it home. */
export function keepText(text: string, copy: string, repoPath: string): void {
  const temporary = halfCopyOf(copy);
  makeCopiesFolder(dirname(copy), repoPath);
  try {
    rmSync(temporary, { force: true });
    writeFileSync(temporary, text, { flag: "wx", mode: 0o600, flush: true });
    whenFree(() => renameSync(temporary, copy));
    rmSync(journalOf(copy), { force: true });
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

export function makeCopiesFolder(folder: string, repoPath: string): void {
  if (existsSync(folder)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(join(folder, PROJECT_FILE), repoPath, { mode: 0o600 });
}

/** What a killed app was just copying. */
export function halfCopyOf(copy: string): string {
  return `${copy}.tmp`;
}

/** For a file that grows where it is. */
export function keepAlike(file: string, copy: string, repoPath: string): void {
  if (!isAlike(factsOf(file), factsOf(copy))) keepCopy(file, copy, repoPath);
}

/** Also when there is nothing to copy. Earlier versions made a second name of the file, which is damaged with it. */
export function isAlike(own: Stats | undefined, copy: Stats | undefined): boolean {
  if (!own?.isFile()) return true;
  if (!copy || (own.ino === copy.ino && own.dev === copy.dev)) return false;
  const later = copy.mtimeMs - own.mtimeMs;
  const isEarlierVersions = !Number.isInteger(copy.mtimeMs);
  return own.size === copy.size && later > -1 && later < (isEarlierVersions ? COPYING_MS : 1);
}

/** Whether a chat's copy may hold something else than the file and what lies beside it. */
export function mayDiffer(file: string, copy: string): boolean {
  const [own, second] = [file, copy].map(factsOf);
  if (!own || !second) return false;
  const [journal, secondJournal] = [file, copy].map((path) => factsOf(journalOf(path)));
  return !isAlike(own, second) || !isAlike(journal ?? secondJournal, journal && secondJournal);
}

export function factsOf(path: string): Stats | undefined {
  return attempt(() => lstatSync(path, { throwIfNoEntry: false }));
}

/** What files from elsewhere took out of the chat lies beside its copy. */
export function takenBeside(copy: string): string {
  return copy.replace(/\.json$/, ".taken");
}

/** The folder beside a chat's file with what each of its turns changed. */
export function changesBeside(file: string): string {
  return file.replace(/\.json$/, ".changes");
}

/** Gives each of two such folders what only the other has. A file there is written once and stays as it is. */
export function matchChanges(file: string, copy: string): void {
  const read = (folder: string): ChangesFolder => ({ folder, names: filesIn(folder) });
  const [own, second] = [read(changesBeside(file)), read(changesBeside(copy))];
  linkMissing(own, second);
  linkMissing(second, own);
}

interface ChangesFolder {
  folder: string;
  names: string[];
}

function linkMissing(from: ChangesFolder, to: ChangesFolder): void {
  const had = new Set(to.names);
  const names = from.names.filter((name) => !had.has(name));
  if (names.length > 0) mkdirSync(to.folder, { recursive: true, mode: 0o700 });
  for (const name of names) linkOrCopy(join(from.folder, name), join(to.folder, name));
}

/** None when the folder is a link, which may have come with a clone. */
function filesIn(folder: string): string[] {
  if (isLink(folder) || !existsSync(folder)) return [];
  const entries = readdirSync(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map(({ name }) => name);
}

function linkOrCopy(file: string, copy: string): void {
  try {
    linkSync(file, copy);
  } catch {
    copyFileSync(file, copy, constants.COPYFILE_FICLONE);
  }
}
