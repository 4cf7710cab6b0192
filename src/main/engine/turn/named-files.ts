import { readdirSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { linkedPlace } from "./behind-links.ts";
import type { WorkPlace } from "./work-place.ts";

const MOST_NAMES = 100;
const MOST_FOLDERS = 20;
/** What a program takes for the folder itself. */
const MAIN_FILE = /^(index|main|__main__|__init__)\.|^package\.json$/;

/** A name may follow an option or a variable, without a blank between them, or stand in a line of its own. */
const BETWEEN_NAMES = /[\s"'`;|&<>()=:,@{}$\\+]+/;

export function namesIn(words: readonly string[]): Set<string> {
  const names = words.flatMap((word) => [
    ...[word, ...word.split(BETWEEN_NAMES)],
    ...[/^-\w/, /^-\w+/].map((options) => word.replace(options, "")),
  ]);
  return new Set(names.filter(Boolean));
}

interface NamedFiles {
  /** By its path, what changes with each change of the file, or of where a folder's link leads. */
  states: ReadonlyMap<string, string>;
  /** Nobody could tell which file each name stands for, or a program would find one by half its name. */
  isUnsure: boolean;
}

/** Whether the file's second state only has more at its end, as far as one can tell. */
export function hasGrown(before = "", now = ""): boolean {
  const [[file, size], [sameFile, newSize]] = [before.split(" "), now.split(" ")];
  return file === sameFile && Number(newSize) > Number(size);
}

/** The files that a command may mean by these words, in the folders where it runs and in any that it names. */
export function namedFiles(
  words: readonly string[],
  from: readonly string[],
  { cwd, addedFolders, home }: WorkPlace,
): NamedFiles {
  const names = namesIn(words);
  // Elsewhere lie programs, and drives that may not answer. The app draws nothing while it waits for one.
  const near = [cwd, ...addedFolders, home, tmpdir()];
  const states = new Map<string, string>();
  const folders = new Set(from);
  // A folder may be replaced by a link to another.
  const follow = (path: string) => {
    const place = linkedPlace(cwd, path);
    if (place) states.set(path, place);
  };
  from.forEach(follow);
  let isUnsure = names.size > MOST_NAMES;
  const listed = new Map<string, string[]>();
  const filesIn = (folder: string) => {
    const names = listed.get(folder) ?? readdirSync(folder);
    listed.set(folder, names);
    return names;
  };
  const look = (path: string) => {
    const found = statSync(path, { throwIfNoEntry: false });
    if (found?.isFile()) states.set(path, `${found.ino} ${found.size} ${found.ctimeMs}`);
    return found;
  };
  for (const folder of folders) {
    for (const name of [...names].slice(0, MOST_NAMES)) {
      const path = resolve(folder, name);
      if (!near.some((each) => holdsPath(each, path))) continue;
      // One may lie where the app can't look.
      try {
        const found = look(path);
        if (found?.isDirectory()) {
          follow(path);
          if (folders.size < MOST_FOLDERS) folders.add(path);
          else isUnsure ||= !folders.has(path);
          for (const file of filesIn(path)) if (MAIN_FILE.test(file)) look(join(path, file));
        } else if (!found && statSync(dirname(path), { throwIfNoEntry: false })?.isDirectory()) {
          follow(dirname(path));
          // Some programs add the ending to a script's name.
          const whole = filesIn(dirname(path)).filter((file) => file.startsWith(`${basename(path)}.`));
          for (const file of whole) look(join(dirname(path), file));
          isUnsure ||= whole.length > 0;
        }
      } catch {
        isUnsure = true;
      }
    }
  }
  return { states, isUnsure };
}
