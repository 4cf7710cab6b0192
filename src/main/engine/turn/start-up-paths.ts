import { relative, resolve } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { startsOthers, startsOthersEverywhere } from "../../../common/rules/rights/start-up-files.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { isLink, realPathIfMade } from "../../base/files/links.ts";

/** Also under the harmless name that a link gives it. */
export function startsOthersIn(cwd: string, path: string, home: string): boolean {
  const [folder, real] = [cwd, path].map(realPathIfMade) as [string, string];
  // What a link that leads nowhere would make may be any file.
  if (upwardsFrom(real).some(isLink)) return true;
  if ([folder, real].some((place) => startsOthersEverywhere(place, realPathIfMade(home)))) return true;
  return startsOthers(relative(cwd, path)) || startsOthers(relative(folder, real));
}

/** Whether a word of a command names such a file. */
export function startsOthersByName(cwd: string, path: string): boolean {
  if (startsOthers(relative(cwd, path))) return true;
  return holdsPath(cwd, path) && startsOthers(relative(realPathIfMade(cwd), realPathIfMade(path)));
}

/** Whether the file lies in the folder, also by its real path, and isn't one by which others know what to run. */
export function isUsualIn(cwd: string, path: string, home: string): boolean {
  return liesIn(cwd, path) && !startsOthersIn(cwd, path, home);
}

/** Also by its real path. What isn't there by its name is not looked up: it may lie on a drive that doesn't answer. */
function liesIn(folder: string, path: string): boolean {
  const top = realPathIfMade(folder);
  return (holdsPath(folder, path) || holdsPath(top, path)) && holdsPath(top, realPathIfMade(path));
}

/**
 * Whether the word goes back up from a folder that it names. When that is a link, the system goes up from where it leads,
 * and some programs from the link.
 */
export function goesBackUp(word: string): boolean {
  const parts = word.split(/[\\/]/);
  const first = parts.findIndex((part) => !["", ".", ".."].includes(part));
  return first >= 0 && parts.includes("..", first);
}

/** Whether nothing that a command's words may name lies outside of `tops`, in whichever of the folders it runs. */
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
