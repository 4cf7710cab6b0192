import { relative } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { steers, steersEverywhere } from "../../../common/rules/rights/steering-files.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { isLink, realPathIfMade } from "../../base/files/links.ts";

/** Also under the harmless name that a link gives it. */
export function steersIn(cwd: string, path: string, home: string): boolean {
  const [folder, real] = [cwd, path].map(realPathIfMade) as [string, string];
  // What a link that leads nowhere would make may be any file.
  if (upwardsFrom(real).some(isLink) || steersEverywhere(folder, realPathIfMade(home))) return true;
  return steers(relative(cwd, path)) || steers(relative(folder, real));
}

/** Whether the file lies in the folder, also by its real path, and isn't one by which others know what to run. */
export function isUsualIn(cwd: string, path: string, home: string): boolean {
  return holdsPath(realPathIfMade(cwd), realPathIfMade(path)) && !steersIn(cwd, path, home);
}
