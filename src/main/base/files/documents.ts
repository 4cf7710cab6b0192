import { existsSync } from "node:fs";
import { join } from "node:path";
import { namedFolders } from "../../../platform/named-folders.ts";

/**
 * The app's own folder of this name among the user's documents, whatever the system calls their folder. One that already
 * stands in "Documents" is kept, with the chats in it.
 */
export function inDocuments(home: string, name: string): string {
  const usual = join(home, "Documents", name);
  const named = namedFolders(home).DOCUMENTS;
  return named && !existsSync(usual) ? join(named, name) : usual;
}
