import { lstatSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { holdsPath, movedPath } from "../../../common/rules/projects/folder-path.ts";
import { attempt } from "../thrown.ts";
import { codeOf } from "./whole-file.ts";

/** A cloned repository can hold links, which would have the app read, write and delete files wherever they lead. */
export function isLink(path: string): boolean {
  return attempt(() => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) ?? false;
}

/** The path itself for a folder that has just moved or gone. */
export function behindLinks(path: string): string {
  return attempt(() => realpathSync.native(path)) ?? path;
}

/**
 * The path without links, and for what isn't there the one that it would have, perhaps with its folder. So a missing child
 * of a link can't pass for a file of its own. Only a link that leads nowhere is left in it.
 */
export function realPathIfMade(path: string): string {
  return climbed(path, () => true);
}

/** The same for who deletes by it: it throws when the system doesn't say whether the path is there. */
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

/** A program names files by the real folder that it works in. The user knows the one that they chose, perhaps a link. */
export function asChosen(path: string, folder: string): string {
  return holdsPath(folder, path) ? path : movedPath(path, behindLinks(folder), folder);
}
