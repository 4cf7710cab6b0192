import { lstatSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { holdsPath, movedPath } from "../../../common/rules/projects/folder-path.ts";
import { attempt } from "../thrown.ts";
import { codeOf } from "./whole-file.ts";

/** A cloned repository can hold links, which would have the app read, write and delete files wherever they lead. */
export function isLink(path: string): boolean {
  return attempt(() => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) ?? false;
}

/** The real path, without links. If there is nothing at the path, it is returned as it is. */
export function behindLinks(path: string): string {
  return attempt(() => realpathSync.native(path)) ?? path;
}

/**
 * The real path, also of a file that isn't there yet, or whose folder isn't. So a missing file behind a link
 * counts as the one at its real path. Only a link that leads nowhere stays in the path.
 */
export function realPathIfMade(path: string): string {
  return climbed(path, () => true);
}

/** The same for a deletion. It throws if the system doesn't say whether the path is there. */
export function certainRealPath(path: string): string {
  return climbed(path, (error) => ["ENOENT", "ENOTDIR"].includes(codeOf(error)));
}

function climbed(path: string, mayClimb: (error: unknown) => boolean): string {
  try {
    return realpathSync.native(path);
  } catch (error) {
    if (!mayClimb(error)) throw error;
    return dirname(path) === path ? path : join(climbed(dirname(path), mayClimb), basename(path));
  }
}

/**
 * A path in the folder that the user has chosen, which may be a link. A program that works there names its
 * files by the real folder.
 */
export function asChosen(path: string, folder: string): string {
  return holdsPath(folder, path) ? path : movedPath(path, behindLinks(folder), folder);
}
