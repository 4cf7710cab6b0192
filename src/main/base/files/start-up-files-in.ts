import { lstatSync } from "node:fs";
import { join } from "node:path";
import { START_UP_FILES, startsOthers } from "../../../common/rules/rights/start-up-files.ts";
import { attempt } from "../thrown.ts";
import { namesIn } from "./folder-entries.ts";

/** Those that lie at the folder's top or just below it, also links that lead nowhere. */
export function startUpFilesIn(folder: string): string[] {
  const named = START_UP_FILES.filter((name) =>
    attempt(() => lstatSync(join(folder, name), { throwIfNoEntry: false })),
  );
  // For the names with a star.
  const listed = namesIn(folder).filter(startsOthers);
  return [...new Set([...named, ...listed])].map((name) => join(folder, name));
}
