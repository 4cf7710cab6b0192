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

/** Names the project of a folder of copies. No chat's file has a name without an ending. */
export const PROJECT_FILE = "project";

/** Holds the identity of that project's folder. */
const FOLDER_FILE = "folder";

/** The time of a copy with words that its project lacks. No file there has it, so none passes for the same. */
const AWAY_TIME = { atime: new Date(0), mtime: new Date(0) };

/**
 * Copies a file that this app has just written, and that is about to take the place of an older one. Before that, so that
 * words which the user has deleted are never left in the copy alone. When no copy can be made, the old one goes too, if it
 * can.
 */
export function keepCopy(file: string, copy: string, repoPath: string): void {
  try {
    replaceCopy(copy, repoPath, (temporary) => {
      copyFileSync(file, temporary, constants.COPYFILE_FICLONE);
      matchTime(temporary, lstatSync(file));
    });
  } catch (error) {
    // A project that has just gone leaves the copy as the only one.
    if (codeOf(error) !== "ENOENT") rmSync(copy, { force: true });
    throw error;
  }
}

/**
 * For a chat that its project doesn't take: the next read of the project's own file brings it home. Or for one that the
 * project has, in a file with these facts.
 */
export function keepText(text: string | Uint8Array, copy: string, repoPath: string, file?: Stats): void {
  replaceCopy(copy, repoPath, (temporary) => {
    writeFileSync(temporary, text, { flag: "wx", mode: 0o600, flush: !file });
    matchTime(temporary, file ?? AWAY_TIME);
  });
  // It belongs to the former copy, and counts for nothing beside this one.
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

/** In whole milliseconds. */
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
 * Stays the same when the folder is moved or renamed, and no copy of it has the same. Empty while the folder is away, and
 * where the disk doesn't tell when it was made: its number alone is also that of another disk's folder, or of a later one.
 */
export function identityOf(repoPath: string): string {
  const facts = attempt(() => statSync(repoPath));
  return facts && facts.birthtimeMs > 0 ? `${facts.ino}:${facts.birthtimeMs}` : "";
}

/** Of the project folder that these copies belong to. */
export function notedFolder(folder: string): string {
  return attempt(() => readFileSync(join(folder, FOLDER_FILE), "utf8")) ?? "";
}

export function noteFolder(folder: string, identity: string): void {
  if (notedFolder(folder) !== identity) writeFileSync(join(folder, FOLDER_FILE), identity, { mode: 0o600 });
}

/** Takes a copy to another folder, with all that lies beside it. That goes first, as it counts for nothing alone. */
export function moveCopy(copy: string, to: string): void {
  for (const partOf of [journalOf, changesBeside, (path: string) => path])
    if (existsSync(partOf(copy))) renameSync(partOf(copy), partOf(to));
}

/** The same, and the copy stays where it is too. Only a journal is ever written in place. */
export function shareCopy(copy: string, to: string): void {
  const journal = factsOf(journalOf(copy));
  if (journal) {
    copyFileSync(journalOf(copy), journalOf(to), constants.COPYFILE_FICLONE);
    matchTime(journalOf(to), journal);
  }
  matchChanges(copy, to);
  linkOrCopy(copy, to);
}

/** What a killed app was just copying. */
export function halfCopyOf(copy: string): string {
  return `${copy}.tmp`;
}

/** Also when there is nothing to copy. A copy has its file's time in whole milliseconds. */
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
