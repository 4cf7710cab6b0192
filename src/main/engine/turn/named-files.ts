import { readdirSync, statSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";

const MOST_NAMES = 100;
const MOST_FOLDERS = 20;
/** What a program takes for the folder itself. */
const MAIN_FILE = /^(index|main|__main__|__init__)\.|^package\.json$/;

interface NamedFiles {
  /** By its path, what changes with each change of the file. */
  states: ReadonlyMap<string, string>;
  /** Nobody could tell which file each name stands for, or a program would find one by half its name. */
  isUnsure: boolean;
}

/** The files that a command may mean by these names, in the folders where it runs and in any that it names. */
export function namedFiles(names: ReadonlySet<string>, from: readonly string[]): NamedFiles {
  const states = new Map<string, string>();
  const folders = new Set(from);
  let isUnsure = names.size > MOST_NAMES;
  const listed = new Map<string, string[]>();
  const namesIn = (folder: string) => {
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
      // One may lie where the app can't look.
      try {
        const found = look(path);
        if (found?.isDirectory()) {
          if (folders.size < MOST_FOLDERS) folders.add(path);
          else isUnsure ||= !folders.has(path);
          for (const file of namesIn(path)) if (MAIN_FILE.test(file)) look(join(path, file));
        } else if (!found && statSync(dirname(path), { throwIfNoEntry: false })?.isDirectory()) {
          // Some programs add the ending to a script's name.
          const whole = namesIn(dirname(path)).filter((file) => file.startsWith(`${basename(path)}.`));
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
