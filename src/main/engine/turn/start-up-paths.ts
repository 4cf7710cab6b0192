import { relative, resolve } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { startsOthers, startsOthersEverywhere } from "../../../common/rules/rights/start-up-files.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { isLink, realPathIfMade } from "../../base/files/links.ts";

/** Whether the path is that of a start-up file, also when a link gives the file a harmless name. */
export function startsOthersIn(cwd: string, path: string, home: string): boolean {
  const [folder, real] = [cwd, path].map(realPathIfMade) as [string, string];
  // Writing through a link whose target doesn't exist yet could make any file.
  if (upwardsFrom(real).some(isLink)) return true;
  if ([folder, real].some((place) => startsOthersEverywhere(place, realPathIfMade(home)))) return true;
  return startsOthers(relative(cwd, path)) || startsOthers(relative(folder, real));
}

/** Whether a path that a command names is that of a start-up file. */
export function startsOthersByName(cwd: string, path: string): boolean {
  if (startsOthers(relative(cwd, path))) return true;
  return holdsPath(cwd, path) && startsOthers(relative(realPathIfMade(cwd), realPathIfMade(path)));
}

/** Whether the file lies in the folder, also by its real path, and is no start-up file. */
export function isUsualIn(cwd: string, path: string, home: string): boolean {
  return liesIn(cwd, path) && !startsOthersIn(cwd, path, home);
}

/**
 * Whether a path lies in the folder, both as written and as a real path. The real one is looked up only if
 * the path as written lies there, since any other may be on a drive that doesn't answer.
 */
function liesIn(folder: string, path: string): boolean {
  const top = realPathIfMade(folder);
  return (holdsPath(folder, path) || holdsPath(top, path)) && holdsPath(top, realPathIfMade(path));
}

/**
 * Whether the word goes back up from a folder that it names, as `a/../b` does. If `a` is a link, nobody can
 * tell where that is: the system goes up from the link's target, and some programs from the link.
 */
export function goesBackUp(word: string): boolean {
  const parts = word.split(/[\\/]/);
  const first = parts.findIndex((part) => !["", ".", ".."].includes(part));
  return first >= 0 && parts.includes("..", first);
}

/** Whether all that these words may name lies inside of `tops`, in whichever of `folders` they are read. */
export function staysInside(
  tops: readonly string[],
  words: readonly string[],
  folders: readonly string[],
): boolean {
  if (words.some(goesBackUp)) return false;
  const paths = folders
    .map(realPathIfMade)
    .flatMap((folder) => [folder, ...words.map((word) => resolve(folder, word))]);
  return paths.every((path) => tops.some((top) => liesIn(top, path)));
}
