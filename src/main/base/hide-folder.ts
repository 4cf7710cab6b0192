import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/**
 * Lets a project's state folder itself say that nothing in it is the user's work. So whoever packs or commits the
 * project leaves the chats out: npm too, and a repository that is made only later. A list that is there stays as it is.
 */
export function hideStateFolder(stateFolder: string): void {
  const list = join(stateFolder, ".gitignore");
  if (existsSync(list) || !existsSync(stateFolder)) return;
  try {
    // Written only where nothing is, so that no link under this name is followed.
    writeFileSync(list, "*\n", { flag: "wx" });
  } catch {
    // A folder that can't be written to takes no chats either, and their save says so.
  }
}
