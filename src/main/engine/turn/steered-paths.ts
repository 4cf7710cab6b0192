import { lstatSync, realpathSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { steers, steersEverywhere } from "../../../common/rules/rights/steering-files.ts";

/** Also under the harmless name that a link gives it. */
export function steersIn(cwd: string, path: string, home: string): boolean {
  const real = realPath(path);
  if (!real || steersEverywhere(realPath(cwd), realPath(home))) return true;
  return steers(relative(cwd, path)) || steers(relative(realPath(cwd), real));
}

/** Also of a file that isn't there yet. Empty for a link that leads to one, since that may be any. */
export function realPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    const folder = dirname(path);
    if (folder === path) return path;
    return lstatSync(path, { throwIfNoEntry: false }) ? "" : join(realPath(folder), basename(path));
  }
}
