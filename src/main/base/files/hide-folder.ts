import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { attempt } from "../thrown.ts";

/**
 * Lets a project's state folder itself say that nothing in it is the user's work. So whoever packs or commits the
 * project leaves the chats out: npm too, and a repository that is made only later. A list that is there stays as it is.
 */
export function hideStateFolder(stateFolder: string): void {
  hideWithin(stateFolder, "*");
}

/** The same for single files among the user's own. The list hides itself, since nobody has asked for it. */
export function hideFiles(folder: string, names: readonly string[]): void {
  hideWithin(folder, ...names, ".gitignore");
}

function hideWithin(folder: string, ...patterns: string[]): void {
  const list = join(folder, ".gitignore");
  if (existsSync(list) || !existsSync(folder)) return;
  // Written only where nothing is, so that no link under this name is followed. A folder that can't be written to takes
  // none of what is hidden either, and whoever saves that says so.
  attempt(() => writeFileSync(list, `${patterns.join("\n")}\n`, { flag: "wx" }));
}
