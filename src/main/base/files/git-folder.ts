import { isAbsolute, join, resolve } from "node:path";
import { behindLinks } from "./links.ts";
import { readSmallFile } from "./small-file.ts";

/**
 * The Git folder of a checkout, by its real path. In a worktree, `.git` is a file that names the folder. A
 * name that isn't UTF-8 is ignored, since it would be read as another one.
 */
export function gitFolderOf(checkout: string): string {
  const text = readSmallFile(join(checkout, ".git")) ?? "";
  const named = /^gitdir: ([^\r\n\ufffd]+)[\r\n]*$/.exec(text)?.[1] ?? ".git";
  // Links are followed before any `..` is resolved. The system also goes up from where a link leads, not from
  // the link.
  return resolve(behindLinks(isAbsolute(named) ? named : `${checkout}/${named}`));
}
