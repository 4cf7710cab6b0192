import { isAbsolute, join, resolve } from "node:path";
import { behindLinks } from "./links.ts";
import { readSmallFile } from "./small-file.ts";

/**
 * Where a checkout's git keeps its things, without links. In a worktree, `.git` is a file that names the folder. A name that
 * isn't UTF-8 is taken for none, since it would come out as another one.
 */
export function gitFolderOf(checkout: string): string {
  const text = readSmallFile(join(checkout, ".git")) ?? "";
  const named = /^gitdir: ([^\r\n\ufffd]+)[\r\n]*$/.exec(text)?.[1] ?? ".git";
  // The system goes up from where a link leads, and a path that was put in order first would go up from the link.
  return resolve(behindLinks(isAbsolute(named) ? named : `${checkout}/${named}`));
}
