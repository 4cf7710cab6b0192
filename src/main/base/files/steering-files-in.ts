import { globSync } from "node:fs";
import { join } from "node:path";
import { STEERING_FILES } from "../../../common/rules/rights/steering-files.ts";

/** Those that lie at the folder's top or just below it, also links that lead nowhere. */
export function steeringFilesIn(folder: string): string[] {
  return globSync(STEERING_FILES, { cwd: folder }).map((name) => join(folder, name));
}
