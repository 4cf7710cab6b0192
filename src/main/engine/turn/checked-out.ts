import { readFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { attempt } from "../../base/thrown.ts";

/** The branch of the folder's checkout, or its commit when it is on none. */
export function checkedOut(folder: string): string {
  const path = join(upwardsInCheckout(folder).at(-1)!, ".git");
  // In a worktree that is a file, which names the folder.
  const elsewhere = /^gitdir: (.*)/.exec(textIn(path))?.[1];
  const head = textIn(join(elsewhere ? resolve(dirname(path), elsewhere) : path, "HEAD"));
  return head.replace("ref: refs/heads/", "").trim();
}

function textIn(path: string): string {
  return attempt(() => readFileSync(path, "utf8")) ?? "";
}
