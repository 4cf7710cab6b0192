import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";

/** The folder itself, and all that it lies in, to the top of the disk. */
export function upwardsFrom(folder: string): string[] {
  const here = resolve(folder);
  return dirname(here) === here ? [here] : [here, ...upwardsFrom(dirname(here))];
}

/** The folders from this one up to the top of its checkout. Outside a checkout, this folder alone. */
export function upwardsInCheckout(folder: string): string[] {
  const folders = upwardsFrom(folder);
  const top = folders.findIndex((each) => existsSync(join(each, ".git")));
  return folders.slice(0, Math.max(top, 0) + 1);
}
