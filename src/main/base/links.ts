import { lstatSync } from "node:fs";

/** A cloned repository can hold links, which would have the app read, write and delete files wherever they lead. */
export function isLink(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
  } catch {
    return false;
  }
}
