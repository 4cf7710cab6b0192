import { lstatSync } from "node:fs";
import { join } from "node:path";
import { START_UP_FILES, startsOthers } from "../../../common/rules/rights/start-up-files.ts";
import { attempt } from "../thrown.ts";
import { namesIn } from "./folder-entries.ts";

/** The start-up files at a folder's top or just below it, also links that lead nowhere. */
export function startUpFilesIn(folder: string): string[] {
  const named = START_UP_FILES.filter((name) =>
    attempt(() => lstatSync(join(folder, name), { throwIfNoEntry: false })),
  );
  // Some of the names have a star, and are found only in the folder's list.
  const listed = namesIn(folder).filter(startsOthers);
  return [...new Set([...named, ...listed])].map((name) => join(folder, name));
}
