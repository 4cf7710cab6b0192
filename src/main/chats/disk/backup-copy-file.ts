/** The writer thread's part in keeping a second copy of each chat. None of this may fail a save. */
import {
  constants,
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { isLink } from "../../base/files/links.ts";
import { codeOf, whenFree } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";
import { dropJournal, haveSameText, journalOf } from "./chat-journal.ts";

/**
 * The file with the path of the project that a folder of copies belongs to. Without an ending, it can't be
 * taken for a chat.
 */
export const PROJECT_FILE = "project";

/** The file with the identity of that project's folder. */
const FOLDER_FILE = "folder";

/**
 * The time of a copy with words that its project lacks. No file of a project has this time, so the two never
 * count as alike.
 */
const AWAY_TIME = { atime: new Date(0), mtime: new Date(0) };

/**
 * Copies a chat that was just written to a temporary file, before it takes the place of the old one. In the
 * other order, a crash could leave words that the user has deleted in the copy alone. If no copy can be made,
 * the old one is deleted, if possible.
 */
export function keepCopy(file: string, copy: string, repoPath: string): void {
  try {
    replaceCopy(copy, repoPath, (temporary) => {
      copyFileSync(file, temporary, constants.COPYFILE_FICLONE);
      matchTime(temporary, lstatSync(file));
    });
  } catch (error) {
    // With ENOENT the project has just gone, and the old copy is all that is left of the chat.
    if (codeOf(error) !== "ENOENT") rmSync(copy, { force: true });
    throw error;
  }
}

/**
 * Writes a chat's text as its copy. With `file`, these are the facts of the project's own file, and the copy
 * counts as alike. Without it, the project has refused the text, and the next read of its file takes the
 * words in.
 */
export function keepText(text: string | Uint8Array, copy: string, repoPath: string, file?: Stats): void {
  replaceCopy(copy, repoPath, (temporary) => {
    writeFileSync(temporary, text, { flag: "wx", mode: 0o600, flush: !file });
    matchTime(temporary, file ?? AWAY_TIME);
  });
  // The journal belonged to the former copy.
  dropJournal(copy);
}

function replaceCopy(copy: string, repoPath: string, write: (temporary: string) => void): void {
  const temporary = halfCopyOf(copy);
  makeCopiesFolder(dirname(copy), repoPath);
  try {
    rmSync(temporary, { force: true });
    write(temporary);
    whenFree(() => renameSync(temporary, copy));
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Gives a copy the times of its file, in whole milliseconds. */
export function matchTime(copy: string, { atime, mtime }: Pick<Stats, "atime" | "mtime">): void {
  utimesSync(copy, atime, mtime);
}

export function makeCopiesFolder(folder: string, repoPath: string): void {
  if (existsSync(folder)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(join(folder, PROJECT_FILE), repoPath, { mode: 0o600 });
  noteFolder(folder, identityOf(repoPath));
}

/**
 * Stays the same when a project's folder is moved or renamed, and differs for a folder that was copied from
 * it. Empty while the folder is away, and where the disk doesn't tell when it was made: the inode number
 * alone may also be that of a folder on another disk, or of a later one.
 */
export function identityOf(repoPath: string): string {
  const facts = attempt(() => statSync(repoPath));
  return facts && facts.birthtimeMs > 0 ? `${facts.ino}:${facts.birthtimeMs}` : "";
}

/** The identity of the project's folder, as it was noted in this folder of copies. */
export function notedFolder(folder: string): string {
  return attempt(() => readFileSync(join(folder, FOLDER_FILE), "utf8")) ?? "";
}

export function noteFolder(folder: string, identity: string): void {
  if (notedFolder(folder) !== identity) writeFileSync(join(folder, FOLDER_FILE), identity, { mode: 0o600 });
}

/**
 * Moves a copy to another folder, with its journal and its changes. Those go first, because they count for
 * nothing without the copy.
 */
export function moveCopy(copy: string, to: string): void {
  for (const partOf of [journalOf, changesBeside, (path: string) => path])
    if (existsSync(partOf(copy))) renameSync(partOf(copy), partOf(to));
}

/**
 * The same, but the copy also stays where it is. The journal is really copied, since it is the only file that
 * is written in place. The others can be links.
 */
export function shareCopy(copy: string, to: string): void {
  const journal = factsOf(journalOf(copy));
  if (journal) {
    copyFileSync(journalOf(copy), journalOf(to), constants.COPYFILE_FICLONE);
    matchTime(journalOf(to), journal);
  }
  matchChanges(copy, to);
  linkOrCopy(copy, to);
}

/** The temporary file of a copy. A killed app may have left it behind. */
export function halfCopyOf(copy: string): string {
  return `${copy}.tmp`;
}

/** Whether a copy has its file's size, and time in whole milliseconds. True also if there is no file. */
export function isAlike(own: Stats | undefined, copy: Stats | undefined): boolean {
  if (!own?.isFile()) return true;
  return own.size === copy?.size && Math.abs(own.mtimeMs - copy.mtimeMs) < 1;
}

/** Whether a chat's copy may hold something else than the file and what lies beside it. */
export function mayDiffer(file: string, copy: string): boolean {
  const [own, second] = [file, copy].map(factsOf);
  if (!own || !second) return false;
  const [journal, secondJournal] = [file, copy].map((path) => factsOf(journalOf(path)));
  if (!isAlike(own, second) || !isAlike(journal ?? secondJournal, journal && secondJournal)) return true;
  // Another computer may have written as many bytes in the same millisecond.
  return !attempt(() => haveSameText(file, copy));
}

export function factsOf(path: string): Stats | undefined {
  return attempt(() => lstatSync(path, { throwIfNoEntry: false }));
}

/** The folder beside a chat's file with what each of its turns changed. */
export function changesBeside(file: string): string {
  return file.replace(/\.json$/, ".changes");
}

/** Gives the chat's folder of changes and its copy's what only the other has. Their files never change. */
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
