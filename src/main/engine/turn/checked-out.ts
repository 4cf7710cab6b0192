import { join } from "node:path";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { gitFolderOf } from "../../base/files/git-folder.ts";
import { readSmallFile } from "../../base/files/small-file.ts";

/** The branch of the folder's checkout, or its commit when it is on none. */
export function checkedOut(folder: string): string {
  const head = readSmallFile(join(gitFolderOf(upwardsInCheckout(folder).at(-1)!), "HEAD")) ?? "";
  return head.replace("ref: refs/heads/", "").trim();
}
