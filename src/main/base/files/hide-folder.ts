import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { attempt } from "../thrown.ts";

/**
 * Puts a `.gitignore` into a project's state folder, so that the chats are left out when the project is
 * committed or packed. That also works for npm, and for a repository that is made only later. A `.gitignore`
 * that is there stays as it is.
 */
export function hideStateFolder(stateFolder: string): void {
  hideWithin(stateFolder, "*");
}

/**
 * The same for single files in a folder of the user's. The `.gitignore` hides itself too, since the user
 * hasn't asked for it.
 */
export function hideFiles(folder: string, names: readonly string[]): void {
  hideWithin(folder, ...names, ".gitignore");
}

function hideWithin(folder: string, ...patterns: string[]): void {
  const list = join(folder, ".gitignore");
  if (existsSync(list) || !existsSync(folder)) return;
  // Written only where nothing is, so that no link under this name is followed. A failure is ignored here: in
  // such a folder the hidden files can't be saved either, and their save reports it.
  attempt(() => writeFileSync(list, `${patterns.join("\n")}\n`, { flag: "wx" }));
}
