/**
 * On Windows a path can name another computer, and whoever looks it up signs in there as the user. So a path that came
 * with a file or a chat is never looked up before it was asked about here.
 */

export const ON_OTHER_SHARE =
  "That file is on a network share that none of your projects is on, so it is not opened here.";

/** Null on a system where every path stays on the computer. */
let ownFolders: (() => readonly string[]) | null = null;

/** Only shares that one of these folders lies on are looked at from now on. */
export function keepToSharesOf(folders: typeof ownFolders): void {
  ownFolders = folders;
}

export function mayLookUp(path: string): boolean {
  const share = ownFolders && shareOf(path);
  return !share || ownFolders!().some((folder) => shareOf(folder) === share);
}

/** Such as `\\server\share`. Empty only for a path that certainly stays on the computer. */
function shareOf(path: string): string {
  const written = path.replaceAll("/", "\\").toLowerCase();
  if (!written.startsWith("\\\\")) return "";
  // In the long form, that leads from one share to another.
  if (written.includes("\\..")) return written;
  const short = written.replace(/^\\\\[?.]\\(?:unc(?=\\)|(?=[a-z]:\\))/, "\\");
  return /^\\\\[^\\]*\\?[^\\]*/.exec(short)?.[0] ?? "";
}
