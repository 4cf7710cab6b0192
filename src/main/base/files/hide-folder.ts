import { existsSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { attempt } from "../thrown.ts";

/**
 * Puts a `.gitignore` into a project's state folder, so that the chats are left out when the project is
 * committed or packed. That also works for npm, and for a repository that is made only later. A `.gitignore`
 * that is there stays as it is.
 */
export function hideStateFolder(stateFolder: string): void {
  hideWithin(stateFolder, "*");
  // Prettier heeds only the `.gitignore` at a project's top. With this range it finds nothing to format here.
  writeMissing(join(stateFolder, ".prettierrc"), '{ "rangeEnd": 0 }\n');
}

/**
 * The same for single files in a folder of the user's. The `.gitignore` hides itself too, since the user
 * hasn't asked for it.
 */
export function hideFiles(folder: string, names: readonly string[]): void {
  hideWithin(folder, ...names, ".gitignore");
}

function hideWithin(folder: string, ...patterns: string[]): void {
  writeMissing(join(folder, ".gitignore"), `${patterns.join("\n")}\n`);
}

function writeMissing(file: string, text: string): void {
  if (existsSync(file) || !existsSync(dirname(file))) return;
  // Written only where nothing is, so that no link under this name is followed. A failure is ignored here: in
  // such a folder the hidden files can't be saved either, and their save reports it.
  attempt(() => writeFileSync(file, text, { flag: "wx" }));
}
